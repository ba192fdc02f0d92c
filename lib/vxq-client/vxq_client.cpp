#include "vxq-client/vxq_client.hpp"

namespace vxq {

using client::path;

Async<std::vector<ClusterResource>> VxqClient::list_cluster_resources(std::optional<ClusterResourceKind> kind) const {
  return get<std::vector<ClusterResource>>(path("cluster/resources"), {{"type", kind}});
}

Async<std::vector<ClusterNodeIndexResponse>> VxqClient::list_nodes() const {
  return get<std::vector<ClusterNodeIndexResponse>>(path("nodes"));
}

Async<VersionResponse> VxqClient::get_version() const { return get<VersionResponse>(path("version")); }

Async<CreateTokenResponse> VxqClient::create_user_token(std::string userid, std::string tokenid,
                                                        CreateUserToken token) const {
  return post<CreateTokenResponse>(path("access/users/{}/token/{}", userid, tokenid), token);
}

Async<void> VxqClient::delete_user_token(std::string userid, std::string tokenid) const {
  return remove(path("access/users/{}/token/{}", userid, tokenid));
}

Async<std::vector<ListRealm>> VxqClient::list_access_domains() const {
  return get<std::vector<ListRealm>>(path("access/domains"));
}

Async<std::vector<ListTasksResponse>> VxqClient::list_node_tasks(std::string node, ListNodeTasks filters) const {
  return get<std::vector<ListTasksResponse>>(path("nodes/{}/tasks", node), filters);
}

Async<client::DecodedApiResponse<std::vector<TaskLogLine>>> VxqClient::get_node_task_log(
    std::string node, std::string upid, std::optional<bool> download, std::optional<std::uint64_t> limit,
    std::optional<std::uint64_t> start) const {
  return get<client::DecodedApiResponse<std::vector<TaskLogLine>>>(
      path("nodes/{}/tasks/{}/log", node, upid), {{"download", download}, {"limit", limit}, {"start", start}});
}

Async<TaskStatus> VxqClient::get_node_task_status(std::string node, std::string upid) const {
  return get<TaskStatus>(path("nodes/{}/tasks/{}/status", node, upid));
}

Async<void> VxqClient::stop_node_task(std::string node, std::string upid) const {
  return remove(path("nodes/{}/tasks/{}", node, upid));
}

}  // namespace vxq
