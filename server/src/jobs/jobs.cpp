#include "server/src/jobs/jobs.hpp"

#include "server/src/jobs/log_rotation.hpp"
#include "server/src/jobs/node_mapping.hpp"
#include "server/src/jobs/resource_refresh.hpp"

namespace server {

// The order counts: log rotation, metrics, node mapping, resource cache, remote tasks, remote updates, Ceph detection.
void start_background_jobs() {
  start_log_rotation();
  start_node_mapping();
  start_resource_refresh();
}

}  // namespace server
