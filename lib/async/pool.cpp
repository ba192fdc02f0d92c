#include <algorithm>
#include <array>
#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "async/loops.hpp"

namespace async {

constexpr auto kIdleTime = std::chrono::seconds(30);

// A thread without a job.
struct ThreadPool::Idle {
  std::condition_variable changed;
  bool is_woken = false;
};

void ThreadPool::post(std::move_only_function<void()> job) {
  std::lock_guard lock(mutex_);
  jobs_.push_back(std::move(job));
  if (!idle_.empty()) {
    wake_newest();
  } else if (threads_ < most_threads_) {
    try {
      std::thread([this] { work(); }).detach();
      ++threads_;
    } catch (const std::system_error&) {
      if (threads_ > 0) return;  // one of the others comes to it
      jobs_.pop_back();
      throw;
    }
  }
}

// The same few do all work as long as they can, and the others end.
void ThreadPool::wake_newest() {
  idle_.back()->is_woken = true;
  idle_.back()->changed.notify_one();
  idle_.pop_back();
}

bool ThreadPool::has_job(std::unique_lock<std::mutex>& lock) {
  while (jobs_.empty() && !finishing_) {
    Idle self;
    idle_.push_back(&self);
    if (self.changed.wait_for(lock, kIdleTime, [&] { return self.is_woken; })) continue;
    std::erase(idle_, &self);
    if (threads_ > 1) return false;  // the last one stays: others may leave no room for a new one
  }
  return !jobs_.empty();
}

void ThreadPool::work() {
  sys::detail::duty = duty_;
  std::unique_lock lock(mutex_);
  while (has_job(lock)) {
    {
      const bool newest = next_ == Next::kNewest;
      auto job = std::move(newest ? jobs_.back() : jobs_.front());
      newest ? jobs_.pop_back() : jobs_.pop_front();
      lock.unlock();
      job();
    }
    lock.lock();
  }
  --threads_;
  std::notify_all_at_thread_exit(ended_, std::move(lock));
}

void ThreadPool::finish() {
  std::unique_lock lock(mutex_);
  finishing_ = true;
  while (!idle_.empty()) wake_newest();
  ended_.wait(lock, [this] { return threads_ == 0; });
  finishing_ = false;
}

// Never destroyed: a thread of the program may still post while it exits.
static std::array<ThreadPool, 5>& pools() {
  using sys::Duty;
  static const std::size_t processors = std::max(1u, std::thread::hardware_concurrency());
  // Whoever sends thousands of passwords waits for them himself: the next login comes first.
  static auto& all = *new std::array<ThreadPool, 5>{
      ThreadPool(Duty::kFiles, 256), ThreadPool(Duty::kFiles, processors),
      ThreadPool(Duty::kPasswords, std::clamp<std::size_t>(processors / 2, 1, 8), Next::kNewest),
      ThreadPool(Duty::kServers, 8 * std::max<std::size_t>(processors, 8)), ThreadPool(Duty::kFiles, 256)};
  return all;
}

ThreadPool& pool(detail::Pool which) { return pools()[static_cast<std::size_t>(which)]; }

void finish_pools() {
  for (ThreadPool& each : pools())
    if (&each != &pool(detail::Pool::kNames)) each.finish();  // an answer may need a minute, and nobody waits for it
}

}  // namespace async
