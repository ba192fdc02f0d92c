// Removes accounts so that nobody who gets one of their names later inherits anything, whenever this process dies.
#pragma once
#include "access-control/acl_tree.hpp"
#include "access-control/users.hpp"

namespace access_control {

// Stores both files, which the caller has locked, as they are without the removed users and tokens. `forget` removes
// what one of these logs in with: after both texts were found good, and while the accounts are still there.
void store_without_accounts(const UserConfig& users, const AclTree& acl, std::span<const identity::Authid> removed,
                            const std::function<void(const identity::Authid&)>& forget);

}  // namespace access_control
