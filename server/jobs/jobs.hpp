// What the API daemon does on its own, beside answering requests.
#pragma once

namespace server {

// Starts all background jobs; what throws here ends the start of the daemon.
void start_background_jobs();

}  // namespace server
