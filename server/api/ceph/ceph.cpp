/*
 * Routes the ceph branch to its one child, the clusters.
 */
#include "server/api/ceph/ceph.hpp"

using namespace router;

namespace api {

static constexpr auto kBranches = branches({{"clusters", &ceph_clusters}});

constinit const Router ceph_branch = index_of<kBranches>;

}  // namespace api
