// Finds the Ceph clusters behind the hypervisor clusters, and keeps the list of them. Nobody has to tell the console
// about them.
#pragma once
#include <functional>

#include "async/async.hpp"
#include "zek-config/ceph_clusters.hpp"

namespace server::ceph {

// What one remote says about the Ceph cluster that runs on it.
struct CephProbe {
  enum Outcome : std::uint8_t { found, no_ceph, failed };

  std::string remote;
  Outcome outcome = failed;
  std::string fsid = {};  // both only of a cluster that was found
  std::vector<std::string> quorum_nodes = {};
  JsonValue status = {};
};

// Adds what was found; what is known of a cluster already stays. A cluster that was forgotten is left alone. Each
// belongs to the remote that it was first seen through, while that is configured: whoever sees a remote sees its
// clusters, so the claims of others count as no Ceph. So does one without members, which nobody could see.
void merge_detected_ceph_clusters(zek_config::CephClustersConfig& known, std::vector<CephProbe>& probes,
                                  const std::function<bool(const std::string& remote)>& is_configured);

// Tells of every cluster that was not found whether it is gone, or only those that know it can't be reached.
void sweep_ceph_clusters(zek_config::CephClustersConfig& known, const std::vector<CephProbe>& probes, std::int64_t now);

// One pass of the background job: asks all hypervisor clusters.
Async<void> detect_ceph_clusters();

// The same for a remote that was just added; whatever fails is logged.
Async<void> detect_ceph_of_new_remote(std::string id);

// Forgets the ways through a remote that was removed, and every cluster that no way leads to any more. This blocks.
void remove_remote_from_ceph_registry(const std::string& id);

}  // namespace server::ceph
