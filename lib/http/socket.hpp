// A connected socket, with TLS or without. Includes Asio operations: only for the sources of this library.
#pragma once
#include <openssl/ssl.h>

#include "http/client_memory.hpp"
#include "http/message.hpp"
#include "http/time_limits.hpp"
#include "http/tls_client.hpp"

namespace http {

// What OpenSSL says about its last failure on this thread.
std::string take_tls_error();

class Socket final : public Stream, public Watched {
 public:
  explicit Socket(Handle handle) : Watched(std::move(handle)) {}
  ~Socket() override;

  // Makes it a TLS connection, in the role that `tls` was prepared for.
  Async<void> handshake(Tls tls);
  SSL* tls() const { return tls_.get(); }

  Async<std::string> read() override;
  // Gives up when the peer takes nothing for a minute.
  Async<void> write(std::string data) override;
  Async<void> finish() override;

  Async<void> wait_for_input();  // holds no buffer meanwhile
  Async<bool> fill();            // appends what has arrived to `input`; false at the end
  std::string input;             // arrived and not yet taken
  ClientMemory memory;           // what a server keeps for the peer

  void close();
  void break_off();  // ends the connection so that the peer can't take what it got for complete

 private:
  using Moved = std::expected<std::size_t, Readiness>;  // bytes, or what must be waited for first

  int open_descriptor();
  Moved try_read();
  Moved try_write(std::string_view data);
  Moved tls_result(int result) const;
  static Moved plain_result(ssize_t result, Readiness readiness);
  Moved try_handshake();
  Async<Moved> go_on_with_handshake();

  Tls tls_;
  std::size_t read_at_once_ = 0;  // from a peer that never makes us wait
};

}  // namespace http
