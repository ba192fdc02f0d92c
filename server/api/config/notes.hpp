/*
 * Declares the router for reading and replacing the administrators' notes.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router notes;

}  // namespace api
