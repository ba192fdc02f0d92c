/*
 * Declares the router for OpenID logins, for the tree to mount.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router openid_logins;

}  // namespace api
