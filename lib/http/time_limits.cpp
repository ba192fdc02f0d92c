/*
 * Enforces the time limits of connections with one timer for each loop. The constructor of Watched
 * enters the connection in its loop's Watch, which calls check() about once a second. When a limit
 * has passed, give_up() cancels the pending operations, and wait() turns that into TimedOut. A
 * limit may therefore act about a second late.
 */
#include "http/time_limits.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>

namespace http {

namespace asio = boost::asio;

// One for each loop.
class Watch : public asio::execution_context::service {
 public:
  using key_type = Watch;
  static asio::execution_context::id id;

  explicit Watch(asio::execution_context& loop) : service(loop), timer_(static_cast<asio::io_context&>(loop)) {}

  void add(Watched& member) {
    // The list links the members themselves: it copies and owns none.
    members_.push_back(member);
    if (!running_) tick();
  }

 private:
  void tick() {
    running_ = true;
    timer_.expires_after(std::chrono::seconds(1));
    timer_.async_wait([this](boost::system::error_code error) {
      if (error) return;
      const auto now = Clock::now();
      for (Watched& member : members_) member.check(now);
      // Still true during the checks, so that an add() from there wouldn't start a second wait on
      // the timer.
      running_ = false;
      // Without members no wait is left to keep the loop running; the next add() starts it again.
      if (!members_.empty()) tick();
    });
  }

  void shutdown() override { timer_.cancel(); }

  boost::intrusive::list<Watched, boost::intrusive::constant_time_size<false>> members_;
  asio::steady_timer timer_;
  bool running_ = false;
};
asio::execution_context::id Watch::id;

Watched::Watched(Handle handle) : handle_(std::move(handle)) {
  // Socket calls recv(), send() and OpenSSL directly on the descriptor, and one blocking call
  // would stop the whole loop.
  handle_.native_non_blocking(true);
  asio::use_service<Watch>(asio::query(handle_.get_executor(), asio::execution::context)).add(*this);
}

void Watched::read_until(Clock::time_point end) {
  read_end_ = end;
  idle_ = false;
}

void Watched::read_idle(const async::Latch& shutdown) {
  read_end_ = Clock::now() + kIdleTime;
  idle_ = true;
  shutdown_ = shutdown;
}

void Watched::outlive_shutdown() {
  shutdown_.reset();
  last_moment_.reset();
  end_ = kForever;
}

bool Watched::peer_has_gone() {
  // A timeout of 0 only looks. poll() reports errors and hang-ups too, though just POLLRDHUP is
  // asked for.
  pollfd state{.fd = handle_.native_handle(), .events = POLLRDHUP, .revents = 0};
  return !handle_.is_open() || ::poll(&state, 1, 0) > 0;
}

Async<void> Watched::wait(Readiness readiness) {
  const auto [error] = co_await handle_.async_wait(readiness, asio::as_tuple(asio::use_awaitable));
  if (error && timed_out_) throw async::TimedOut("the peer is too slow");
  if (error) throw boost::system::system_error(error);
}

void Watched::check(Clock::time_point now) {
  const bool is_ending = shutdown_ && shutdown_->is_set();
  // The minimum keeps the value of the first check after the signal, since `now` is later each
  // time.
  if (last_moment_ && last_moment_->is_set()) end_ = std::min(end_, now + kLastTime);
  // Limits only move closer here. Without a reading limit, kForever, neither `end_` nor a shutdown
  // sets one.
  if (read_end_ != kForever) read_end_ = std::min({read_end_, end_, is_ending ? now + kLastReadTime : kForever});
  if (now >= read_end_ || is_stalled(now)) give_up();
  if (only_reads && peer_has_gone()) serving.end();
}

// A slow peer may need minutes to make room for more, but it takes something all the time.
bool Watched::is_stalled(Clock::time_point now) {
  if (stalled_since_ == kForever) return false;
  int unsent = 0;
  // Any change in the number of unsent bytes restarts the clock: 90000 and then 80000 counts as
  // progress, 80000 twice doesn't.
  if (::ioctl(handle_.native_handle(), SIOCOUTQ, &unsent) == 0 && std::exchange(unsent_, unsent) != unsent)
    stalled_since_ = now;
  return now >= end_ || now - stalled_since_ >= kStallTime;
}

void Watched::give_up() {
  boost::system::error_code ignored;
  // The limit stays in the past, so each later check comes here again until a new limit is set.
  if (idle_ && handle_.available(ignored) > 0) return;  // the next message came at the last moment
  idle_ = false;
  timed_out_ = true;
  handle_.cancel(ignored);
}

}  // namespace http
