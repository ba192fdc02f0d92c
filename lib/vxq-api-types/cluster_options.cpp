#include "vxq-api-types/cluster_options.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kClusterOptionsCrs{
    field<&ClusterOptionsCrs::ha>(),
    field<&ClusterOptionsCrs::ha_auto_rebalance>().named("ha-auto-rebalance"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_hold_duration>().named("ha-auto-rebalance-hold-duration"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_margin>().named("ha-auto-rebalance-margin"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_method>().named("ha-auto-rebalance-method"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_threshold>().named("ha-auto-rebalance-threshold"),
    field<&ClusterOptionsCrs::ha_rebalance_on_start>().named("ha-rebalance-on-start")};
constinit const RecordOf<ClusterOptionsCrs> ClusterOptionsCrs::record{kClusterOptionsCrs};

static constexpr Fields kClusterOptionsHa{field<&ClusterOptionsHa::shutdown_policy>()};
constinit const RecordOf<ClusterOptionsHa> ClusterOptionsHa::record{kClusterOptionsHa};

constinit const RecordOf<ClusterOptionsMigration> ClusterOptionsMigration::record{
    members<&ClusterOptionsMigration::network, &ClusterOptionsMigration::type>};

constinit const RecordOf<ClusterOptionsNextId> ClusterOptionsNextId::record{
    members<&ClusterOptionsNextId::lower, &ClusterOptionsNextId::upper>};

static constexpr Fields kClusterOptionsNotify{
    field<&ClusterOptionsNotify::fencing>(),
    field<&ClusterOptionsNotify::package_updates>().named("package-updates"),
    field<&ClusterOptionsNotify::replication>(),
    field<&ClusterOptionsNotify::target_fencing>().named("target-fencing"),
    field<&ClusterOptionsNotify::target_package_updates>().named("target-package-updates"),
    field<&ClusterOptionsNotify::target_replication>().named("target-replication")};
constinit const RecordOf<ClusterOptionsNotify> ClusterOptionsNotify::record{kClusterOptionsNotify};

static constexpr Fields kClusterOptionsTagStyle{
    field<&ClusterOptionsTagStyle::case_sensitive>().named("case-sensitive"),
    field<&ClusterOptionsTagStyle::color_map>().named("color-map"),
    members<&ClusterOptionsTagStyle::ordering, &ClusterOptionsTagStyle::shape>};
constinit const RecordOf<ClusterOptionsTagStyle> ClusterOptionsTagStyle::record{kClusterOptionsTagStyle};

constinit const RecordOf<ClusterOptionsU2f> ClusterOptionsU2f::record{
    members<&ClusterOptionsU2f::appid, &ClusterOptionsU2f::origin>};

static constexpr Fields kClusterOptionsUserTagAccess{
    field<&ClusterOptionsUserTagAccess::user_allow>().named("user-allow"),
    field<&ClusterOptionsUserTagAccess::user_allow_list>().named("user-allow-list")};
constinit const RecordOf<ClusterOptionsUserTagAccess> ClusterOptionsUserTagAccess::record{kClusterOptionsUserTagAccess};

static constexpr Fields kClusterOptionsWebauthn{
    field<&ClusterOptionsWebauthn::allow_subdomains>().named("allow-subdomains"),
    members<&ClusterOptionsWebauthn::id, &ClusterOptionsWebauthn::origin, &ClusterOptionsWebauthn::rp>};
constinit const RecordOf<ClusterOptionsWebauthn> ClusterOptionsWebauthn::record{kClusterOptionsWebauthn};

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
constinit const RecordOf<UpdateClusterOptions> UpdateClusterOptions::record{kUpdateClusterOptions};
