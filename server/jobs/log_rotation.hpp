// Every night, and once an HTTP log is huge: a new task archive and new HTTP logs, where the old ones have grown large.
#pragma once
#include "async/async.hpp"

namespace server {

Async<void> start_log_rotation_if_due();

}  // namespace server
