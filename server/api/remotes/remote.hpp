// The configured remotes.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router remote;

}  // namespace api
