/*
 * Declares the router for second factors, for the tree to mount.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router second_factors;

}  // namespace api
