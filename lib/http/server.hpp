// Serves HTTP/1.1 and HTTP/2 on a listening socket.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "http/message.hpp"
#include "http/tls.hpp"

namespace http {

// Answers one request. It is called on the loop of the connection, many times at once, and what it throws becomes a
// bare 500. When the client has gone, GET and HEAD are cancelled; all others run to their end.
using Service = std::function<Async<Response>(Request)>;

struct AcceptorSettings {
  std::size_t pending_limit = 1024;          // one more than may be between accept and the end of the TLS handshake
  std::chrono::seconds keepalive_idle{120};  // before the first TCP keep-alive probe
  bool debug = false;                        // also logs failed handshakes
  async::Latch port_free = {};               // set after the shutdown, as soon as others may listen there
  async::Latch last_moment = {};             // once it is set, slow clients keep nobody waiting any more
};

// Both take the listening descriptor over and serve until `shutdown` is set. Then they accept nothing more, but answer
// what is under way and whatever clients still send on open connections within 5 s, and return when the last one has
// ended.
//
// Connections that don't start with TLS are only sent to HTTPS.
Async<void> serve_tls(int listener, std::shared_ptr<TlsAcceptorSlot> tls, Service service, AcceptorSettings settings,
                      async::Latch shutdown);
Async<void> serve_plain(int listener, Service service, AcceptorSettings settings, async::Latch shutdown);

}  // namespace http
