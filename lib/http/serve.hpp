// One connection of a server, from its first request to its end. Only for the sources of this library.
#pragma once
#include "http/server.hpp"
#include "http/socket.hpp"

namespace http {

// `service` and `shutdown` must outlive the connection.
Async<void> serve(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service,
                  const async::Latch& shutdown);

// The same once the client has sent `kHttp2Preface`.
inline constexpr std::string_view kHttp2Preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";
Async<void> serve_http2(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service,
                        const async::Latch& shutdown);

// Whether a request changes nothing, so that it may end with its client.
bool only_reads(const Request& request);

// The service's answer, or a bare 500 in place of its error.
Async<Response> answer(const Service& service, Request request);

std::string_view date_now();  // as HTTP writes it

}  // namespace http
