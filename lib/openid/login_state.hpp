// Logins that have gone to a provider and not come back yet. Nothing is stored for them: the state that the browser
// carries is dated and signed, and all else follows from it and our secret.
#pragma once
#include <memory>

#include "keys/key.hpp"
#include "schema/record.hpp"

namespace openid {

inline constexpr std::int64_t kStateAge = 600;  // seconds that a login may take

// What the browser and the provider carry along, as JSON text.
struct PublicAuthState {
  std::string csrf_token, realm;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() { return schema::members<&PublicAuthState::csrf_token, &PublicAuthState::realm>; }
};

struct LoginState {
  std::string text;           // the public state
  std::string nonce;          // comes back within the ID token
  std::string pkce_verifier;  // proves that whoever brings the code also asked for it
};

LoginState new_login_state(const keys::Key& secret, const std::string& realm);

// Throws unless it is a state of ours that isn't too old.
LoginState check_login_state(const keys::Key& secret, const PublicAuthState& state);

// Kept while a login's code is exchanged: providers to which one comes twice take back what they gave for it. So a
// state is refused that is used already, or whose code this process is exchanging. Blocks.
std::shared_ptr<const void> begin_exchange(const std::string& directory, const PublicAuthState& state);

// Each state logs in one user: the second one is refused. Blocks.
void use_login_state(const std::string& directory, const PublicAuthState& state);

}  // namespace openid
