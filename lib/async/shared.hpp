// Work that runs to its end even when nobody waits for it any more.
#pragma once
#include <map>
#include <mutex>

#include "async/async.hpp"

namespace async {

struct AnyRun {
  virtual ~AnyRun() = default;

  const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
  const Latch ended;
};

template <class T>
struct Run : AnyRun {
  using Value = detail::Value<T>;

  std::optional<Value> result;
  std::exception_ptr error;

  Value& value() {
    if (error) std::rethrow_exception(error);
    return *result;
  }

  // For those who share it: the last of them gets the value itself, the others copies. Nobody joins once it has ended.
  bool share() {
    const std::lock_guard lock(mutex_);
    if (!ended.is_set()) ++sharing_;
    return !ended.is_set();
  }
  Value take() {
    const std::lock_guard lock(mutex_);
    return --sharing_ == 0 ? std::move(value()) : value();
  }

 private:
  std::mutex mutex_;
  std::size_t sharing_ = 1;  // with whoever began it
};

namespace detail {

template <class T>
Async<void> carry_out(std::shared_ptr<Run<T>> run, Async<T> work) {
  try {
    co_await keep(std::move(work), run->result);
  } catch (...) {
    run->error = std::current_exception();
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
//   static async::Shared lists;
//   auto found = co_await lists.get(async::blocking(apt::read_package_lists));
class Shared {
  using Time = std::chrono::steady_clock::time_point;

 public:
  // Where work by this name is under way that began after `oldest`, this one isn't begun.
  template <class T>
  std::shared_ptr<Run<T>> join(Async<T> work, const std::string& name, Time oldest = Time::min()) {
    std::unique_lock lock(mutex_);
    std::erase_if(latest_, [](const auto& run) { return run.second.expired(); });
    auto run = std::dynamic_pointer_cast<Run<T>>(latest_[name].lock());
    if (run && run->start >= oldest && run->share()) return run;
    run = std::make_shared<Run<T>>();
    latest_[name] = run;
    lock.unlock();  // the first step may be done at once
    spawn(next_loop(), detail::carry_out(run, std::move(work)));
    return run;
  }

  template <class T>
  Async<std::shared_ptr<const T>> get(Async<T> work, std::string name = {}, Time oldest = Time::min()) {
    const auto run = join(std::move(work), name, oldest);
    co_await run->ended.wait();
    co_return std::shared_ptr<const T>(run, &run->value());
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::weak_ptr<AnyRun>> latest_;
};

}  // namespace async
