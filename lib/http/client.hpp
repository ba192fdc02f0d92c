// Sends requests.
#pragma once
#include "http/message.hpp"

namespace http {

// Sends one request over a connection of its own to a unix socket. Both bodies are streamed and nothing limits the
// time: it is for the other daemon of this machine.
Async<Response> send_over_unix_socket(std::string path, Request request);

}  // namespace http
