// Work that runs to its end even when nobody waits for it any more.
#pragma once
#include <mutex>

#include "async/async.hpp"

namespace async {

template <class T>
struct Run {
  Latch ended;
  std::expected<T, std::exception_ptr> result = std::unexpected(nullptr);

  T& value() {
    if (!result) std::rethrow_exception(result.error());
    return *result;
  }
};

namespace detail {

template <class T>
Async<void> carry_out(std::shared_ptr<Run<T>> run, Async<T> work) {
  try {
    run->result = co_await std::move(work);
  } catch (...) {
    run->result = std::unexpected(std::current_exception());
  }
  run->ended.set();
}

}  // namespace detail

// The work owns all that it touches.
template <class T>
std::shared_ptr<Run<T>> start(Loop loop, Async<T> work) {
  auto run = std::make_shared<Run<T>>();
  spawn(std::move(loop), detail::carry_out(run, std::move(work)));
  return run;
}

// The same on the caller's loop, and waits for it.
template <class T>
Async<T> to_its_end(Async<T> work) {
  const auto run = start(co_await boost::asio::this_coro::executor, std::move(work));
  co_await run->ended.wait();
  co_return std::move(run->value());
}

// Work whose result all who ask for it while it goes on share:
//
//   static async::Shared<PackageLists> lists;
//   auto found = co_await lists.get(async::blocking(apt::read_package_lists));
template <class T>
class Shared {
 public:
  // Where such work is under way, this one isn't begun.
  Async<std::shared_ptr<const T>> get(Async<T> work) {
    const std::shared_ptr<Run<T>> run = join(std::move(work));
    co_await run->ended.wait();
    co_return std::shared_ptr<const T>(run, &run->value());
  }

 private:
  std::shared_ptr<Run<T>> join(Async<T> work) {
    const std::lock_guard lock(mutex_);
    auto run = latest_.lock();
    if (run && !run->ended.is_set()) return run;
    run = start(next_loop(), std::move(work));
    latest_ = run;
    return run;
  }

  std::mutex mutex_;
  std::weak_ptr<Run<T>> latest_;
};

}  // namespace async
