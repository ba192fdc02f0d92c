// Messages to the service manager; without one, nothing happens.
#pragma once
#include <string>
#include <sys/types.h>

namespace daemons {

void notify_ready();  // throws where it can't be told

// These two return when it has taken the message in. A failure is only logged.
void notify_reloading();
void notify_main_pid(pid_t pid);

void notify_status(const std::string& text);

}  // namespace daemons
