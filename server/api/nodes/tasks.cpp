// The worker tasks of this host. Everybody sees his own tasks, and with a right on /system/tasks all others.
#include <fcntl.h>
#include <fstream>

#include "access-control/user_info.hpp"
#include "daemon/task_control.hpp"
#include "daemon/task_list.hpp"
#include "daemon/worker_task.hpp"
#include "http/file_body.hpp"
#include "server/api/nodes/host.hpp"
#include "server/api/returning.hpp"
#include "server/api/task_list.hpp"
#include "server/api/task_log.hpp"
#include "sys/time.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using access_control::CachedUserInfo, access_control::caller_of;
using daemons::TaskListEntry;
using daemons::TaskState;
using identity::Authid;
using identity::Upid;

constexpr std::array<std::string_view, 2> kTasksPath{"system", "tasks"};

struct ListTasks : TaskFilters {
  std::string node;

  static constexpr RecordOptions options{.description = "Task filter settings"};
  static constexpr auto fields() { return Fields{TaskFilters::fields(), field<&ListTasks::node>(zek::kNode)}; }
};

struct TaskParameter : AtHost {
  Upid upid;

  static constexpr auto fields() { return Fields{AtHost::fields(), field<&TaskParameter::upid>()}; }
};

struct TaskStatus {
  Upid upid;
  std::string node;
  std::int64_t pid = 0;
  std::uint64_t pstart = 0;
  std::int64_t starttime = 0;
  std::string type;
  std::optional<std::string> id;
  std::string user;
  std::optional<std::string> tokenid;
  std::string status;
  std::optional<std::string> exitstatus;

  static constexpr RecordOptions options{.description = "Task status information."};
  static constexpr auto fields() {
    return Fields{field<&TaskStatus::upid>(),
                  field<&TaskStatus::node>("Node name."),
                  field<&TaskStatus::pid>("The Unix PID."),
                  field<&TaskStatus::pstart>("The Unix process start time from `/proc/pid/stat`"),
                  field<&TaskStatus::starttime>("The task start time (Epoch)"),
                  field<&TaskStatus::type>("Worker type (arbitrary ASCII string)"),
                  field<&TaskStatus::id>("Worker ID (arbitrary ASCII string)").null_when_unset(),
                  field<&TaskStatus::user>("The user that started the task."),
                  field<&TaskStatus::tokenid>("The API token name (if any)"),
                  field<&TaskStatus::status>("'running' or 'stopped'"),
                  field<&TaskStatus::exitstatus>("'OK', 'Error: <msg>', or 'unknown'.")};
  }
};

struct ReadTaskLog : LogPart {
  std::string node;
  Upid upid;
  std::optional<bool> test_status;

  static constexpr auto fields() {
    return Fields{
        LogPart::fields(), field<&ReadTaskLog::node>(zek::kNode), field<&ReadTaskLog::upid>(),
        field<&ReadTaskLog::test_status>("Test task status, and set result attribute \"active\" accordingly.")};
  }
};

struct TaskLogLine {
  std::uint64_t n = 0;
  std::string t;

  static constexpr auto fields() {
    return Fields{field<&TaskLogLine::n>("Line number."), field<&TaskLogLine::t>("Line text.")};
  }
};

struct TaskLog {
  std::vector<TaskLogLine> data;
  std::uint64_t total = 0;
  std::int64_t success = 1;
  std::optional<bool> active;

  static constexpr auto fields() {
    return Fields{field<&TaskLog::data>("Lines."), field<&TaskLog::total>("Number of lines in the log."),
                  field<&TaskLog::success>("Always 1."), field<&TaskLog::active>("Whether the task still runs.")};
  }
};

bool is_own_task(const Authid& caller, const Upid& upid) {
  const std::string name = caller.to_string();
  return upid.auth_id == name || (!caller.is_token() && upid.auth_id.starts_with(name + "!"));  // of one's tokens too
}

void check_task_access(const Authid& caller, const Upid& upid) {
  if (is_own_task(caller, upid)) return;
  std::uint64_t held = CachedUserInfo::load()->lookup_privs_details(caller, kTasksPath).held;
  if (!(held & access_control::kSystemAudit)) throw Error("task access not allowed");
}

TaskListItem to_item(const TaskListEntry& entry) {
  TaskListItem item{.upid = entry.upid_text,
                    .node = "localhost",
                    .pid = entry.upid.pid,
                    .pstart = entry.upid.pstart,
                    .starttime = entry.upid.starttime,
                    .worker_type = entry.upid.worker_type,
                    .worker_id = entry.upid.worker_id,
                    .user = entry.upid.auth_id};
  if (entry.state) {
    item.endtime = entry.state->endtime;
    item.status = entry.state->text();
  }
  return item;
}

