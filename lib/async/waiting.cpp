/*
 * Suspends coroutines on timers that never run out, so that cancelling such a timer is what wakes
 * its waiter. A latch keeps its waiters in a set under a mutex and, when it is set, posts a wake
 * to the loop of each. A flag in the wakeup tells a real wake from a cancelled coroutine, as the
 * timer's wait ends with the same error in both cases. The periodic runner builds on plain sleeps
 * and lines its passes up with the wall clock.
 */
#include <atomic>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/error.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <unordered_set>

#include "async/async.hpp"
#include "async/loops.hpp"

namespace asio = boost::asio;

namespace async {
namespace {

constexpr auto kNever = asio::steady_timer::time_point::max();
// Gives the error as a value: a cancelled timer is the normal way to be woken here and must not
// throw.
constexpr auto kOutcome = asio::as_tuple(asio::use_awaitable);

}  // namespace

Wakeup::Wakeup(const Loop& loop) : timer_(loop, kNever) {}

void Wakeup::wake(std::shared_ptr<Wakeup> self) {
  Loop loop = self->timer_.get_executor();
  // A timer may not be used from several threads at once, so the wake runs on the timer's own
  // loop. The flag is set before the cancel, and a wait that begins later sees it and doesn't
  // suspend.
  asio::post(loop, [self = std::move(self)] {
    self->woken_ = true;
    self->timer_.cancel();
  });
}

Async<void> Wakeup::wait(std::shared_ptr<Wakeup> self) {
  while (!self->woken_) {
    co_await self->timer_.async_wait(kOutcome);
    if (!self->woken_) throw_cancelled();
  }
}

Async<void> Wakeup::wait_even_if_cancelled(std::shared_ptr<Wakeup> self) {
  // The coroutine's own setting is put back after the loop, so that later waits throw again if
  // they did before.
  const bool throws = co_await asio::this_coro::throw_if_cancelled();
  co_await asio::this_coro::throw_if_cancelled(false);
  while (!self->woken_) co_await self->timer_.async_wait(kOutcome);
  co_await asio::this_coro::throw_if_cancelled(throws);
}

void throw_cancelled() { throw boost::system::system_error(asio::error::operation_aborted); }

Async<void> sleep(std::chrono::steady_clock::duration time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, time);
  co_await timer.async_wait(asio::use_awaitable);
}

struct Latch::State {
  std::atomic<bool> set = false;
  std::mutex mutex;
  std::unordered_set<std::shared_ptr<Wakeup>> waiting;
};

Latch::Latch() : state_(std::make_shared<State>()) {}

bool Latch::is_set() const { return state_->set; }

void Latch::set() const {
  std::lock_guard lock(state_->mutex);
  if (state_->set.exchange(true)) return;
  for (auto& waiter : state_->waiting) Wakeup::wake(waiter);
}

Async<void> Latch::wait() const { return wait_for(state_); }

Async<void> Latch::wait_for(std::shared_ptr<State> state) {
  auto wakeup = std::make_shared<Wakeup>(co_await asio::this_coro::executor);
  struct Entry {
    State& state;
    const std::shared_ptr<Wakeup>& wakeup;
    // Also runs when the wait is cancelled, so no dead waiter stays in the set. On the early
    // return below, the inner lock is released first, so the mutex isn't taken twice.
    ~Entry() {
      std::lock_guard lock(state.mutex);
      state.waiting.erase(wakeup);
    }
  } entry{*state, wakeup};
  {
    std::lock_guard lock(state->mutex);
    // Checked under the lock that set() holds: either this sees the flag, or set() finds the
    // wakeup in the set.
    if (state->set) co_return;
    state->waiting.insert(wakeup);
  }
  co_await Wakeup::wait(wakeup);
}

Async<void> every(std::chrono::seconds period, First first, std::function<Async<void>()> pass,
                  std::function<void(std::exception_ptr)> failed) {
  using Clock = std::chrono::system_clock;
  for (bool wait = first == First::kAligned;; wait = true) {
    if (wait) {
      auto now = std::chrono::floor<std::chrono::seconds>(Clock::now());
      // With a period of 60 s and a time of 125 s this gives 125 - 5 + 60 = 180. At exactly 120 it
      // is 180 too, never the present moment.
      auto next = now - now.time_since_epoch() % period + period;
      // Sleeping goes by the steady clock, so the time left is worked out anew from the wall clock
      // after each sleep.
      for (auto left = next - Clock::now(); left > left.zero(); left = next - Clock::now()) {
        if (left > period) break;  // the clock was set back
        co_await sleep(left);
      }
    }
    std::exception_ptr error;
    try {
      co_await pass();
    } catch (...) {
      error = std::current_exception();
    }
    // A pass may have swallowed its cancellation or ended with it as an error. Either way the loop
    // ends here and `failed` isn't told.
    if ((co_await asio::this_coro::cancellation_state).cancelled() != asio::cancellation_type::none) throw_cancelled();
    if (error) failed(error);
  }
}

}  // namespace async
