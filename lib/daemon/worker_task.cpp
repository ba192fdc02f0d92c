/*
 * Starts the worker tasks of this process, keeps track of them and ends them. init_worker_tasks()
 * has to come first, as all paths depend on it. spawn_worker_task() creates a Run, which sets up
 * the log, the entry among the running tasks and the one in the lists; then run() awaits the body
 * on a loop and passes its error, if any, to Run::end(). To abort a task only sets a latch, which
 * the body has to heed.
 */
#include "daemon/worker_task.hpp"

#include <atomic>
#include <map>
#include <mutex>

#include "daemon/state.hpp"
#include "daemon/task_files.hpp"
#include "daemon/task_list.hpp"
#include "daemon/task_log.hpp"
#include "sys/directory.hpp"
#include "sys/time.hpp"
#include "text/complain.hpp"

namespace daemons {
namespace {

// Null until init_worker_tasks() has succeeded, then the same for good, so references from
// task_files() stay valid.
std::atomic<const TaskFiles*> files = nullptr;

// By the text of their identifiers: a number alone may also name a task of another process.
struct RunningTasks {
  std::mutex mutex;
  std::map<std::string, std::shared_ptr<const WorkerTask>> tasks;
};
RunningTasks& running_tasks() {
  // Never destroyed, so a task that ends while the process exits still finds it.
  static auto& running = *new RunningTasks;
  return running;
}

std::shared_ptr<const WorkerTask> find_running(const identity::Upid& upid) {
  auto& running = running_tasks();
  std::lock_guard lock(running.mutex);
  auto found = running.tasks.find(upid.to_string());
  return found == running.tasks.end() ? nullptr : found->second;
}

// One task from its creation to its end.
struct Run {
  explicit Run(const NewTask& task)
      : worker(std::make_shared<WorkerTask>(identity::create_upid(task.worker_type, task.worker_id, task.auth_id))),
        upid_text(worker->upid.to_string()) {
    auto path = upid_log_path(worker->upid);
    sys::create_path(path.parent_path(), {}, task_files().with_mode(0755));
    log = std::make_shared<TaskLogFile>(path, task_files().options);
    {
      // Before the lists are written: whoever reads the identifier there can already find the task
      // here.
      std::lock_guard lock(running_tasks().mutex);
      running_tasks().tasks.emplace(upid_text, worker);
    }
    try {
      refresh_task_lists(&worker->upid);
    } catch (...) {
      // An exception from a constructor means that no destructor of Run is called, so the entry
      // and the log are taken back by hand.
      leave();
      std::filesystem::remove(path);
      throw;
    }
  }

  // The entry goes before the latch is set: whoever wakes up from `ended` no longer finds the task
  // running.
  void leave() const {
    {
      std::lock_guard lock(running_tasks().mutex);
      running_tasks().tasks.erase(upid_text);
    }
    worker->ended.set();
  }

  void end(const std::exception_ptr& error) const {
    // Before leave(), since wait_for_end() looks for the end state as soon as the latch is set.
    auto state = log->write_end(sys::epoch_i64(), error);
    leave();
    try {
      refresh_task_lists();
    } catch (const std::exception&) {
      // The next one, of whichever process, finds the task ended.
    }
    // Last, and unchecked: perhaps nobody reads it any more.
    if (error) text::complain("TASK ERROR: {}", state.message);
  }

  Busy busy;  // until the lists are written, or the process would exit before that
  std::shared_ptr<const WorkerTask> worker;
  std::string upid_text;
  std::shared_ptr<TaskLogFile> log;
};

// Both parameters live in the coroutine's frame. That matters for `body`: if it is a lambda, its
// captures must outlive the coroutine it returns.
Async<void> run(std::shared_ptr<const Run> own, TaskBody body) {
  std::exception_ptr error;
  try {
    co_await body(own->worker);
  } catch (...) {
    error = std::current_exception();
  }
  // Outside the handler, where co_await is not allowed; the log and the lists block, so this
  // leaves the loop.
  co_await async::blocking([own, error] { own->end(error); });
}

Async<void> run_blocking(std::shared_ptr<const WorkerTask> worker, BlockingTaskBody body) {
  co_await async::blocking([worker, body] { body(*worker); });
}

}  // namespace

const TaskFiles& task_files() {
  const TaskFiles* current = files;
  if (!current) throw Error("WorkerTask library is not initialized");
  return *current;
}

void init_worker_tasks(const std::filesystem::path& base, const sys::CreateOptions& file_options) {
  auto own = std::make_unique<TaskFiles>(base / "tasks", file_options);
  try {
    sys::create_path(own->directory, own->with_mode(0755), own->with_mode(0755));
  } catch (const Error& error) {
    throw Error("unable to create task log dir - {}", error.message());
  }
  const TaskFiles* none = nullptr;
  // A second call throws here and frees only its own object; the first one stays in use.
  if (!files.compare_exchange_strong(none, own.get())) throw Error("init_worker_tasks failed - already initialized");
  own.release();  // for as long as the process lives
}

identity::Upid spawn_worker_task(NewTask task, TaskBody body) {
  // If this throws, the caller gets the error and the body never runs.
  auto own = std::make_shared<const Run>(task);
  async::spawn(async::with_task_log(async::next_loop(), own->log), run(own, std::move(body)));
  return own->worker->upid;
}

identity::Upid spawn_blocking_task(NewTask task, BlockingTaskBody body) {
  return spawn_worker_task(std::move(task), [body = std::move(body)](std::shared_ptr<const WorkerTask> worker) {
    return run_blocking(std::move(worker), body);
  });
}

void WorkerTask::check_goes_on() const {
  if (abort_requested.is_set()) throw Error("task aborted");
}

TaskState create_task_state(const std::exception_ptr& error) {
  // Only for code inside a task: the log is dereferenced unchecked, and the cast throws for a log
  // of another type.
  return dynamic_cast<TaskLogFile&>(*logging::current_task_log).end_state(sys::epoch_i64(), error);
}

bool in_worker_task() { return logging::current_task_log; }

bool is_running_task(const identity::Upid& upid) { return find_running(upid) != nullptr; }

void abort_local_worker(const identity::Upid& upid) {
  auto task = find_running(upid);
  if (!task) return;
  if (!task->abort_requested.is_set()) logging::info("received abort request ...");
  task->abort_requested.set();
}

Async<TaskState> wait_for_end(identity::Upid upid) {
  // The shared pointer keeps the latch alive although the task is removed from the map before it
  // is set.
  if (const auto running = find_running(upid)) co_await running->ended.wait();
  co_return co_await async::blocking([=] { return read_task_end_state(upid); });
}

bool upid_is_own_process(const identity::Upid& upid) {
  // Process numbers are used again, so the start of the process has to match too.
  return upid.pid == getpid() && upid.pstart == identity::own_process_start();
}

std::filesystem::path upid_log_path(const identity::Upid& upid) {
  // The lowest byte of the start spreads the logs over at most 256 directories: 0x12345 gives
  // "45".
  return task_files().directory / fmt::format("{:02X}", upid.pstart & 0xFF) / upid.to_string();
}

}  // namespace daemons
