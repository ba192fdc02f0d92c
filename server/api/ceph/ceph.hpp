#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router ceph_directory;

}  // namespace api
