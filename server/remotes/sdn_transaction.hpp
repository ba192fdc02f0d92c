// One change to the software-defined networks of several clusters, made on all of them or on none.
#pragma once
#include <functional>

#include "daemon/worker_task.hpp"
#include "vxq-client/client.hpp"

namespace server {

struct SdnEdit {
  std::string remote;
  std::function<Async<void>(vxq::VxqClient cluster, std::string lock_token)> make;
};

// Locks all clusters, makes the edits and applies them, or rolls all back when one of them fails. Then it waits until
// the clusters have loaded their networks anew. Networks that somebody else is changing are left alone: such a cluster
// refuses the lock.
Async<void> run_sdn_transaction(std::shared_ptr<const daemons::WorkerTask> task, std::vector<SdnEdit> edits);

}  // namespace server
