// The threads behind the coroutines; only for the sources of this folder.
#pragma once
#include <boost/asio/steady_timer.hpp>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "async/async.hpp"
#include "logging/log.hpp"
#include "sys/blocking.hpp"

namespace async {

// What a thread works for: the party that causes it, and the worker task that it belongs to, if any.
struct Errand : std::enable_shared_from_this<Errand> {
  Errand(std::shared_ptr<logging::TaskLog> task_log, std::string name)
      : log(std::move(task_log)), party(std::move(name)) {}

  const std::shared_ptr<logging::TaskLog> log;
  const std::string party;
};
using SharedErrand = std::shared_ptr<const Errand>;
inline constinit thread_local const Errand* errand = nullptr;
inline SharedErrand current_errand() { return errand ? errand->shared_from_this() : nullptr; }

// This thread is on that errand as long as this lives.
class OnErrand {
 public:
  explicit OnErrand(SharedErrand own) : own_(std::move(own)), outer_(errand) { go_on(own_.get()); }
  OnErrand(const OnErrand&) = delete;
  ~OnErrand() { go_on(outer_); }

 private:
  static void go_on(const Errand* next) {
    errand = next;
    logging::current_task_log = next ? next->log.get() : nullptr;
    logging::current_party = next ? &next->party : nullptr;
  }
  const SharedErrand own_;
  const Errand* const outer_;
};

// One coroutine waits, any thread wakes it.
class Wakeup {
 public:
  explicit Wakeup(const Loop& loop);

  static void wake(std::shared_ptr<Wakeup> self);
  static Async<void> wait(std::shared_ptr<Wakeup> self);
  static Async<void> wait_even_if_cancelled(std::shared_ptr<Wakeup> self);

 private:
  boost::asio::steady_timer timer_;
  bool woken_ = false;
};

// Threads that run jobs, started as they are needed. All but one end when nobody needs them for long.
class ThreadPool {
 public:
  void post(std::move_only_function<void()> job);
  void finish();  // runs what was posted, then ends the threads

 private:
  struct Idle;

  void work();
  bool has_job(std::unique_lock<std::mutex>& lock);  // waits for one; false if the thread is to end
  void wake_newest();

  std::mutex mutex_;
  std::condition_variable ended_;  // a thread
  std::deque<std::move_only_function<void()>> jobs_;
  std::vector<Idle*> idle_;
  std::size_t threads_ = 0;
  bool finishing_ = false;
};

ThreadPool& workers();
ThreadPool& name_servers();  // those that wait for an answer of one

[[noreturn]] void throw_cancelled();

}  // namespace async
