// Lets one client in: the first who brings the ticket that was made with the terminal.
#pragma once
#include "http/message.hpp"

namespace terminal {

struct Door {
  int listener;  // closed once the client is in, so that nobody waits there in vain
  std::string ticket;
  std::string path, privilege;  // what its owner must still hold
  std::string auth_socket;      // of the daemon that knows his rights
};

// Clients send "user:ticket" and a line feed. Those who send something else or nothing are sent away, while others may
// come for a minute.
Async<std::shared_ptr<http::Stream>> admit_client(Door door);

}  // namespace terminal
