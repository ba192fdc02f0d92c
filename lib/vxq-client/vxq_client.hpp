// The calls to a hypervisor cluster.
#pragma once
#include "client/calls.hpp"
#include "vxq-api-types/access.hpp"
#include "vxq-api-types/cluster.hpp"
#include "vxq-api-types/tasks.hpp"

namespace vxq {

class VxqClient : public client::Calls {
 public:
  using Calls::Calls;

  // The cluster as a whole.
  Async<std::vector<ClusterResource>> list_cluster_resources(std::optional<ClusterResourceKind> kind) const;
  Async<std::vector<ClusterNodeIndexResponse>> list_nodes() const;
  Async<VersionResponse> get_version() const;

  // Access.
  Async<CreateTokenResponse> create_user_token(std::string userid, std::string tokenid, CreateUserToken token) const;
  Async<void> delete_user_token(std::string userid, std::string tokenid) const;
  Async<std::vector<ListRealm>> list_access_domains() const;

  // Tasks.
  Async<std::vector<ListTasksResponse>> list_node_tasks(std::string node, ListNodeTasks filters) const;
  Async<client::DecodedApiResponse<std::vector<TaskLogLine>>> get_node_task_log(
      std::string node, std::string upid, std::optional<bool> download, std::optional<std::uint64_t> limit,
      std::optional<std::uint64_t> start) const;
  Async<TaskStatus> get_node_task_status(std::string node, std::string upid) const;
  Async<void> stop_node_task(std::string node, std::string upid) const;
};

}  // namespace vxq
