// The whole API, in the shape of its URLs.
#pragma once
#include "router/router.hpp"

namespace api {

// What GET /version answers.
extern const char *const kVersionNumber, *const kRelease;

extern const router::Router root;
extern const router::Router ping, resources, version;  // right below it

}  // namespace api
