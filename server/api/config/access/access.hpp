// How users prove who they are: realms and second factors.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router config_access, config_openid, config_ldap, config_ad, config_tfa;

}  // namespace api
