/*
 * Declares the constant router `remote_tasks` so that other route tables can link it.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router remote_tasks;

}  // namespace api
