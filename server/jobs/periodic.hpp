// Work that comes again until the daemon is told to stop.
#pragma once
#include "async/async.hpp"

namespace server {

// Begins at once or at the next multiple of the period on the clock. Each failed pass is given to `failed`.
void start_periodic(std::chrono::seconds period, async::First first, std::function<Async<void>()> pass,
                    std::function<void(std::exception_ptr)> failed);

}  // namespace server
