#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "async/async.hpp"
#include "async/loops.hpp"

namespace asio = boost::asio;

namespace async {
namespace {

// What the members of a call share. They alone own it, and it owns their waiting caller. So no member outlives the
// caller, whose variables it may use, even when the end of the program drops them all.
struct Group {
  Loop loop;
  detail::Until until;
  detail::Ended& ended;  // the caller's
  std::vector<asio::cancellation_signal> signals = std::vector<asio::cancellation_signal>(ended.errors.size());
  std::size_t running = signals.size();
  bool stopping = false;
  asio::steady_timer limit = asio::steady_timer(loop);
  std::move_only_function<void()> caller = {};

  void end_member(std::size_t i, std::exception_ptr error) {
    if (running-- == signals.size()) ended.first = i;
    ended.errors[i] = std::move(error);
    if (running == 0) {
      limit.cancel();
      asio::post(loop, std::move(caller));
    } else if (until == detail::Until::kOneEnded) {
      stop();
    }
  }
  void stop_for(bool detail::Ended::* reason) {
    if (running == 0) return;
    ended.*reason = true;
    stop();
  }
  void stop() {
    if (std::exchange(stopping, true)) return;
    for (auto& signal : signals) signal.emit(asio::cancellation_type::terminal);
  }
};

}  // namespace

Async<detail::Ended> detail::side_by_side(std::vector<Async<void>> members, Until until, Clock::time_point end,
                                          Loop loop) {
  Ended ended{.errors = std::vector<std::exception_ptr>(members.size())};
  if (members.empty()) co_return ended;
  auto group = std::make_shared<Group>(co_await asio::this_coro::executor, until, ended);
  if (!loop) loop = group->loop;
  for (std::size_t i = 0; i < members.size(); ++i) {
    auto on_end = [group, i](std::exception_ptr error) { group->end_member(i, std::move(error)); };
    asio::co_spawn(loop, std::move(members[i]),
                   asio::bind_cancellation_slot(group->signals[i].slot(), std::move(on_end)));
  }
  if (end != Clock::time_point::max()) {
    group->limit.expires_at(end);
    group->limit.async_wait([group](boost::system::error_code error) {
      if (!error) group->stop_for(&Ended::timed_out);
    });
  }

  // Whoever is cancelled still waits for its members, which a cancelled coroutine may only do without the usual throw.
  const bool throws = co_await asio::this_coro::throw_if_cancelled();
  co_await asio::this_coro::throw_if_cancelled(false);
  auto suspend = [&group](auto caller) {
    auto slot = asio::get_associated_cancellation_slot(caller);
    if (slot.is_connected())
      slot.assign([running = std::weak_ptr(group)](asio::cancellation_type) {
        if (auto members = running.lock()) members->stop_for(&Ended::cancelled);
      });
    group->caller = std::move(caller);
    group.reset();
  };
  co_await asio::async_initiate<decltype(asio::use_awaitable), void()>(suspend, asio::use_awaitable);
  co_await asio::this_coro::throw_if_cancelled(throws);
  if (ended.cancelled) throw_cancelled();
  co_return ended;
}

}  // namespace async
