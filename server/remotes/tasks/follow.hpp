// The tasks that the console has started on remotes: it follows them until they end.
#pragma once
#include "async/async.hpp"
#include "zek-api-types/remote_upid.hpp"

namespace server::remote_tasks {

// For one that was started just now: it is listed at once.
Async<void> track_remote_task(zek::RemoteUpid task);

// The console no longer follows the tasks of this remote, nor lists them as running. This blocks.
void forget_running_tasks(const std::string& remote);

// One pass of the background job. Where a task has ended, the remote is asked for its list.
Async<void> follow_remote_tasks();

}  // namespace server::remote_tasks
