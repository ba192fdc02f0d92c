// Backup servers.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router dqz_branch, backup_servers, backup_server_tasks;

}  // namespace api
