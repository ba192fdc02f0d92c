// The frame of a daemon: one listening socket that outlives the process, from start-up to the last worker task.
#pragma once
#include <functional>
#include <string>

#include "async/async.hpp"

namespace daemons {

struct Service {
  // Makes the listening socket (non-blocking, close-on-exec). Not called where the process before this one hands over
  // its.
  std::function<int()> listen;
  // Serves on it, and owns it. What the function does before it returns its coroutine is done before the service counts
  // as up. Once a shutdown is requested it accepts no more, lets its connections finish and ends.
  std::function<Async<void>(int listener)> serve;
  std::string pid_file;  // names this process once it has the socket, and the next one from a reload on
  std::string greeting;  // logged when the service is up
};

// A TCP socket for `port` on all addresses, IPv6 and IPv4; where IPv6 can't be had, on those of IPv4.
int listen_on_port(std::uint16_t port);

// A unix socket at `path`, in place of what an earlier process has left there. Until the path gets another mode, only
// its owner may connect.
int listen_on_path(const std::string& path);

// Throws where another process listens there, unless this one takes over from it.
void require_unserved(const std::string& path);
void require_unserved(std::uint16_t port);

// Serves until SIGINT or SIGHUP, on SIGHUP starts the program anew on the same socket, and then waits for what this
// process still has to do. Throws where the service has failed or nobody could take over from it.
Async<void> run_service(Service service);

}  // namespace daemons
