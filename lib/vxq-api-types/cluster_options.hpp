// Options of a whole hypervisor cluster.
#pragma once
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// Each setting is optional, so an unset one can be told from one that was set to false or 0.
// Defaults are not filled in here; whoever uses the values has to supply them.
struct ClusterOptionsCrs {
  std::optional<ClusterOptionsCrsHa> ha;
  std::optional<bool> ha_auto_rebalance;
  std::optional<double> ha_auto_rebalance_hold_duration, ha_auto_rebalance_margin;
  std::optional<ClusterOptionsCrsHaAutoRebalanceMethod> ha_auto_rebalance_method;
  std::optional<double> ha_auto_rebalance_threshold;
  std::optional<bool> ha_rebalance_on_start;

  static const schema::RecordOf<ClusterOptionsCrs> record;
};

// The policy is required, so an unset policy is expressed one level up, by leaving
// ClusterOptions::ha unset. Here keeps_underscores is set, so the key stays shutdown_policy.
struct ClusterOptionsHa {
  ClusterOptionsHaShutdownPolicy shutdown_policy;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<ClusterOptionsHa> record;
};

// The type is required and the network optional: a migration entry with just a type is complete.
// The alias below makes this the type for replication too, so a change that suits only one of them
// calls for a separate struct.
struct ClusterOptionsMigration {
  std::optional<std::string> network;
  StartQemuMigrationType type;

  static const schema::RecordOf<ClusterOptionsMigration> record;
};

using ClusterOptionsReplication = ClusterOptionsMigration;

// Either bound can be set alone, and nothing here checks that lower does not exceed upper.
struct ClusterOptionsNextId {
  std::optional<std::int64_t> lower, upper;

  static const schema::RecordOf<ClusterOptionsNextId> record;
};

// Replication shares the enumeration of fencing, while package updates have their own, so the
// modes cannot be passed around freely between the three.
struct ClusterOptionsNotify {
  std::optional<ClusterOptionsNotifyFencing> fencing;
  std::optional<ClusterOptionsNotifyPackageUpdates> package_updates;
  std::optional<ClusterOptionsNotifyFencing> replication;
  std::optional<std::string> target_fencing, target_package_updates, target_replication;

  static const schema::RecordOf<ClusterOptionsNotify> record;
};

// The color map stays one text; its parts have to be split by the code that uses them.
struct ClusterOptionsTagStyle {
  std::optional<bool> case_sensitive;
  std::optional<std::string> color_map;
  std::optional<ClusterOptionsTagStyleOrdering> ordering;
  std::optional<ClusterOptionsTagStyleShape> shape;

  static const schema::RecordOf<ClusterOptionsTagStyle> record;
};

struct ClusterOptionsU2f {
  std::optional<std::string> appid, origin;

  static const schema::RecordOf<ClusterOptionsU2f> record;
};

// The list is separate from the mode, so it can be set, or be empty, whatever user_allow says.
struct ClusterOptionsUserTagAccess {
  std::optional<ClusterOptionsUserTagAccessUserAllow> user_allow;
  std::optional<std::vector<std::string>> user_allow_list;

  static const schema::RecordOf<ClusterOptionsUserTagAccess> record;
};

struct ClusterOptionsWebauthn {
  std::optional<bool> allow_subdomains;
  std::optional<std::string> id, origin, rp;

  static const schema::RecordOf<ClusterOptionsWebauthn> record;
};

struct ClusterOptions {
  // A plain list, so having no tags means an empty one. In contrast, registered_tags below is
  // optional and can tell an unset list from an empty one.
  std::vector<std::string> allowed_tags;
  std::optional<std::string> bwlimit, consent_text;
  std::optional<VersionResponseConsole> console;
  std::optional<ClusterOptionsCrs> crs;
  std::optional<std::string> description, email_from;
  std::optional<ClusterOptionsFencing> fencing;
  std::optional<ClusterOptionsHa> ha;
  std::optional<std::string> http_proxy;
  std::optional<QemuConfigKeyboard> keyboard;
  std::optional<ClusterOptionsLanguage> language;
  std::optional<std::string> location, mac_prefix;
  std::optional<std::uint64_t> max_workers;
  std::optional<ClusterOptionsMigration> migration;
  std::optional<bool> migration_unsecure;
  std::optional<ClusterOptionsNextId> next_id;
  std::optional<ClusterOptionsNotify> notify;
  std::optional<std::vector<std::string>> registered_tags;
  // The same C++ type as migration above, so the compiler will not notice if the two are mixed up.
  std::optional<ClusterOptionsReplication> replication;
  std::optional<ClusterOptionsTagStyle> tag_style;
  std::optional<ClusterOptionsU2f> u2f;
  std::optional<ClusterOptionsUserTagAccess> user_tag_access;
  std::optional<ClusterOptionsWebauthn> webauthn;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<ClusterOptions> record;
};

// What the cluster holds as records is changed as one text each.
struct UpdateClusterOptions {
  // Nothing is required, so a change names just the options that it touches, and an unset member
  // makes no statement about the current value.
  std::optional<std::string> bwlimit, consent_text;
  std::optional<VersionResponseConsole> console;
  // A text here but a struct in ClusterOptions, as are ha, migration, next_id, notify and others
  // below. Options that were read cannot be assigned back directly: each group has to be written
  // as text first, with all the parts that should stay.
  std::optional<std::string> crs;
  // Sent under the key "delete". It is the way to name options for removal, since leaving a member
  // unset does not mention the option at all.
  std::optional<std::vector<std::string>> remove;
  std::optional<std::string> description, email_from;
  std::optional<ClusterOptionsFencing> fencing;
  std::optional<std::string> ha, http_proxy;
  std::optional<QemuConfigKeyboard> keyboard;
  std::optional<ClusterOptionsLanguage> language;
  std::optional<std::string> location, mac_prefix;
  std::optional<std::uint64_t> max_workers;
  std::optional<std::string> migration;
  std::optional<bool> migration_unsecure;
  // Even registered_tags is a single text here, though ClusterOptions holds it as a list, so its
  // entries have to be joined first.
  std::optional<std::string> next_id, notify, registered_tags, replication, tag_style, u2f, user_tag_access, webauthn;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<UpdateClusterOptions> record;
};

}  // namespace vxq
