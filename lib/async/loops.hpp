// The threads behind the coroutines; only for the sources of this folder.
#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "async/async.hpp"
#include "sys/blocking.hpp"

namespace async {

enum class Next { kOldest, kNewest };  // of the jobs that wait for a thread

// Threads that run jobs, started as they are needed up to a limit. All but one end when nobody needs them for long.
class ThreadPool {
 public:
  ThreadPool(sys::Duty duty, std::size_t most_threads, Next next = Next::kOldest)
      : duty_(duty), most_threads_(most_threads), next_(next) {}

  void post(std::move_only_function<void()> job);
  void finish();  // runs what was posted, then ends the threads

 private:
  struct Idle;

  void work();
  bool has_job(std::unique_lock<std::mutex>& lock);  // waits for one; false if the thread is to end
  void wake_newest();

  const sys::Duty duty_;
  const std::size_t most_threads_;
  const Next next_;
  std::mutex mutex_;
  std::condition_variable ended_;  // a thread
  std::deque<std::move_only_function<void()>> jobs_;
  std::vector<Idle*> idle_;
  std::size_t threads_ = 0;
  bool finishing_ = false;
};

ThreadPool& pool(detail::Pool which);
void finish_pools();

[[noreturn]] void throw_cancelled();

}  // namespace async
