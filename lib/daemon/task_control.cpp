/*
 * Lets processes ask each other about worker tasks and stop them. The two registered commands
 * answer for tasks of this process; the query and the abort send the same commands to the process
 * whose pid is in the upid. Both sides agree on the argument: an object with the text form under
 * `upid`.
 */
#include "daemon/task_control.hpp"

#include "daemon/task_list.hpp"
#include "daemon/worker_task.hpp"
#include "json/writer.hpp"
#include "logging/log.hpp"

namespace daemons {
namespace {

identity::Upid task_upid_from_args(const JsonValue* args) {
  if (!args) throw Error("missing args");
  if (!args->is_object() || !args->contains("upid")) throw Error("no upid in args");
  const auto& text = args->at("upid");
  if (!text.is_string()) throw Error("unable to parse upid");
  auto upid = identity::Upid::parse(text.get_ref<const std::string&>());
  // The sender picks the socket by pid, and pids are used again: the upid may be that of an
  // earlier process.
  if (!upid_is_own_process(upid)) throw Error("upid does not belong to this process");
  return upid;
}

Async<JsonValue> ask(identity::Upid upid, const char* command) {
  co_return co_await send_control_command(upid.pid, command, JsonValue{{"upid", upid.to_string()}});
}

Async<void> abort(identity::Upid upid) {
  try {
    co_await ask(upid, "worker-task-abort");
  } catch (const std::exception& error) {
    logging::error("abort worker task failed - {}", error.what());
  }
}

}  // namespace

void register_worker_task_commands(CommandSocket& socket) {
  socket.register_command("worker-task-abort", [](const JsonValue* args) -> JsonValue {
    abort_local_worker(task_upid_from_args(args));
    return nullptr;
  });
  socket.register_command("worker-task-status", [](const JsonValue* args) -> JsonValue {
    return is_running_task(task_upid_from_args(args));
  });
}

Async<bool> query_worker_task_status(identity::Upid upid) {
  if (upid_is_own_process(upid)) co_return is_running_task(upid);
  // Done first, so that a task of a dead process counts as ended instead of ending in an error,
  // and as blocking work, since it may have to ask a control socket.
  if (!co_await async::blocking([=] { return is_task_alive(upid); })) co_return false;
  try {
    auto answer = co_await ask(upid, "worker-task-status");
    // Unlike a missing answer, a wrong one goes to the caller as an error: it doesn't show that
    // the task has ended.
    if (!answer.is_boolean()) throw Error("got unexpected result {} (expected bool)", json::to_text(answer));
    co_return answer.get<bool>();
  } catch (const Unanswered&) {
    co_return false;  // its last task has ended, and the process is about to
  }
}

void send_worker_abort(identity::Upid upid) { async::spawn(abort(std::move(upid))); }

}  // namespace daemons
