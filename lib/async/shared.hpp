// Work whose result all who ask for it while it goes on share:
//
//   static async::Shared<PackageLists> lists;
//   auto found = co_await lists.get([] { return async::blocking(apt::read_package_lists); });
//
// It runs to its end even when nobody waits any more.
#pragma once
#include <mutex>

#include "async/async.hpp"

namespace async {

template <class T>
class Shared {
 public:
  Async<std::shared_ptr<const T>> get(std::function<Async<T>()> start) {
    std::shared_ptr<Run> run = join(std::move(start));
    co_await run->ended.wait();
    if (run->error) std::rethrow_exception(run->error);
    co_return std::shared_ptr<const T>(run, &*run->value);
  }

 private:
  struct Run {
    Latch ended;
    std::optional<T> value;
    std::exception_ptr error;
  };

  std::shared_ptr<Run> join(std::function<Async<T>()> start) {
    const std::lock_guard lock(mutex_);
    if (!current_) {
      current_ = std::make_shared<Run>();
      spawn(carry_out(current_, std::move(start)));
    }
    return current_;
  }

  Async<void> carry_out(std::shared_ptr<Run> run, std::function<Async<T>()> start) {
    try {
      run->value = co_await start();
    } catch (...) {
      run->error = std::current_exception();
    }
    {
      const std::lock_guard lock(mutex_);
      current_.reset();
    }
    run->ended.set();
  }

  std::mutex mutex_;
  std::shared_ptr<Run> current_;
};

}  // namespace async
