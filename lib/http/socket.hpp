// A connected socket, with TLS or without. Includes Asio operations: only for the sources of this library.
#pragma once
#include <boost/asio/generic/stream_protocol.hpp>
#include <boost/intrusive/list.hpp>
#include <chrono>
#include <openssl/ssl.h>

#include "async/work.hpp"
#include "http/client_memory.hpp"
#include "http/message.hpp"
#include "http/tls_client.hpp"

namespace http {

using Clock = std::chrono::steady_clock;

// Looked at once a second by its loop, so that thousands of connections need only one timer.
class Watched : public boost::intrusive::list_base_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>> {
 protected:
  explicit Watched(const async::Loop& loop);
  ~Watched() = default;

 private:
  friend class Watch;
  virtual void check(Clock::time_point now) = 0;
};

// What OpenSSL says about its last failure on this thread.
std::string take_tls_error();

class Socket final : public Stream, Watched {
 public:
  using Handle = boost::asio::generic::stream_protocol::socket;
  static constexpr auto kForever = Clock::time_point::max();

  explicit Socket(Handle handle);
  ~Socket() override;

  // Makes it a TLS connection, in the role that `tls` was prepared for.
  Async<void> handshake(Tls tls);
  SSL* tls() const { return tls_.get(); }
  Handle& handle() { return handle_; }

  Async<std::string> read() override;
  // Gives up when the peer takes nothing for a minute.
  Async<void> write(std::string data) override;
  Async<void> finish() override;

  Async<void> wait_for_input();  // holds no buffer meanwhile
  Async<bool> fill();            // appends what has arrived to `input`; false at the end
  std::string input;             // arrived and not yet taken

  // Reading throws TimedOut once `end` has passed, or 5 s after a shutdown.
  void read_until(Clock::time_point end);
  // The same for a connection between two messages, which may wait for 5 minutes. From now on it ends with `shutdown`.
  void read_idle(const async::Latch& shutdown);
  // Once `moment` is set, the peer keeps nobody waiting for longer than 2 s, whatever he sends or takes.
  void end_after(async::Latch moment) { last_moment_ = std::move(moment); }
  bool is_overdue() const { return Clock::now() >= end_; }
  void outlive_shutdown();  // what has taken the connection over goes on

  bool peer_has_gone();  // or will at least send nothing more

  // At a server: what it keeps for the peer, and what it does for him. While that only reads, it ends when he has gone.
  ClientMemory memory;
  async::Work serving;
  bool only_reads = false;

  void close();
  void break_off();  // ends the connection so that the peer can't take what it got for complete

 private:
  using Readiness = boost::asio::socket_base::wait_type;
  using Moved = std::expected<std::size_t, Readiness>;  // bytes, or what must be waited for first

  void check_open() const;
  Moved try_read();
  Moved try_write(std::string_view data);
  Moved tls_result(int result) const;
  Moved try_handshake();
  Async<Moved> go_on_with_handshake();
  Async<void> wait(Readiness readiness);
  void check(Clock::time_point now) override;
  void give_up();
  bool is_ending() const { return shutdown_ && shutdown_->is_set(); }
  bool is_stalled(Clock::time_point now);

  Handle handle_;
  Tls tls_;
  Clock::time_point read_end_ = kForever;
  bool idle_ = false;
  std::optional<async::Latch> shutdown_, last_moment_;
  Clock::time_point end_ = kForever;  // of all waiting

  // While a write waits: since when the peer has taken nothing, and how much was on the way then.
  Clock::time_point stalled_since_ = kForever;
  int unsent_ = 0;
  bool timed_out_ = false;
  std::size_t read_at_once_ = 0;  // from a peer that never makes us wait
};

}  // namespace http