std::vector<TaskListItem> list_tasks(ListTasks filters, RpcEnvironment env) {
  Authid caller = caller_of(env);
  bool sees_all = CachedUserInfo::load()->lookup_privs_details(caller, kTasksPath).held & access_control::kSystemAudit;
  TaskPage page(filters);
  std::vector<TaskListItem> list;
  daemons::TaskListIterator tasks(filters.running);
  while (auto entry = page.full() ? std::nullopt : tasks.next()) {
    // All others are older, unless this one died unnoticed and was listed late.
    if (filters.since && entry->state && entry->state->kind != TaskState::kUnknown &&
        entry->state->endtime < *filters.since)
      break;
    if (!sees_all && !is_own_task(caller, entry->upid)) continue;
    if (TaskListItem item = to_item(*entry); page.takes(item)) list.push_back(std::move(item));
  }
  // A full page says that more may follow.
  env.set_result_attribute("total", filters.start + list.size() + (page.full() ? 1 : 0));
  return list;
}

Async<TaskStatus> get_task_status(TaskParameter parameters, RpcEnvironment env) {
  const Upid& upid = parameters.upid;
  check_task_access(caller_of(env), upid);
  Authid owner = Authid::parse(upid.auth_id);
  TaskStatus status{.upid = upid,
                    .node = upid.node,
                    .pid = upid.pid,
                    .pstart = upid.pstart,
                    .starttime = upid.starttime,
                    .type = upid.worker_type,
                    .id = upid.worker_id,
                    .user = owner.user.to_string()};
  if (owner.token) status.tokenid = owner.token->to_string();
  bool running = co_await daemons::query_worker_task_status(upid);
  status.status = running ? "running" : "stopped";
  if (!running)
    status.exitstatus = co_await async::blocking([upid] {
      try {
        return daemons::read_task_end_state(upid).text();
      } catch (const Error&) {
        return TaskState{}.text();
      }
    });
  co_return status;
}

sys::Fd open_log(const Upid& upid) {
  sys::Fd file = sys::open_guarded(daemons::upid_log_path(upid), O_RDONLY | O_CLOEXEC);
  if (!file) throw SystemError();
  return file;
}

http::Response download_log(const ReadTaskLog& parameters) {
  if (parameters.start || parameters.limit || parameters.test_status)
    throw Error("Parameter 'download' cannot be used with other parameters");
  const Upid& upid = parameters.upid;
  sys::Fd file = open_log(upid);
  std::string name =
      fmt::format("task-{}-{}-{}.log", upid.node, upid.worker_type, sys::epoch_to_rfc3339_utc(upid.starttime));
  return {.headers = {{"Content-Type", "text/plain"}, {"Content-Disposition", "attachment; filename=" + name}},
          .body = http::file_body(std::move(file))};
}

TaskLog read_lines(const ReadTaskLog& parameters) {
  std::uint64_t start = parameters.start.value_or(0), limit = parameters.limit.value_or(50);
  const sys::Fd opened = open_log(parameters.upid);
  std::ifstream file(fmt::format("/proc/self/fd/{}", opened.get()));
  TaskLog log;
  for (std::string line; std::getline(file, line);) {
    if (++log.total < start || (limit && log.data.size() >= limit)) continue;
    if (line.ends_with('\r')) line.pop_back();
    log.data.push_back({log.total, text::to_utf8(line)});
  }
  return log;
}

Async<http::Response> read_task_log(http::Request, ReadTaskLog parameters, RpcEnvironment env) {
  check_task_access(caller_of(env), parameters.upid);
  if (parameters.download.value_or(false)) co_return download_log(parameters);
  TaskLog log = co_await async::blocking([parameters] { return read_lines(parameters); });
  if (parameters.test_status.value_or(false)) log.active = co_await daemons::query_worker_task_status(parameters.upid);
  co_return http::Response{.headers = {{"Content-Type", "application/json"}}, .body = schema::write_json(log)};
}

void stop_task(TaskParameter parameters, RpcEnvironment env) {
  Authid caller = caller_of(env);
  if (caller.to_string() != parameters.upid.auth_id)
    CachedUserInfo::load()->check_privs(caller, kTasksPath, access_control::kSystemModify);
  daemons::send_worker_abort(parameters.upid);
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_tasks>(
    {.description = "List tasks.",
     .access = &anybody,
     .access_description = "Users can only see their own tasks, unless they have System.Audit on /system/tasks."});
static constexpr ApiMethod kStop = api_method<stop_task>(
    {.description = "Try to stop a task.",
     .access = &anybody,
     .access_description = "Users can stop their own tasks, or need System.Modify on /system/tasks.",
     .is_protected = true});
static constexpr std::string_view kAccessRule =
    "Users can access their own tasks, or need System.Audit on /system/tasks.";
static constexpr ApiMethod kLog = returning<std::vector<TaskLogLine>>(api_method<read_task_log>(
    {.description = "Read the task log", .access = &anybody, .access_description = kAccessRule}));
static constexpr ApiMethod kStatus = api_method<get_task_status>(
    {.description = "Get task status.", .access = &anybody, .access_description = kAccessRule});

static constexpr auto kTaskBranches = branches({{"log", &on_get<kLog>}, {"status", &on_get<kStatus>}});
static constexpr Router kTask{.get = &branch_index<kTaskBranches>, .del = &kStop, .branches = kTaskBranches};

constinit const Router node_tasks{.get = &kList, .match_all = {"upid", &kTask}};

}  // namespace api
