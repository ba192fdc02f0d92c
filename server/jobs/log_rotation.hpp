// Every night: a new task archive and new HTTP logs, where the old ones have grown large.
#pragma once

namespace server {

void start_log_rotation();  // until a shutdown is requested

}  // namespace server
