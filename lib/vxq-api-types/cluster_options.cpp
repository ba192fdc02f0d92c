/*
 * Defines the records that map the cluster options, and the groups nested in them, to JSON.
 * Reading or writing ClusterOptions goes from its table to the record of each group that is set.
 * UpdateClusterOptions has a table of its own, since it takes those groups as text and never
 * reaches their records. All records are constant-initialized, so they are ready before any code
 * runs and their order in this file does not matter at run time.
 */
#include "vxq-api-types/cluster_options.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

// The keys come from the member names. ClusterOptionsCrs does not set keeps_underscores, so
// setting it there would change the keys of the long names listed here.
constinit const RecordOf<ClusterOptionsCrs> ClusterOptionsCrs::record{
    members<&ClusterOptionsCrs::ha, &ClusterOptionsCrs::ha_auto_rebalance,
            &ClusterOptionsCrs::ha_auto_rebalance_hold_duration, &ClusterOptionsCrs::ha_auto_rebalance_margin,
            &ClusterOptionsCrs::ha_auto_rebalance_method, &ClusterOptionsCrs::ha_auto_rebalance_threshold,
            &ClusterOptionsCrs::ha_rebalance_on_start>};

static constexpr Fields kClusterOptionsHa{field<&ClusterOptionsHa::shutdown_policy>()};
constinit const RecordOf<ClusterOptionsHa> ClusterOptionsHa::record{kClusterOptionsHa};

// Also the record for replication, because ClusterOptionsReplication is an alias of this type. A
// member added here appears under both options.
constinit const RecordOf<ClusterOptionsMigration> ClusterOptionsMigration::record{
    members<&ClusterOptionsMigration::network, &ClusterOptionsMigration::type>};

constinit const RecordOf<ClusterOptionsNextId> ClusterOptionsNextId::record{
    members<&ClusterOptionsNextId::lower, &ClusterOptionsNextId::upper>};

// The three modes and the three targets are independent members; nothing in the record requires a
// target when its mode is set.
constinit const RecordOf<ClusterOptionsNotify> ClusterOptionsNotify::record{
    members<&ClusterOptionsNotify::fencing, &ClusterOptionsNotify::package_updates, &ClusterOptionsNotify::replication,
            &ClusterOptionsNotify::target_fencing, &ClusterOptionsNotify::target_package_updates,
            &ClusterOptionsNotify::target_replication>};

constinit const RecordOf<ClusterOptionsTagStyle> ClusterOptionsTagStyle::record{
    members<&ClusterOptionsTagStyle::case_sensitive, &ClusterOptionsTagStyle::color_map,
            &ClusterOptionsTagStyle::ordering, &ClusterOptionsTagStyle::shape>};

constinit const RecordOf<ClusterOptionsU2f> ClusterOptionsU2f::record{
    members<&ClusterOptionsU2f::appid, &ClusterOptionsU2f::origin>};

constinit const RecordOf<ClusterOptionsUserTagAccess> ClusterOptionsUserTagAccess::record{
    members<&ClusterOptionsUserTagAccess::user_allow, &ClusterOptionsUserTagAccess::user_allow_list>};

constinit const RecordOf<ClusterOptionsWebauthn> ClusterOptionsWebauthn::record{
    members<&ClusterOptionsWebauthn::allow_subdomains, &ClusterOptionsWebauthn::id, &ClusterOptionsWebauthn::origin,
            &ClusterOptionsWebauthn::rp>};

// The cluster spells its keys in two ways. The type keeps underscores, which suits email_from,
// http_proxy, mac_prefix, max_workers and migration_unsecure, so the hyphenated keys have to be
// named one by one. A new option with a hyphen needs named too, or its key would be written with
// an underscore. Splitting the runs around these fields keeps the table in the order of the keys.
static constexpr Fields kClusterOptions{
    field<&ClusterOptions::allowed_tags>().named("allowed-tags"),
    field<&ClusterOptions::bwlimit>(),
    field<&ClusterOptions::consent_text>().named("consent-text"),
    members<&ClusterOptions::console, &ClusterOptions::crs, &ClusterOptions::description, &ClusterOptions::email_from,
            &ClusterOptions::fencing, &ClusterOptions::ha, &ClusterOptions::http_proxy, &ClusterOptions::keyboard,
            &ClusterOptions::language, &ClusterOptions::location, &ClusterOptions::mac_prefix,
            &ClusterOptions::max_workers, &ClusterOptions::migration, &ClusterOptions::migration_unsecure>,
    field<&ClusterOptions::next_id>().named("next-id"),
    field<&ClusterOptions::notify>(),
    field<&ClusterOptions::registered_tags>().named("registered-tags"),
    field<&ClusterOptions::replication>(),
    field<&ClusterOptions::tag_style>().named("tag-style"),
    field<&ClusterOptions::u2f>(),
    field<&ClusterOptions::user_tag_access>().named("user-tag-access"),
    field<&ClusterOptions::webauthn>()};
constinit const RecordOf<ClusterOptions> ClusterOptions::record{kClusterOptions};

// Repeats the spelling of the table above, so a key changed in one has to be changed in the other,
// or an option would be read under one name and updated under another. There is no entry for
// allowed_tags, which can be read but not set through this type.
static constexpr Fields kUpdateClusterOptions{
    field<&UpdateClusterOptions::bwlimit>(),
    field<&UpdateClusterOptions::consent_text>().named("consent-text"),
    members<&UpdateClusterOptions::console, &UpdateClusterOptions::crs>,
    field<&UpdateClusterOptions::remove>().named("delete"),
    members<&UpdateClusterOptions::description, &UpdateClusterOptions::email_from, &UpdateClusterOptions::fencing,
            &UpdateClusterOptions::ha, &UpdateClusterOptions::http_proxy, &UpdateClusterOptions::keyboard,
            &UpdateClusterOptions::language, &UpdateClusterOptions::location, &UpdateClusterOptions::mac_prefix,
            &UpdateClusterOptions::max_workers, &UpdateClusterOptions::migration,
            &UpdateClusterOptions::migration_unsecure>,
    field<&UpdateClusterOptions::next_id>().named("next-id"),
    field<&UpdateClusterOptions::notify>(),
    field<&UpdateClusterOptions::registered_tags>().named("registered-tags"),
    field<&UpdateClusterOptions::replication>(),
    field<&UpdateClusterOptions::tag_style>().named("tag-style"),
    field<&UpdateClusterOptions::u2f>(),
    field<&UpdateClusterOptions::user_tag_access>().named("user-tag-access"),
    field<&UpdateClusterOptions::webauthn>()};
// No further options are given, so the record has neither a description nor a setting for
// additional members.
constinit const RecordOf<UpdateClusterOptions> UpdateClusterOptions::record{kUpdateClusterOptions};
