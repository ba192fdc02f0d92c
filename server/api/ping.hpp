/*
 * Declares the routers for ping and version, with the version strings beside them.
 */
#pragma once
#include "router/router.hpp"

namespace api {

inline constexpr const char *kVersionNumber = "1.1", *kRelease = "1";

extern const router::Router ping, version;

}  // namespace api
