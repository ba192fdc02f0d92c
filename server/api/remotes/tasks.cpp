// The tasks on all remotes, as the console remembers them: no remote is asked for a list.
#include "access-control/user_info.hpp"
#include "daemon/worker_task.hpp"
#include "http/records.hpp"
#include "logging/log.hpp"
#include "server/api/remotes/remotes.hpp"
#include "server/api/task_list.hpp"
#include "server/remotes/resources/scope.hpp"
#include "server/remotes/tasks/fetch.hpp"
#include "server/remotes/tasks/task_cache.hpp"

using namespace router;
using namespace schema;
using namespace server::remote_tasks;

namespace api {
namespace {

using zek_config::Remote;

struct SelectTasks : TaskFilters {
  std::optional<std::string> remote, view;

  static constexpr auto fields() {
    return Fields{TaskFilters::fields(), field<&SelectTasks::remote>(zek_config::Remote::kId),
                  field<&SelectTasks::view>(zek_config::ViewConfig::kId)};
  }
};

struct TaskCount {
  std::uint64_t ok = 0, warning = 0, error = 0, unknown = 0;

  static constexpr auto fields() {
    return members<&TaskCount::ok, &TaskCount::warning, &TaskCount::error, &TaskCount::unknown>;
  }
};
struct TaskStatistics {
  std::map<std::string, TaskCount> by_type, by_remote;

  static constexpr RecordOptions options{.description = "Lists the task status counts by type and by remote"};
  static constexpr auto fields() {
    return Fields{field<&TaskStatistics::by_type>("A map of worker-types to status counts"),
                  field<&TaskStatistics::by_remote>("A map of remotes to status counts")};
  }
};

struct RefreshRemoteTasks {
  std::optional<std::vector<std::string>> remotes;

  static constexpr Schema kRemote{zek_config::Remote::kId};

  static constexpr auto fields() {
    return Fields{field<&RefreshRemoteTasks::remotes>("Optional list of tasks to fetch tasks from.",
                                                      ArraySchema{.items = &kRemote})};
  }
};

TaskListItem to_item(const TaskCacheItem& task) {
  TaskListItem item{.upid = task.upid.to_string(), .endtime = task.endtime, .status = task.status};
  const auto take = [&](const auto& upid) {
    item.node = upid.node;
    item.pid = upid.pid;
    item.pstart = upid.pstart;
    item.starttime = upid.starttime;
    if constexpr (requires { upid.wtype; }) {
      item.worker_type = upid.wtype;
      item.user = upid.authid;
    } else {
      item.worker_type = upid.worker_type;
      item.worker_id = upid.worker_id;
      item.user = upid.auth_id;
    }
  };
  std::visit(take, task.upid.parse_upid());
  return item;
}

// The tasks that somebody selects. There may be more than memory should hold, and to go through them takes a while, so
// others have their turn after each thousand.
class SelectedTasks {
 public:
  SelectedTasks(SelectTasks selection, const RpcEnvironment& env)
      : selection_(std::move(selection)), scope_(env, selection_.view), page_(selection_) {
    if (scope_.has_any_resource())
      tasks_.emplace(ReadableTaskCache(), selection_.running, selection_.since.value_or(INT64_MIN));
  }

  static Async<std::shared_ptr<SelectedTasks>> find(SelectTasks selection, RpcEnvironment env) {
    return async::blocking([=] { return std::make_shared<SelectedTasks>(selection, env); });
  }

  // False after the last ones.
  static Async<bool> visit_some(std::shared_ptr<SelectedTasks> tasks, std::function<void(const TaskListItem&)> visit) {
    return async::blocking([=] {
      for (int i = 0; i < 1000; ++i)
        if (!tasks->visit_next(visit)) return false;
      return true;
    });
  }

 private:
  bool visit_next(const std::function<void(const TaskListItem&)>& visit) {
    const auto task = !tasks_ || page_.full() ? std::nullopt : tasks_->next();
    if (!task) return false;
    if (!may_include(task->upid.remote)) return true;
    try {
      const TaskListItem item = to_item(*task);
      if (scope_.includes_task(task->upid) && page_.takes(item)) visit(item);
    } catch (const Error& error) {
      logging::error("could not parse UPID: {}", chain(error));
    }
    return true;
  }

  bool may_include(const std::string& remote) {
    const auto [known, added] = remotes_.try_emplace(remote);
    if (added) known->second = remote == selection_.remote.value_or(remote) && scope_.has_any_resource(remote);
    return known->second;
  }

