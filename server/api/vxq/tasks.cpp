// The tasks of a cluster, asked of the cluster itself.
#include "server/api/remote_method.hpp"
#include "server/api/remote_task.hpp"
#include "server/api/vxq/vxq.hpp"

using namespace router;

namespace api {
namespace {

class ClusterTask {
 public:
  static constexpr auto kType = zek::RemoteType::vxq;

  ClusterTask(std::string_view remote, const zek::RemoteUpid& task)
      : node_(task.vxq_upid().node),
        upid_(task.upid),
        cluster_(server::connect_to_cluster(remote)),
        health_(server::Contact::with(server::configured_remote(remote, kType))->health) {}

  // Whoever is told that his guest has moved finds it where it is now.
  Async<vxq::TaskStatus> status() const {
    auto found = co_await cluster_(vxq::get_node_task_status, node_, upid_);
    if (!runs(found) && found.type.contains("migrate")) health_->last_move = server::Clock::now();
    co_return found;
  }
  static bool runs(const vxq::TaskStatus& status) { return status.status == "running"; }
  auto log(vxq::LogQuery part) const { return cluster_(vxq::get_node_task_log, node_, upid_, part); }
  Async<void> stop() const { return cluster_(vxq::stop_node_task, node_, upid_); }

 private:
  std::string node_, upid_;
  VxqClient cluster_;
  std::shared_ptr<client::Health> health_;
};

Async<std::vector<vxq::ListTasksResponse>> list_tasks(InNodes parameters, RpcEnvironment env) {
  check_list_access(env, parameters.remote);
  auto tasks = co_await list_on_nodes(
      parameters, [](const VxqClient& cluster, std::string node) { return cluster(vxq::list_node_tasks, node, {}); });
  const server::Scope scope(env, {});
  std::erase_if(tasks, [&](const auto& task) {
    return !scope.includes_task({parameters.remote, task.upid, zek::RemoteType::vxq});
  });
  co_return tasks;
}

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_tasks>({.description = "Get the list of tasks either for a specific node, or query all at once.",
                            .access = &anybody,
                            .access_description = kTaskAccess});

constinit const Router cluster_tasks{.get = &kList, .match_all = {"upid", &remote_task<ClusterTask>}};

}  // namespace api
