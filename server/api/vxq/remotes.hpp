#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router cluster_remotes;

}  // namespace api
