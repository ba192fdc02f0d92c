// Long operations that go on after the request that started them was answered. Each has an identifier, a log of its own
// and a line in the task lists, which all processes of the system share.
#pragma once
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "async/async.hpp"
#include "daemon/task_state.hpp"
#include "identity/upid.hpp"
#include "sys/file.hpp"

namespace daemons {

// Once at start-up: where logs and lists are (below BASE/tasks) and whose they are.
void init_worker_tasks(const std::filesystem::path& base, const sys::CreateOptions& file_options);

// A task ends soon after it was asked to, in one of three ways. What may be dropped anywhere stands in until_aborted();
// what changes something looks at check_goes_on() between its steps; a program is ended by `is_given_up`.
struct WorkerTask {
  const identity::Upid upid;
  const async::Latch abort_requested;
  const async::Latch ended;  // its log is whole by then

  void check_goes_on() const;  // throws if it is asked to stop
};

struct NewTask {
  std::string worker_type;
  std::optional<std::string> worker_id;
  std::string auth_id;  // on whose behalf
};

// Starts a task and returns its identifier, which is in the task lists by then. What the body logs goes to the task's
// log; an exception is its error. Blocks on the task lists, so coroutines call these within async::blocking().
using TaskBody = std::function<Async<void>(std::shared_ptr<const WorkerTask>)>;
identity::Upid spawn_worker_task(NewTask task, TaskBody body);

// The same for a body that blocks.
using BlockingTaskBody = std::function<void(const WorkerTask&)>;
identity::Upid spawn_blocking_task(NewTask task, BlockingTaskBody body);

// Work that may be dropped anywhere, such as waiting for remotes: it ends with an error when the task is asked to stop.
template <class T>
Async<T> until_aborted(std::shared_ptr<const WorkerTask> task, Async<T> work) {
  auto ended = co_await async::race(std::move(work), task->abort_requested.wait());
  if (ended.index() == 1) task->check_goes_on();
  if constexpr (!std::is_void_v<T>) co_return std::get<0>(std::move(ended));
}

// How the task that calls this would end now, with this error or none; for bodies that keep a record of it.
TaskState create_task_state(const std::exception_ptr& error);

// Whether what runs here belongs to a task, and so goes on while the daemon stops.
bool in_worker_task();

// Only tasks of this process that have not ended.
bool is_running_task(const identity::Upid& upid);
void abort_local_worker(const identity::Upid& upid);

// How a task of this process ended; waits until it has.
Async<TaskState> wait_for_end(identity::Upid upid);

bool upid_is_own_process(const identity::Upid& upid);

// The log of any process's task.
std::filesystem::path upid_log_path(const identity::Upid& upid);

}  // namespace daemons
