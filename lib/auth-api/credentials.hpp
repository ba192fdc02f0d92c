// All that people log in with.
#pragma once
#include <span>

#include "config/change.hpp"
#include "identity/userid.hpp"

namespace auth_api {

// Removes the passwords that are kept here, the secrets of API tokens, the open sessions of these users and, unless
// they still guard a right, the second factors. To be asked when an account goes, and again when one is made: a
// deletion may have broken off, and what it left would fall to the next one of the name.
void forget_credentials(config::Change& change, std::span<const identity::Userid> users);

}  // namespace auth_api
