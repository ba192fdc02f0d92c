// The second step of a login. Nobody can set up a second factor yet, so nobody is asked for one.
#pragma once
#include "identity/userid.hpp"

namespace tfa {

// What the user must answer after his password, as the JSON text that his client gets; nothing where he has no second
// factor. Both calls wait for the lock of the second factors.
std::optional<std::string> authentication_challenge(const identity::Userid& user);

// Throws unless the response answers the challenge.
void verify_response(const identity::Userid& user, std::string_view challenge, std::string_view response);

}  // namespace tfa
