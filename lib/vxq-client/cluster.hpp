// The cluster as a whole, its versions, and who may use it.
#pragma once
#include "vxq-api-types/access.hpp"
#include "vxq-api-types/cluster.hpp"
#include "vxq-api-types/cluster_options.hpp"
#include "vxq-api-types/migration.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

// What some calls may be asked for; a member that isn't set isn't sent.
struct MetricsQuery {
  std::optional<bool> history, local_only;
  std::optional<std::string> node_list;  // separated by commas
  std::optional<std::int64_t> start_time;

  // The schema learns of the members from this list, so a new one has to be added here as well as
  // above.
  static constexpr auto fields() {
    using namespace schema;
    return members<&MetricsQuery::history, &MetricsQuery::local_only, &MetricsQuery::node_list,
                   &MetricsQuery::start_time>;
  }
};

// The argument is labelled `kind` in the braces but is sent as `type`.
inline constexpr Call<std::vector<ClusterResource>(std::optional<ClusterResourceKind>)> list_cluster_resources{
    "GET cluster/resources?type={kind}"};
// The path shows no query; its parameters are the members that `MetricsQuery::fields` lists.
inline constexpr Call<ClusterMetrics(MetricsQuery)> export_cluster_metrics{"GET cluster/metrics/export"};
inline constexpr Call<ClusterJoinInfo(std::optional<std::string>)> get_cluster_join_info{
    "GET cluster/config/join?node={node}"};
inline constexpr Call<std::vector<ClusterNodeStatus>()> get_cluster_status{"GET cluster/status"};
inline constexpr Call<ClusterOptions()> get_cluster_options{"GET cluster/options"};
inline constexpr Call<void(UpdateClusterOptions)> update_cluster_options{"PUT cluster/options"};
// The result isn't optional, so having no id to give can't show as an empty value.
inline constexpr Call<Vmid(std::optional<Vmid>)> get_next_free_vmid{"GET cluster/nextid?vmid={vmid}"};
inline constexpr Call<VersionResponse()> get_version{"GET version"};

// User before token, both plain strings. `delete_user_token` has the same order and the same path,
// so the verb decides which of the two happens.
inline constexpr Call<CreateTokenResponse(std::string, std::string, CreateUserToken)> create_user_token{
    "POST access/users/{userid}/token/{tokenid}"};
inline constexpr Call<void(std::string, std::string)> delete_user_token{"DELETE access/users/{userid}/token/{tokenid}"};
inline constexpr Call<std::vector<ListRealm>()> list_access_domains{"GET access/domains"};

}  // namespace vxq
