// The hypervisor clusters that the console manages.
#include "server/api/vxq/vxq.hpp"

#include "server/api/remotes/new_remote.hpp"

using namespace router;

namespace api {

static constexpr auto kFirewallBranches = branches({{"status", &firewall_status}});

static constexpr auto kBranches = branches({{"firewall", &index_of<kFirewallBranches>},
                                            {"probe-tls", &probe_cluster},
                                            {"realms", &realms_of_cluster},
                                            {"remotes", &cluster_remotes},
                                            {"scan", &scan_cluster}});

constinit const Router vxq_branch = index_of<kBranches>;

}  // namespace api
