/*
 * Declares the routers for OpenID, LDAP and AD realms.
 */
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router config_openid, config_ldap, config_ad;

}  // namespace api
