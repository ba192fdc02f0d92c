/*
 * Declares the router for the settings of the console's certificate.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router certificate_settings;

}  // namespace api
