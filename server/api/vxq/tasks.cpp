// The tasks of a cluster, asked of the cluster itself.
#include "server/api/vxq/tasks.hpp"

#include "daemon/state.hpp"
#include "server/api/remote_method.hpp"
#include "server/api/task_log.hpp"

using namespace router;
using namespace schema;
using namespace std::chrono_literals;

namespace api {
namespace {

constexpr auto kPause = 1s;  // between two questions whether a task still runs

struct InTask : InRemote {
  zek::RemoteUpid upid;

  static constexpr auto fields() { return Fields{InRemote::fields(), field<&InTask::upid>()}; }
};

struct GetTaskStatus : InTask {
  bool wait = false;

  static constexpr auto fields() {
    return Fields{InTask::fields(),
                  field<&GetTaskStatus::wait>("wait for the task to finish before returning its result",
                                              BooleanSchema{.default_value = false})
                      .defaulted()};
  }
};

struct ReadTaskLog : LogPart {
  std::string remote;
  zek::RemoteUpid upid;

  static constexpr auto fields() {
    return Fields{LogPart::fields(), field<&ReadTaskLog::remote>(zek_config::Remote::kId), field<&ReadTaskLog::upid>()};
  }
};

struct OpenedTask {
  VxqClient cluster;
  std::string node, upid;
};

OpenedTask open_task(std::string_view remote, const zek::RemoteUpid& task) {
  task.check_owner(remote, zek::RemoteType::vxq);
  std::string node = task.vxq_upid().node;
  return {server::connect_to_cluster(remote), std::move(node), task.upid};
}

Async<std::vector<vxq::ListTasksResponse>> list_tasks(InNodes parameters, RpcEnvironment) {
  return list_on_nodes(std::move(parameters), [](const VxqClient& cluster, std::string node) {
    return cluster(vxq::list_node_tasks, node, {});
  });
}

// The task may run for hours: a daemon that stops doesn't wait for it, but answers that it still runs.
Async<vxq::TaskStatus> get_task_status(GetTaskStatus parameters, RpcEnvironment env) {
  const OpenedTask task = open_task(parameters.remote, parameters.upid);
  while (true) {
    vxq::TaskStatus status = co_await task.cluster(vxq::get_node_task_status, task.node, task.upid);
    if (!parameters.wait || status.status != "running" || daemons::is_shutdown_requested() || env.is_abandoned())
      co_return status;
    co_await async::race(async::sleep(kPause), daemons::shutdown_latch().wait());
  }
}

Async<std::vector<vxq::TaskLogLine>> read_task_log(ReadTaskLog parameters, RpcEnvironment env) {
  const OpenedTask task = open_task(parameters.remote, parameters.upid);
  auto log =
      co_await task.cluster(vxq::get_node_task_log, task.node, task.upid,
                            {.download = parameters.download, .limit = parameters.limit, .start = parameters.start});
  for (auto& [name, value] : log.attributes) env.set_result_attribute(name, std::move(value));
  co_return std::move(log.data);
}

Async<void> stop_task(InTask parameters, RpcEnvironment) {
  const OpenedTask task = open_task(parameters.remote, parameters.upid);
  co_await task.cluster(vxq::stop_node_task, task.node, task.upid);
}

constexpr Permission kMayRead = privilege("resource/{remote}", access_control::kResourceAudit);
constexpr Permission kMayStop = privilege("resource/{remote}", access_control::kResourceManage);

}  // namespace

static constexpr ApiMethod kList = api_method<list_tasks>(
    {.description = "Get the list of tasks either for a specific node, or query all at once.", .access = &kMayRead});
static constexpr ApiMethod kStatus = api_method<get_task_status>(
    {.description = "Get the status of a task from a Quorvex VXQ instance.", .access = &kMayRead});
static constexpr ApiMethod kLog = api_method<read_task_log>({.description = "Read a task log.", .access = &kMayRead});
static constexpr ApiMethod kStop = api_method<stop_task>({.access = &kMayStop});

static constexpr Router kLogRouter{.get = &kLog}, kStatusRouter{.get = &kStatus};
static constexpr auto kTaskDirectories = subdirectories({{"log", &kLogRouter}, {"status", &kStatusRouter}});
static constexpr Router kTask{
    .get = &directory_index<kTaskDirectories>, .del = &kStop, .subdirectories = kTaskDirectories};

constinit const Router cluster_tasks{.get = &kList, .match_all = {"upid", &kTask}};

}  // namespace api
