#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router machine_migration, container_migration;                // within the cluster
extern const router::Router machine_remote_migration, container_remote_migration;  // to another one

}  // namespace api
