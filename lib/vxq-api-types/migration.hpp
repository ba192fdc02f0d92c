// Migration of guests within a hypervisor cluster and to another one.
#pragma once
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// An empty optional means that nothing was said, which differs from false or 0. Only target has no
// such state.
struct MigrateQemuGuest {
  std::optional<std::uint64_t> bwlimit;
  std::optional<bool> force;
  std::optional<std::string> migration_network;
  std::optional<StartQemuMigrationType> migration_type;
  std::optional<bool> online;
  std::string target;
  std::optional<std::vector<std::string>> targetstorage;
  std::optional<bool> with_conntrack_state, with_local_disks;

  static const schema::RecordOf<MigrateQemuGuest> record;
};

struct MigrateLxcGuest {
  // A double, unlike the unsigned integer for QEMU guests: 0.5 can be held here, but would become
  // 0 when converted to that type.
  std::optional<double> bwlimit;
  std::optional<bool> online, restart;
  std::string target;
  std::optional<std::vector<std::string>> target_storage;
  std::optional<std::int64_t> timeout;

  static const schema::RecordOf<MigrateLxcGuest> record;
};

// target_endpoint holds an API token of the other cluster: never log it.
struct RemoteMigrateQemuGuest {
  std::optional<std::uint64_t> bwlimit;
  std::optional<bool> remove, online;
  // A plain vector, unlike targetstorage of MigrateQemuGuest: it can be empty but not absent.
  std::vector<std::string> target_bridge;
  std::string target_endpoint;
  std::vector<std::string> target_storage;
  std::optional<std::uint32_t> target_vmid;

  static const schema::RecordOf<RemoteMigrateQemuGuest> record;
};

// target_endpoint holds an API token of the other cluster: never log it.
struct RemoteMigrateLxcGuest {
  std::optional<double> bwlimit;
  std::optional<bool> remove, online, restart;
  std::vector<std::string> target_bridge;
  std::string target_endpoint;
  std::vector<std::string> target_storage;
  std::optional<std::uint32_t> target_vmid;
  std::optional<std::int64_t> timeout;

  static const schema::RecordOf<RemoteMigrateLxcGuest> record;
};

// The bool and integer members have no initializers. Create objects with {}, or these members hold
// indeterminate values until they are set.
struct QemuMigratePreconditionsLocalDisks {
  bool cdrom, is_unused;
  std::int64_t size;
  std::string volid;

  // Lets the table list is_unused without spelling out its name.
  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<QemuMigratePreconditionsLocalDisks> record;
};

struct QemuMigratePreconditionsNotAllowedNodesBlockingHaResources {
  QemuMigratePreconditionsNotAllowedNodesBlockingHaResourcesCause cause;
  std::string sid;

  static const schema::RecordOf<QemuMigratePreconditionsNotAllowedNodesBlockingHaResources> record;
};

struct QemuMigratePreconditionsNotAllowedNodes {
  // Absent and empty are two states here, so test the optional before walking through the vector.
  std::optional<std::vector<QemuMigratePreconditionsNotAllowedNodesBlockingHaResources>> blocking_ha_resources;
  std::optional<std::vector<std::string>> unavailable_storages;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<QemuMigratePreconditionsNotAllowedNodes> record;
};

struct QemuMigratePreconditions {
  std::optional<std::vector<std::string>> allowed_nodes, dependent_ha_resources;
  std::optional<bool> has_dbus_vmstate;
  std::vector<QemuMigratePreconditionsLocalDisks> local_disks;
  std::vector<std::string> local_resources;
  // Held as free JSON, so no type vouches for its shape: check that it is an object before looking
  // up members.
  JsonValue mapped_resource_info;
  // Kept beside mapped_resource_info for those who still read the deprecated list.
  std::vector<std::string> mapped_resources;
  // std::optional stores the struct in place and needs its complete type, so that struct has to be
  // defined above this one.
  std::optional<QemuMigratePreconditionsNotAllowedNodes> not_allowed_nodes;
  bool running;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<QemuMigratePreconditions> record;
};

}  // namespace vxq
