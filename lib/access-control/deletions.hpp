// When users were deleted. Their tickets stay valid for a while, and must not speak for the next one of the same name.
#pragma once
#include <span>

#include "config/change.hpp"
#include "identity/userid.hpp"

namespace access_control {

// For the change that takes these users and tokens out of user.cfg: what they log in with goes along.
void forget_accounts(config::Change& change, std::span<const identity::Authid> removed);

// For a new ticket, or for a change that takes a while: now, but always after the last deletion of a user with this
// name. To be taken before anything is checked: who is deleted meanwhile gets a ticket that holds for nobody.
std::int64_t time_after_deletion(const identity::Userid& user);

// Throws if the ticket was made, or the change begun, for a former user of this name.
void check_not_deleted_since(const identity::Userid& user, std::int64_t time);

}  // namespace access_control
