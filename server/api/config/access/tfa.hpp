/*
 * Declares the router for the settings of second factors.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router config_tfa;

}  // namespace api
