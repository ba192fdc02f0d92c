// Keeps the cache of remote tasks current: follows the tasks that the console has started, and fetches what else has
// ended on the remotes.
#pragma once
#include "async/async.hpp"
#include "zek-api-types/remote_upid.hpp"
#include "zek-config/remotes.hpp"

namespace server::remote_tasks {

// For a task that was started just now: it is listed at once, and followed until it ends.
Async<void> track_remote_task(zek::RemoteUpid task);

// Fetches the ended tasks of these remotes. Those that fail are logged.
Async<void> refresh_task_cache(std::vector<zek_config::Remote> remotes);

// The console no longer follows the tasks of this remote, nor lists them as running. This blocks.
void forget_running_tasks(const std::string& remote);

// Background jobs: one pass of each. Tasks are followed whatever becomes of the archives.
Async<void> follow_remote_tasks();
Async<void> keep_task_archives();

}  // namespace server::remote_tasks
