// Coroutines: how a program runs them, and how they wait, work side by side and leave blocking work to other threads.
#pragma once
#include <boost/asio/awaitable.hpp>
#include <chrono>
#include <concepts>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <type_traits>
#include <variant>
#include <vector>

#include "text/error.hpp"

template <class T>
using Async = boost::asio::awaitable<T>;

namespace logging {
class TaskLog;
}

namespace async {

// One event loop a thread. A coroutine stays on the loop that it was started on, and so do those that it starts there:
// what only they use needs no lock.
using Loop = boost::asio::any_io_executor;

struct TimedOut : Error {
  using Error::Error;
};

namespace detail {

template <class T>
using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

template <class T>
Async<void> keep(Async<T> work, std::optional<Value<T>>& value) {
  if constexpr (std::is_void_v<T>) {
    co_await std::move(work);
    value.emplace();
  } else {
    value.emplace(co_await std::move(work));
  }
}

struct Ended {
  std::vector<std::exception_ptr> errors;
  std::size_t first = 0;
  bool timed_out = false;
  bool cancelled = false;
};
enum class Until { kAllEnded, kOneEnded };
using Clock = std::chrono::steady_clock;
Async<Ended> side_by_side(std::vector<Async<void>> members, Until until,
                          Clock::time_point end = Clock::time_point::max(), Loop loop = {});  // {}: the caller's

enum class Pool { kBlocking, kComputing, kPasswords, kServers, kHandshakes };
Async<void> run_on(Pool pool, std::move_only_function<void()> job);

void run(Async<void> main);

template <class F>
Async<std::invoke_result_t<F>> on_pool(Pool pool, F f) {
  using T = std::invoke_result_t<F>;
  if constexpr (std::is_void_v<T>) {
    co_await run_on(pool, std::move(f));
  } else {
    auto value = std::make_shared<std::optional<T>>();
    co_await run_on(pool, [value, f = std::move(f)]() mutable { value->emplace(f()); });
    co_return std::move(**value);
  }
}

}  // namespace detail

// Runs a program: starts the loops, waits on this thread until `main` has ended, drops all coroutines that are left and
// returns what `main` returned or throws what it threw. Work already given to blocking() runs to its end first.
template <class T>
T run(Async<T> main) {
  std::optional<detail::Value<T>> value;
  detail::run(detail::keep(std::move(main), value));
  if constexpr (!std::is_void_v<T>) return std::move(*value);
}

// All loops of the running program, for servers that spread their connections; and the next one in turn.
std::vector<Loop> loops();
Loop next_loop();

// Starts a coroutine that nobody waits for, from any thread. It belongs to no worker task; an error that it ends with
// is logged. On `co_await boost::asio::this_coro::executor` it shares the loop and the worker task of its caller.
void spawn(Async<void> work);
void spawn(Loop loop, Async<void> work);

// The same loop, for coroutines that work for the worker task with this log. It follows them over every wait, into
// blocking() and computing(), and into the coroutines that they start on their own loop.
Loop with_task_log(Loop loop, std::shared_ptr<logging::TaskLog> log);

// Runs a function that blocks (locks, disks, programs) on another thread. Once begun it runs to its end, even when its
// caller gives it up; until then it may wait for a free thread.
template <class F>
Async<std::invoke_result_t<F>> blocking(F f) {
  return detail::on_pool(detail::Pool::kBlocking, std::move(f));
}

// The same for long computations, of which only as many run at once as there are processors.
template <class F>
Async<std::invoke_result_t<F>> computing(F f) {
  return detail::on_pool(detail::Pool::kComputing, std::move(f));
}

// The same for checks of passwords, PAM included. Each may take 16 MiB and a processor for a while, so only a few
// run at a time, and a flood of wrong logins holds up nobody else.
template <class F>
Async<std::invoke_result_t<F>> checking_password(F f) {
  return detail::on_pool(detail::Pool::kPasswords, std::move(f));
}

// The same for a server's part in TLS handshakes, of which outsiders can cause any number. Whoever gives it up once it
// has begun still waits for its end, so it may use what is its caller's.
template <class F>
Async<std::invoke_result_t<F>> shaking_hands(F f) {
  return detail::on_pool(detail::Pool::kHandshakes, std::move(f));
}

// The same for questions that block until another machine answers. They are counted apart, so that nobody else waits
// for those that are silent.
template <std::invocable F>
Async<std::invoke_result_t<F>> asking_server(F f) {
  return detail::on_pool(detail::Pool::kServers, std::move(f));
}

// The same for a question that may take long: its token says when the caller has given it up.
template <std::invocable<std::stop_token> F>
Async<std::invoke_result_t<F, std::stop_token>> asking_server(F f) {
  struct Caller {
    std::stop_source asks;
    ~Caller() { asks.request_stop(); }
  } const caller;
  co_return co_await asking_server([f = std::move(f), asked = caller.asks.get_token()]() mutable { return f(asked); });
}

// Runs the members side by side on the caller's loop: a value or an error for each. None outlives the call; they are
// cancelled when it is.
template <class T>
Async<std::vector<std::expected<T, std::exception_ptr>>> all(std::vector<Async<T>> members) {
  std::vector<std::optional<detail::Value<T>>> values(members.size());
  std::vector<Async<void>> keepers;
  keepers.reserve(members.size());
  for (std::size_t i = 0; i < members.size(); ++i) keepers.push_back(detail::keep(std::move(members[i]), values[i]));
  auto ended = co_await detail::side_by_side(std::move(keepers), detail::Until::kAllEnded);

  std::vector<std::expected<T, std::exception_ptr>> results;
  results.reserve(values.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (ended.errors[i]) {
      results.emplace_back(std::unexpect, ended.errors[i]);
    } else if constexpr (std::is_void_v<T>) {
      results.emplace_back();
    } else {
      results.emplace_back(std::move(*values[i]));
    }
  }
  co_return results;
}

// The same for `act(item)`, a coroutine for each item of a list. The list outlives the call; what `act` has captured is
// kept for it.
template <class List, class Act,
          class T = std::invoke_result_t<Act&, decltype(*std::begin(std::declval<List&>()))>::value_type>
Async<std::vector<std::expected<T, std::exception_ptr>>> on_all(List&& list, Act act) {
  std::vector<Async<T>> members;
  for (auto& item : list) members.push_back(act(item));
  co_return co_await all(std::move(members));
}

// Runs both until one has ended and cancels the other: the value (std::monostate for void) or the error of the one that
// ended first. A value that `a` still delivers is never lost: it wins even when `b` was first.
template <class A, class B>
Async<std::variant<detail::Value<A>, detail::Value<B>>> race(Async<A> a, Async<B> b) {
  using Result = std::variant<detail::Value<A>, detail::Value<B>>;
  std::optional<detail::Value<A>> of_a;
  std::optional<detail::Value<B>> of_b;
  std::vector<Async<void>> members;
  members.push_back(detail::keep(std::move(a), of_a));
  members.push_back(detail::keep(std::move(b), of_b));
  auto ended = co_await detail::side_by_side(std::move(members), detail::Until::kOneEnded);
  if (of_a) co_return Result(std::in_place_index<0>, std::move(*of_a));
  if (ended.errors[ended.first]) std::rethrow_exception(ended.errors[ended.first]);
  co_return Result(std::in_place_index<1>, std::move(*of_b));
}

Async<void> sleep(std::chrono::steady_clock::duration time);

// Throws TimedOut when the work takes longer.
template <class T>
Async<T> with_time_limit(std::chrono::steady_clock::duration limit, Async<T> work) {
  std::optional<detail::Value<T>> value;
  std::vector<Async<void>> members;
  members.push_back(detail::keep(std::move(work), value));
  auto ended =
      co_await detail::side_by_side(std::move(members), detail::Until::kAllEnded, detail::Clock::now() + limit);
  if (!value && ended.timed_out) throw TimedOut("timed out after {} s", std::chrono::duration<double>(limit).count());
  if (!value) std::rethrow_exception(ended.errors[0]);
  if constexpr (!std::is_void_v<T>) co_return std::move(*value);
}

// Waits until a non-blocking descriptor can be read (a listening one: has a connection) or written. Only one coroutine
// at a time may wait for a descriptor.
Async<void> readable(int descriptor);
Async<void> writable(int descriptor);

// Calls `react` whenever the signal has arrived, until it is cancelled. From this call on, and for good, the signal no
// longer ends the process.
Async<void> each_signal(int number, std::function<void()> react);

// Goes from false to true once and wakes everybody who waits for it, now or later, on any loop. Copies are the same
// latch.
class Latch {
 public:
  Latch();
  void set() const;
  bool is_set() const;
  Async<void> wait() const;

 private:
  struct State;
  static Async<void> wait_for(std::shared_ptr<State> state);

  std::shared_ptr<State> state_;
};

// Calls `pass` at every whole multiple of the period on the clock, never early, until it is cancelled. A failed pass is
// given to `failed` and the next one follows at its time.
enum class First { kAtOnce, kAligned };
Async<void> every(std::chrono::seconds period, First first, std::function<Async<void>()> pass,
                  std::function<void(std::exception_ptr)> failed);

}  // namespace async
