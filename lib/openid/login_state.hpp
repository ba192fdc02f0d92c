// Logins that have gone to a provider and not come back yet. Each realm has a file of them, and each of them serves
// once.
#pragma once
#include "schema/record.hpp"

namespace openid {

struct PrivateAuthState {
  std::string csrf_token;     // by which it is found again
  std::string nonce;          // comes back within the ID token
  std::string pkce_verifier;  // proves that whoever brings the code also asked for it
  std::int64_t ctime = 0;

  static constexpr auto fields() {
    using T = PrivateAuthState;
    return schema::members<&T::csrf_token, &T::nonce, &T::pkce_verifier, &T::ctime>;
  }
};

PrivateAuthState new_private_auth_state();

// What the browser and the provider carry along.
struct PublicAuthState {
  std::string csrf_token, realm;

  static constexpr auto fields() { return schema::members<&PublicAuthState::csrf_token, &PublicAuthState::realm>; }
};

std::string public_state_text(const PrivateAuthState& state, const std::string& realm);
PublicAuthState parse_public_state(std::string_view text);

// Both block.
void save_login_state(const std::string& directory, const std::string& realm, const PrivateAuthState& state);
PrivateAuthState take_login_state(const std::string& directory, const PublicAuthState& state);

}  // namespace openid
