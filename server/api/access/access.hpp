// Logins, users and what they may do, a source file for each branch.
#pragma once
#include "router/router.hpp"

namespace api {

extern const router::Router access, acl, domains, openid_logins, permissions, roles, second_factors, ticket,
    user_tokens, users;

}  // namespace api
