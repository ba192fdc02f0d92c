// Whether this process was asked to stop, and whether another one is to take over from it.
#pragma once
#include "async/async.hpp"

namespace daemons {

void request_shutdown();
void request_reload();  // a shutdown after which the program runs again

bool is_shutdown_requested();
bool is_reload_requested();
const async::Latch& shutdown_latch();  // set by the first request of either kind

// Set when the process was asked to stop for good: not by a reload, but also by a stop that follows one.
const async::Latch& stop_latch();

// Set 10 s later, or a minute later on a reload, when another process serves already. Requests under way don't wait any
// longer for what they only read from other hosts, nor for slow clients.
const async::Latch& end_of_patience_latch();

// While one of them exists, the process goes on running after a shutdown request.
class Busy {
 public:
  Busy();
  ~Busy();
  Busy(const Busy&) = delete;
  Busy& operator=(const Busy&) = delete;
};

// Set after a shutdown request, once nothing is busy any more.
const async::Latch& last_worker_latch();

// Starts work that a shutdown waits for, as it does for worker tasks.
void spawn_internal_task(Async<void> work);

// From now on SIGINT asks for a shutdown and SIGHUP for a reload, until `end`; later ones do nothing.
void catch_signals(async::Latch end);

}  // namespace daemons
