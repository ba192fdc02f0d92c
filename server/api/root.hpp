// The whole API, in the shape of its URLs.
#pragma once
#include "router/router.hpp"

namespace api {

// What GET /version answers.
inline constexpr const char *kVersionNumber = "1.1", *kRelease = "1";

extern const router::Router root;
extern const router::Router ping, resources, version;  // right below it

}  // namespace api
