// What ends all sessions of a user at once. Tickets are signed together with their user's salt, and hold as long as he
// has it, whatever clocks say.
#pragma once
#include <span>

#include "config/change.hpp"
#include "identity/userid.hpp"

namespace access_control {

using SessionSalt = std::optional<std::string>;  // none only while their file is missing

// For a new ticket it is taken before anything is checked: who is locked out meanwhile gets one that holds no more.
SessionSalt session_salt(const identity::Userid& user);

// Gives these users other salts.
void end_sessions(config::Change& change, std::span<const identity::Userid> users);

// For changes that take a while. Throws if the user's sessions have ended since they began: by now he may be the next
// one of his name.
void check_session_salt(const identity::Userid& user, const SessionSalt& salt);

}  // namespace access_control
