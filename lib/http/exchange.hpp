// The client's side of HTTP/1.1 on one connection. Only for the sources of this library.
#pragma once
#include "http/socket.hpp"

namespace http {

// Gets the connection back once the answer has been read to its end, if another request may follow on it.
using Release = std::move_only_function<void(std::shared_ptr<Socket>)>;

// Sends the request and returns as soon as the answer's head has come; the body arrives while it is read. The server
// may take as long as `silence` for the head and for each piece of the body. Without a `release` the connection ends
// with the answer.
Async<Response> exchange(std::shared_ptr<Socket> socket, Request request, std::optional<Clock::duration> silence = {},
                         Release release = nullptr);

// Goes over to another protocol on this connection. Throws unless the server agrees, with the
// status that it gives.
Async<void> upgrade(Socket& socket, Request request, std::string_view protocol, Clock::duration silence);

}  // namespace http
