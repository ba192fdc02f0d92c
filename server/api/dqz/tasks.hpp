#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router backup_server_tasks;

}  // namespace api
