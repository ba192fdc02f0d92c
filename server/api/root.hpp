// The whole API, in the shape of its URLs.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router root;

}  // namespace api
