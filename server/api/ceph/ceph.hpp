#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router ceph_directory, ceph_clusters;

}  // namespace api
