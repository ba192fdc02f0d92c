/*
 * Declares the ceph branch and the clusters router below it.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router ceph_branch, ceph_clusters;

}  // namespace api
