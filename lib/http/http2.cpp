#include "http/serve.hpp"

namespace http {

Async<void> serve_http2(std::shared_ptr<Socket>, SocketAddress, const Service&, const async::Latch&) { co_return; }

}  // namespace http
