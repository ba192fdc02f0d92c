#include <algorithm>
#include <array>
#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "async/loops.hpp"
#include "async/semaphore.hpp"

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
  } else {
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
  std::unique_lock lock(mutex_);
  while (has_job(lock)) {
    {
      auto job = std::move(jobs_.front());
      jobs_.pop_front();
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
ThreadPool& workers() {
  static auto& all = *new ThreadPool;
  return all;
}
ThreadPool& name_servers() {
  static auto& all = *new ThreadPool;
  return all;
}

// What the threads are for, and how many there are for it.
struct Places {
  sys::Duty duty;
  Semaphore semaphore;
  bool keeps_caller = false;  // until the end of what has begun
};

static const Places& places_in(detail::Pool pool) {
  using sys::Duty;
  static const std::size_t processors = std::max(1u, std::thread::hardware_concurrency());
  static const std::size_t few = std::clamp<std::size_t>(processors / 2, 1, 8);
  static const auto& all = *new std::array<Places, 5>{{
      {Duty::kFiles, Semaphore({.permits = 256, .reserve = 16})},
      {Duty::kFiles, Semaphore(processors)},
      // Whoever shares an address with somebody that sends thousands of passwords comes before them.
      {Duty::kPasswords, Semaphore({.permits = few, .reserve = 1, .next = Semaphore::Next::kNewest})},
      {Duty::kServers, Semaphore({.permits = 8 * std::max<std::size_t>(processors, 8), .reserve = 3})},
      {Duty::kFiles, Semaphore({.permits = few, .next = Semaphore::Next::kNewest}), true},
  }};
  return all[static_cast<std::size_t>(pool)];
}

// co_spawn onto a pool would be shorter, but ends the process when a time limit fires.
Async<void> detail::run_on(Pool pool, std::move_only_function<void()> job) {
  struct Job {
    std::move_only_function<void()> run;
    std::exception_ptr error;
  };
  const Places& places = places_in(pool);
  auto place = co_await places.semaphore.acquire();
  const auto given_up = (co_await boost::asio::this_coro::cancellation_state).cancelled();
  if (given_up != boost::asio::cancellation_type::none) throw_cancelled();  // just when its turn had come
  auto shared = std::make_shared<Job>(std::move(job));
  auto done = std::make_shared<Wakeup>(co_await boost::asio::this_coro::executor);
  workers().post([shared, done, place = std::move(place), errand = current_errand(), duty = places.duty]() mutable {
    sys::detail::duty = duty;
    {
      const OnErrand here(std::move(errand));
      try {
        shared->run();
      } catch (...) {
        shared->error = std::current_exception();
      }
      shared->run = nullptr;
    }
    shared.reset();
    place.reset();
    Wakeup::wake(std::move(done));
  });
  co_await (places.keeps_caller ? Wakeup::wait_even_if_cancelled(done) : Wakeup::wait(done));
  if (shared->error) std::rethrow_exception(shared->error);
}

}  // namespace async
