// Terminals in the browser: who may open one, and the way from his websocket to where it runs.
#pragma once
#include "auth-api/ticket.hpp"
#include "http/message.hpp"
#include "router/environment.hpp"

namespace server {

// Terminals are for people, not for API tokens.
identity::Userid terminal_user(const router::RpcEnvironment& env);

// Whose terminal it is, and where he needs the right Sys.Console to have it and to keep it.
struct TerminalOwner {
  identity::Userid user;
  std::string path;  // in the tree of rights
};

// Takes the browser's websocket over, as a stream of bytes, and lives until its coroutine ends. A stop of the daemon
// ends it, a reload doesn't.
using TerminalRelay = std::function<Async<void>(std::shared_ptr<http::Stream> browser)>;

// Answers a request for a terminal. The ticket must be one for this binding.
http::Response open_terminal(const http::Request& request, std::string_view ticket, std::string_view binding,
                             TerminalOwner owner, TerminalRelay relay);

}  // namespace server
