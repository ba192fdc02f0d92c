#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router virtual_machines, containers;

}  // namespace api
