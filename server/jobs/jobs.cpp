#include "server/jobs/jobs.hpp"

#include <malloc.h>

#include "server/jobs/log_rotation.hpp"
#include "server/jobs/node_mapping.hpp"
#include "server/jobs/periodic.hpp"
#include "server/jobs/resource_refresh.hpp"
#include "server/remote_tasks/refresh.hpp"

namespace server {

// What freed memory the allocator still has after answers about large fleets.
static void start_memory_release() {
  start_periodic(
      std::chrono::seconds(30), async::First::kAligned, [] { return async::blocking([] { malloc_trim(0); }); },
      [](std::exception_ptr) {});
}

// The order counts: log rotation, metrics, node mapping, resource cache, remote tasks, remote updates, Ceph detection.
void start_background_jobs() {
  start_log_rotation();
  start_node_mapping();
  start_resource_refresh();
  remote_tasks::start_remote_tasks_loop();
  start_memory_release();
}

}  // namespace server
