// How long a connection waits for its peer. Only for the sources of this library.
#pragma once
#include <algorithm>
#include <boost/asio/generic/stream_protocol.hpp>
#include <boost/intrusive/list.hpp>
#include <chrono>

#include "async/work.hpp"

namespace http {

using Clock = std::chrono::steady_clock;

// How long a client may keep a server waiting; the opposite stands in client.cpp and connector.cpp.
constexpr std::chrono::seconds kDetectionTime(10);  // to begin with TLS
constexpr std::chrono::seconds kHandshakeTime(10);
constexpr std::chrono::seconds kIdleTime(300);    // between two requests
constexpr std::chrono::seconds kHeadTime(30);     // from the first byte of a request to the end of its head
constexpr std::chrono::seconds kBodyTime(30);     // for the rest of it; each byte adds a millisecond to what is left
constexpr std::chrono::seconds kStallTime(60);    // while he takes nothing of an answer
constexpr std::chrono::seconds kRestTime(5);      // for the rest of a request after its answer, over HTTP/2
constexpr std::chrono::seconds kCloseTime(5);     // to close the connection after the last answer
constexpr std::chrono::seconds kLastReadTime(5);  // after a shutdown: for the next request, or the next piece of one
constexpr std::chrono::seconds kNoticeTime(5);    // after a shutdown: to send requests elsewhere, over HTTP/2
constexpr std::chrono::seconds kLastTime(2);      // after the last moment of a stop: for anything

// How long a client may still keep us waiting for the rest of a request.
class BodyTime {
 public:
  Clock::duration left() const { return left_; }
  void count(std::size_t bytes, Clock::time_point since) {
    left_ = std::min<Clock::duration>(kBodyTime, left_ + std::chrono::milliseconds(bytes) - (Clock::now() - since));
  }

 private:
  Clock::duration left_ = kBodyTime;
};

// A connected socket that its loop looks at once a second: thousands of them need only one timer.
class Watched : public boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {
 public:
  using Handle = boost::asio::generic::stream_protocol::socket;
  static constexpr auto kForever = Clock::time_point::max();

  Handle& handle() { return handle_; }

  // Reading throws TimedOut once `end` has passed.
  void read_until(Clock::time_point end);
  // The same for a connection between two messages, after `kIdleTime`. From now on it ends with `shutdown`.
  void read_idle(const async::Latch& shutdown);
  // Once `moment` is set, the peer keeps nobody waiting for longer than `kLastTime`, whatever he sends or takes.
  void end_after(async::Latch moment) { last_moment_ = std::move(moment); }
  bool is_overdue() const { return Clock::now() >= end_; }
  void outlive_shutdown();  // what has taken the connection over goes on

  bool peer_has_gone();  // or will at least send nothing more

  // What a server does for the peer. While that only reads, it ends when he has gone.
  async::Work serving;
  bool only_reads = false;

 protected:
  using Readiness = boost::asio::socket_base::wait_type;

  explicit Watched(Handle handle);
  ~Watched() = default;
  Async<void> wait(Readiness readiness);

  Handle handle_;
  Clock::time_point stalled_since_ = kForever;  // while a write waits: since when the peer has taken nothing

 private:
  friend class Watch;
  void check(Clock::time_point now);
  bool is_stalled(Clock::time_point now);
  void give_up();

  Clock::time_point read_end_ = kForever, end_ = kForever;  // of reading, and of all waiting
  std::optional<async::Latch> shutdown_, last_moment_;
  int unsent_ = 0;  // on the way to the peer, as long as a write waits
  bool idle_ = false, timed_out_ = false;
};

}  // namespace http
