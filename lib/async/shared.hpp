// Work that runs to its end even when nobody waits for it any more.
#pragma once
#include <mutex>

#include "async/async.hpp"

namespace async {

namespace detail {

template <class T>
struct Run {
  Latch ended;
  std::optional<T> value;
  std::exception_ptr error;
};

template <class T>
Async<void> carry_out(std::shared_ptr<Run<T>> run, Async<T> work) {
  try {
    run->value = co_await std::move(work);
  } catch (...) {
    run->error = std::current_exception();
  }
  run->ended.set();
}

template <class T>
Async<void> wait_for(const Run<T>& run) {
  co_await run.ended.wait();
  if (run.error) std::rethrow_exception(run.error);
}

}  // namespace detail

// On the caller's loop. The work owns all that it touches.
template <class T>
Async<T> to_its_end(Async<T> work) {
  const auto run = std::make_shared<detail::Run<T>>();
  spawn(co_await boost::asio::this_coro::executor, detail::carry_out(run, std::move(work)));
  co_await detail::wait_for(*run);
  co_return std::move(*run->value);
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
    const std::shared_ptr<detail::Run<T>> run = join(std::move(work));
    co_await detail::wait_for(*run);
    co_return std::shared_ptr<const T>(run, &*run->value);
  }

 private:
  std::shared_ptr<detail::Run<T>> join(Async<T> work) {
    const std::lock_guard lock(mutex_);
    auto run = latest_.lock();
    if (run && !run->ended.is_set()) return run;
    run = std::make_shared<detail::Run<T>>();
    latest_ = run;
    spawn(detail::carry_out(run, std::move(work)));
    return run;
  }

  std::mutex mutex_;
  std::weak_ptr<detail::Run<T>> latest_;
};

}  // namespace async
