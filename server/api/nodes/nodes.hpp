#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router nodes;
extern const router::Router node_sdn;  // of a cluster, which the parameter `remote` names

}  // namespace api