  const SelectTasks selection_;
  const server::Scope scope_;
  std::map<std::string, bool> remotes_;  // as their tasks come up
  TaskPage page_;
  std::optional<TaskArchiveIterator> tasks_;  // absent for whoever may see nothing
};

Async<Written<std::vector<TaskListItem>>> list_remote_tasks(SelectTasks selection, RpcEnvironment env) {
  const auto tasks = co_await SelectedTasks::find(std::move(selection), std::move(env));
  co_return Written<std::vector<TaskListItem>>{http::produced([tasks](http::Sink sink) -> Async<void> {
    const auto json = std::make_shared<std::string>();
    char separator = '[';
    for (bool goes_on = true; goes_on;) {
      goes_on = co_await SelectedTasks::visit_some(
          tasks, [json](const TaskListItem& task) { *json += ',' + schema::write_json(task); });
      if (json->empty()) continue;
      json->front() = std::exchange(separator, ',');
      co_await sink.write(std::exchange(*json, ""));
    }
    co_await sink.write(separator == '[' ? "[]" : "]");
  })};
}

void count(TaskCount& counts, zek::TaskStateType state) {
  using enum zek::TaskStateType;
  ++(state == ok ? counts.ok : state == warning ? counts.warning : state == error ? counts.error : counts.unknown);
}

Async<TaskStatistics> get_remote_task_statistics(SelectTasks selection, RpcEnvironment env) {
  const auto statistics = std::make_shared<TaskStatistics>();
  const auto add = [statistics](const TaskListItem& task) {
    if (!task.status) return;
    const auto state = zek::task_state_type_from_status(*task.status);
    count(statistics->by_type[task.worker_type], state);
    count(statistics->by_remote[zek::RemoteUpid::parse(task.upid).remote], state);
  };
  const auto tasks = co_await SelectedTasks::find(std::move(selection), std::move(env));
  while (co_await SelectedTasks::visit_some(tasks, add)) {
  }
  co_return std::move(*statistics);
}

std::vector<Remote> select_remotes(const std::optional<std::vector<std::string>>& wanted, const RpcEnvironment& env) {
  const server::Scope scope(env, {}, access_control::kResourceModify);
  if (!wanted || wanted->empty()) scope.require_any_resource();
  if (!wanted) return server::visible_remotes(scope);
  const auto remotes = zek_config::cached_remotes_config();
  std::vector<Remote> selected;
  for (const std::string& id : *wanted) {
    if (!scope.includes_remote(id)) throw Error::http(403, "user has no access to this remote");
    const Remote* remote = remotes->find(id);
    if (!remote) throw Error::http(404, "remote does not exist");
    selected.push_back(*remote);
  }
  return selected;
}

identity::Upid refresh_remote_tasks(RefreshRemoteTasks parameters, RpcEnvironment env) {
  return daemons::spawn_worker_task(
      {.worker_type = "refresh-remote-tasks", .worker_id = {}, .auth_id = access_control::caller_of(env).to_string()},
      [remotes = select_remotes(parameters.remotes, env)](auto task) {
        return daemons::until_aborted(std::move(task), refresh_task_cache(remotes));
      });
}

constexpr std::string_view kListAccess =
    "Resource.Audit privileges on /resource/{remote} are needed to list tasks from a given remote.";

}  // namespace

static constexpr ApiMethod kList = api_method<list_remote_tasks>(
    {.description = "Get the list of tasks for all remotes.", .access = &anybody, .access_description = kListAccess});
static constexpr ApiMethod kStatistics =
    api_method<get_remote_task_statistics>({.description = "Get task statistics for the specified filters.",
                                            .access = &anybody,
                                            .access_description = kListAccess});
static constexpr ApiMethod kRefresh = api_method<refresh_remote_tasks>(
    {.description =
         "Refresh remote tasks cache.\n\n"
         "If `remotes` is provided, tasks will only be fetched from the provided remotes.\n"
         "`Resource.Modify` permissions on `/resource/{remote}` are needed for every remote provided this way.\n\n"
         "If `remotes` is not provided, then all remotes for which the user has appropriate permissions are "
         "considered.",
     .access = &anybody,
     .access_description = "Resource.Modify privileges are needed on /resource/{remote}"});

static constexpr auto kBranches =
    branches({{"list", &on_get<kList>}, {"refresh", &on_post<kRefresh>}, {"statistics", &on_get<kStatistics>}});

constinit const Router remote_tasks = index_of<kBranches>;

}  // namespace api
