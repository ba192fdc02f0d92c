// One task of a remote, asked of the remote itself: its status and log, and how to stop it.
//
//   constinit const Router cluster_tasks{.get = &kList, .match_all = {"upid", &remote_task<ClusterTask>}};
//
// where ClusterTask(remote, upid) has status(), log() and stop(), and kType says on which kind of remote it runs.
#pragma once
#include "daemon/state.hpp"
#include "router/router.hpp"
#include "server/api/places.hpp"
#include "server/api/task_log.hpp"
#include "server/remotes/resources/scope.hpp"
#include "zek-api-types/remote_upid.hpp"

namespace api {

inline constexpr std::string_view kTaskAccess =
    "Tasks are shown to those who have `Resource.Audit` on the remote, or on the guest or node that they work on.";

inline constexpr schema::StringSchema kTaskId{
    .description = "A remote UPID, or the UPID as the remote itself lists it.", .min_length = 42};

struct InTask : InRemote {
  std::string upid;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InRemote::fields(), field<&InTask::upid>(kTaskId)};
  }
};

struct GetTaskStatus : InTask {
  bool wait = false;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{InTask::fields(),
                  field<&GetTaskStatus::wait>("wait for the task to finish before returning its result",
                                              BooleanSchema{.default_value = false})
                      .defaulted()};
  }
};

struct ReadTaskLog : LogPart {
  std::string remote, upid;

  static constexpr auto fields() {
    using namespace schema;
    return Fields{LogPart::fields(), field<&ReadTaskLog::remote>(zek_config::Remote::kId),
                  field<&ReadTaskLog::upid>(kTaskId)};
  }
};

namespace detail {

template <class Task>
Task open_task(const auto& at) {
  return Task(at.remote, zek::RemoteUpid::of_remote(at.remote, Task::kType, at.upid));
}

template <class Task>
Task open_visible_task(const auto& at, const router::RpcEnvironment& env) {
  if (!server::Scope(env, {}).includes_task(zek::RemoteUpid::of_remote(at.remote, Task::kType, at.upid)))
    throw Error::http(403, "user has no access to this task");
  return open_task<Task>(at);
}

inline constexpr std::chrono::seconds kPause{1};  // between two questions whether a task still runs

// The task may run for hours: a daemon that stops doesn't wait for it, but answers that it still runs.
template <class Task, class Status = decltype(std::declval<const Task&>().status())::value_type>
Async<Status> get_task_status(GetTaskStatus parameters, router::RpcEnvironment env) {
  const Task task = open_visible_task<Task>(parameters, env);
  while (true) {
    Status found = co_await task.status();
    if (!parameters.wait || !Task::runs(found) || daemons::is_shutdown_requested() || env.is_abandoned())
      co_return found;
    co_await async::race(async::sleep(kPause), daemons::shutdown_latch().wait());
  }
}

template <class Task, class Log = decltype(std::declval<const Task&>().log({}))::value_type>
Async<decltype(Log::data)> read_task_log(ReadTaskLog parameters, router::RpcEnvironment env) {
  const Task task = open_visible_task<Task>(parameters, env);
  Log log = co_await task.log({parameters.download, parameters.limit, parameters.start});
  for (auto& [name, value] : log.attributes) env.set_result_attribute(name, std::move(value));
  co_return std::move(log.data);
}

template <class Task>
Async<void> stop_task(InTask parameters, router::RpcEnvironment) {
  const Task task = open_task<Task>(parameters);
  co_await task.stop();
}

template <class Task>
inline constexpr router::ApiMethod kTaskStatus = router::api_method<get_task_status<Task>>(
    {.description = "Get the status of a task.", .access = &router::anybody, .access_description = kTaskAccess});
template <class Task>
inline constexpr router::ApiMethod kTaskLog = router::api_method<read_task_log<Task>>(
    {.description = "Read a task log.", .access = &router::anybody, .access_description = kTaskAccess});
template <class Task>
inline constexpr router::ApiMethod kStopTask = router::api_method<stop_task<Task>>({.access = &kMayManageRemote});

template <class Task>
inline constexpr auto kTaskBranches =
    router::branches({{"log", &router::on_get<kTaskLog<Task>>}, {"status", &router::on_get<kTaskStatus<Task>>}});

}  // namespace detail

template <class Task>
inline constexpr router::Router remote_task{.get = &router::branch_index<detail::kTaskBranches<Task>>,
                                            .del = &detail::kStopTask<Task>,
                                            .branches = detail::kTaskBranches<Task>};

}  // namespace api
