// Everything about the remotes.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router remotes;

}  // namespace api
