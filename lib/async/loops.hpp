// The threads behind the coroutines; only for the sources of this folder.
#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "async/async.hpp"
#include "sys/blocking.hpp"

namespace async {

enum class Next { kOldest, kNewest };  // of the jobs that wait for a thread

// Threads that run jobs, started as they are needed up to a limit.
class ThreadPool {
 public:
  ThreadPool(sys::Duty duty, std::size_t most_threads, Next next = Next::kOldest)
      : duty_(duty), most_threads_(most_threads), next_(next) {}

  void post(std::move_only_function<void()> job);
  void finish();  // runs what was posted, then ends the threads

 private:
  void work();

  const sys::Duty duty_;
  const std::size_t most_threads_;
  const Next next_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::move_only_function<void()>> jobs_;
  std::vector<std::thread> threads_;
  std::size_t idle_ = 0;
  bool finishing_ = false;
};

ThreadPool& pool(detail::Pool which);
void finish_pools();

[[noreturn]] void throw_cancelled();

}  // namespace async
