// Messages to the service manager; without one, nothing happens.
#pragma once
#include <string>
#include <sys/types.h>

namespace daemons {

void notify_ready();
void notify_reloading();
void notify_main_pid(pid_t pid);
void notify_status(const std::string& text);

// Blocks until the service manager has taken in everything that was sent before.
void notify_barrier();

}  // namespace daemons
