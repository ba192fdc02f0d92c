/*
 * Checks with a stopped clock that a login state can be rebuilt for ten minutes, and only with the
 * secret that made it.
 */
#include <gmock/gmock.h>

#include "openid/login_state.hpp"
#include "sys/time.hpp"
#include "text/testing.hpp"

using testing::HasSubstr;

namespace openid {
namespace {

PublicAuthState carried_by(const LoginState& login) { return schema::read_json<PublicAuthState>(login.text); }

TEST(LoginState, HoldsForTenMinutes) {
  sys::StoppedClock clock(1'700'000'000);
  const auto secret = keys::Key::hmac("secret"), other = keys::Key::hmac("other");
  const LoginState login = new_login_state(secret, "id");
  const PublicAuthState state = carried_by(login);
  // Exactly 600 seconds later the state still holds, since only a greater age is refused.
  clock.set(1'700'000'600);
  const LoginState known = check_login_state(secret, state);
  EXPECT_EQ(known.nonce, login.nonce);
  EXPECT_EQ(known.pkce_verifier, login.pkce_verifier);
  // The clock hasn't moved, so it is the signature that fails here.
  EXPECT_THAT(outcome([&] { check_login_state(other, state); }), HasSubstr("no openid auth state found"));
  // One second more is too old, even with the right secret.
  clock.set(1'700'000'601);
  EXPECT_THAT(outcome([&] { check_login_state(secret, state); }), HasSubstr("no openid auth state found"));
}

}  // namespace
}  // namespace openid
