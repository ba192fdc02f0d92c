#include "vxq-api-types/cluster_options.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kClusterOptionsCrs{
    field<&ClusterOptionsCrs::ha>("ha"),
    field<&ClusterOptionsCrs::ha_auto_rebalance>("ha-auto-rebalance"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_hold_duration>("ha-auto-rebalance-hold-duration"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_margin>("ha-auto-rebalance-margin"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_method>("ha-auto-rebalance-method"),
    field<&ClusterOptionsCrs::ha_auto_rebalance_threshold>("ha-auto-rebalance-threshold"),
    field<&ClusterOptionsCrs::ha_rebalance_on_start>("ha-rebalance-on-start")};
constinit const RecordOf<ClusterOptionsCrs> ClusterOptionsCrs::record{
    "ClusterOptionsCrs", "Object.", kClusterOptionsCrs, {.lenient = true}};

static constexpr Fields kClusterOptionsHa{field<&ClusterOptionsHa::shutdown_policy>("shutdown_policy")};
constinit const RecordOf<ClusterOptionsHa> ClusterOptionsHa::record{
    "ClusterOptionsHa", "Object.", kClusterOptionsHa, {.lenient = true}};

static constexpr Fields kClusterOptionsMigration{field<&ClusterOptionsMigration::network>("network"),
                                                 field<&ClusterOptionsMigration::type>("type")};
constinit const RecordOf<ClusterOptionsMigration> ClusterOptionsMigration::record{
    "ClusterOptionsMigration", "Object.", kClusterOptionsMigration, {.lenient = true}};

static constexpr Fields kClusterOptionsNextId{field<&ClusterOptionsNextId::lower>("lower"),
                                              field<&ClusterOptionsNextId::upper>("upper")};
constinit const RecordOf<ClusterOptionsNextId> ClusterOptionsNextId::record{
    "ClusterOptionsNextId", "Object.", kClusterOptionsNextId, {.lenient = true}};

static constexpr Fields kClusterOptionsNotify{
    field<&ClusterOptionsNotify::fencing>("fencing"),
    field<&ClusterOptionsNotify::package_updates>("package-updates"),
    field<&ClusterOptionsNotify::replication>("replication"),
    field<&ClusterOptionsNotify::target_fencing>("target-fencing"),
    field<&ClusterOptionsNotify::target_package_updates>("target-package-updates"),
    field<&ClusterOptionsNotify::target_replication>("target-replication")};
constinit const RecordOf<ClusterOptionsNotify> ClusterOptionsNotify::record{
    "ClusterOptionsNotify", "Object.", kClusterOptionsNotify, {.lenient = true}};

static constexpr Fields kClusterOptionsTagStyle{field<&ClusterOptionsTagStyle::case_sensitive>("case-sensitive"),
                                                field<&ClusterOptionsTagStyle::color_map>("color-map"),
                                                field<&ClusterOptionsTagStyle::ordering>("ordering"),
                                                field<&ClusterOptionsTagStyle::shape>("shape")};
constinit const RecordOf<ClusterOptionsTagStyle> ClusterOptionsTagStyle::record{
    "ClusterOptionsTagStyle", "Object.", kClusterOptionsTagStyle, {.lenient = true}};

static constexpr Fields kClusterOptionsU2f{field<&ClusterOptionsU2f::appid>("appid"),
                                           field<&ClusterOptionsU2f::origin>("origin")};
constinit const RecordOf<ClusterOptionsU2f> ClusterOptionsU2f::record{
    "ClusterOptionsU2f", "Object.", kClusterOptionsU2f, {.lenient = true}};

static constexpr Fields kClusterOptionsUserTagAccess{
    field<&ClusterOptionsUserTagAccess::user_allow>("user-allow"),
    field<&ClusterOptionsUserTagAccess::user_allow_list>("user-allow-list")};
constinit const RecordOf<ClusterOptionsUserTagAccess> ClusterOptionsUserTagAccess::record{
    "ClusterOptionsUserTagAccess", "Object.", kClusterOptionsUserTagAccess, {.lenient = true}};

static constexpr Fields kClusterOptionsWebauthn{
    field<&ClusterOptionsWebauthn::allow_subdomains>("allow-subdomains"), field<&ClusterOptionsWebauthn::id>("id"),
    field<&ClusterOptionsWebauthn::origin>("origin"), field<&ClusterOptionsWebauthn::rp>("rp")};
constinit const RecordOf<ClusterOptionsWebauthn> ClusterOptionsWebauthn::record{
    "ClusterOptionsWebauthn", "Object.", kClusterOptionsWebauthn, {.lenient = true}};

static constexpr Fields kClusterOptions{field<&ClusterOptions::allowed_tags>("allowed-tags"),
                                        field<&ClusterOptions::bwlimit>("bwlimit"),
                                        field<&ClusterOptions::consent_text>("consent-text"),
                                        field<&ClusterOptions::console>("console"),
                                        field<&ClusterOptions::crs>("crs"),
                                        field<&ClusterOptions::description>("description"),
                                        field<&ClusterOptions::email_from>("email_from"),
                                        field<&ClusterOptions::fencing>("fencing"),
                                        field<&ClusterOptions::ha>("ha"),
                                        field<&ClusterOptions::http_proxy>("http_proxy"),
                                        field<&ClusterOptions::keyboard>("keyboard"),
                                        field<&ClusterOptions::language>("language"),
                                        field<&ClusterOptions::location>("location"),
                                        field<&ClusterOptions::mac_prefix>("mac_prefix"),
                                        field<&ClusterOptions::max_workers>("max_workers"),
                                        field<&ClusterOptions::migration>("migration"),
                                        field<&ClusterOptions::migration_unsecure>("migration_unsecure"),
                                        field<&ClusterOptions::next_id>("next-id"),
                                        field<&ClusterOptions::notify>("notify"),
                                        field<&ClusterOptions::registered_tags>("registered-tags"),
                                        field<&ClusterOptions::replication>("replication"),
                                        field<&ClusterOptions::tag_style>("tag-style"),
                                        field<&ClusterOptions::u2f>("u2f"),
                                        field<&ClusterOptions::user_tag_access>("user-tag-access"),
                                        field<&ClusterOptions::webauthn>("webauthn")};
constinit const RecordOf<ClusterOptions> ClusterOptions::record{
    "ClusterOptions", "Object.", kClusterOptions, {.lenient = true}};

static constexpr Fields kUpdateClusterOptions{field<&UpdateClusterOptions::bwlimit>("bwlimit"),
                                              field<&UpdateClusterOptions::consent_text>("consent-text"),
                                              field<&UpdateClusterOptions::console>("console"),
                                              field<&UpdateClusterOptions::crs>("crs"),
                                              field<&UpdateClusterOptions::remove>("delete"),
                                              field<&UpdateClusterOptions::description>("description"),
                                              field<&UpdateClusterOptions::email_from>("email_from"),
                                              field<&UpdateClusterOptions::fencing>("fencing"),
                                              field<&UpdateClusterOptions::ha>("ha"),
                                              field<&UpdateClusterOptions::http_proxy>("http_proxy"),
                                              field<&UpdateClusterOptions::keyboard>("keyboard"),
                                              field<&UpdateClusterOptions::language>("language"),
                                              field<&UpdateClusterOptions::location>("location"),
                                              field<&UpdateClusterOptions::mac_prefix>("mac_prefix"),
                                              field<&UpdateClusterOptions::max_workers>("max_workers"),
                                              field<&UpdateClusterOptions::migration>("migration"),
                                              field<&UpdateClusterOptions::migration_unsecure>("migration_unsecure"),
                                              field<&UpdateClusterOptions::next_id>("next-id"),
                                              field<&UpdateClusterOptions::notify>("notify"),
                                              field<&UpdateClusterOptions::registered_tags>("registered-tags"),
                                              field<&UpdateClusterOptions::replication>("replication"),
                                              field<&UpdateClusterOptions::tag_style>("tag-style"),
                                              field<&UpdateClusterOptions::u2f>("u2f"),
                                              field<&UpdateClusterOptions::user_tag_access>("user-tag-access"),
                                              field<&UpdateClusterOptions::webauthn>("webauthn")};
constinit const RecordOf<UpdateClusterOptions> UpdateClusterOptions::record{"UpdateClusterOptions", "",
                                                                            kUpdateClusterOptions};
