#include "server/src/jobs/jobs.hpp"

#include "server/src/jobs/log_rotation.hpp"

namespace server {

// The order counts: log rotation, metrics, node mapping, resource cache, remote tasks, remote updates, Ceph detection.
void start_background_jobs() { start_log_rotation(); }

}  // namespace server
