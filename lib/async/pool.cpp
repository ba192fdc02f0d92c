#include <algorithm>
#include <array>
#include <utility>

#include "async/loops.hpp"

namespace async {

void ThreadPool::post(std::move_only_function<void()> job) {
  std::lock_guard lock(mutex_);
  jobs_.push_back(std::move(job));
  if (jobs_.size() > idle_ && threads_.size() < most_threads_) threads_.emplace_back([this] { work(); });
  changed_.notify_one();
}

void ThreadPool::work() {
  sys::detail::duty = duty_;
  std::unique_lock lock(mutex_);
  while (true) {
    ++idle_;
    changed_.wait(lock, [this] { return !jobs_.empty() || finishing_; });
    --idle_;
    if (jobs_.empty()) return;
    {
      const bool newest = next_ == Next::kNewest;
      auto job = std::move(newest ? jobs_.back() : jobs_.front());
      newest ? jobs_.pop_back() : jobs_.pop_front();
      lock.unlock();
      job();
    }
    lock.lock();
  }
}

void ThreadPool::finish() {
  std::unique_lock lock(mutex_);
  finishing_ = true;
  changed_.notify_all();
  while (!threads_.empty()) {
    auto threads = std::exchange(threads_, {});
    lock.unlock();
    for (auto& thread : threads) thread.join();
    lock.lock();
  }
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
      ThreadPool(Duty::kServers, 64), ThreadPool(Duty::kFiles, 256)};
  return all;
}

ThreadPool& pool(detail::Pool which) { return pools()[static_cast<std::size_t>(which)]; }

void finish_pools() {
  for (ThreadPool& each : pools())
    if (&each != &pool(detail::Pool::kNames)) each.finish();  // an answer may need a minute, and nobody waits for it
}

}  // namespace async
