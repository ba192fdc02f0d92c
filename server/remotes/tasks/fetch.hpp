// Fetches what has ended on the remotes into the cache of their tasks.
#pragma once
#include "server/remotes/patience.hpp"

namespace server::remote_tasks {

// The tasks that these remotes have listed since the last time. Those that fail are logged.
Async<void> refresh_task_cache(std::vector<zek_config::Remote> remotes, Patience patience = Patience::of_job());

// One pass of each background job.
Async<void> fetch_remote_tasks();  // of all remotes
Async<void> keep_task_archives();

}  // namespace server::remote_tasks
