// The second step of a login: who has a second factor gets a challenge after his password, and answers it.
#pragma once
#include "identity/userid.hpp"
#include "tfa/challenges.hpp"
#include "tfa/config.hpp"

namespace tfa {

struct U2fChallenge {
  AuthChallenge challenge;
  std::vector<RegisteredKey> keys;
  static constexpr auto fields() { return schema::members<&U2fChallenge::challenge, &U2fChallenge::keys>; }
};

// The factors to choose from.
struct TfaChallenge {
  std::optional<bool> totp;
  std::optional<std::vector<std::uint64_t>> recovery;  // positions of the keys that are left
  std::optional<U2fChallenge> u2f;
  std::optional<WebauthnRequest> webauthn;

  static constexpr auto fields() {
    using T = TfaChallenge;
    return schema::members<&T::totp, &T::recovery, &T::u2f, &T::webauthn>;
  }
};

// What the user must answer after his password, as the JSON text that his client gets; nothing where he has no second
// factor that he could ever use again. Both calls wait for the lock of the second factors.
std::optional<std::string> authentication_challenge(const identity::Userid& user);

// Throws unless the response answers the challenge: "totp:123456", "recovery:KEY", "u2f:JSON" or "webauthn:JSON".
void verify_response(const identity::Userid& user, std::string_view challenge, std::string_view response);

// The same two steps for a user whose data is at hand.
std::optional<TfaChallenge> issue_challenge(const TfaConfig& config, const TfaUserData& user,
                                            TfaUserChallenges& pending);
struct TfaAnswer {
  TfaType type;
  std::string_view text;
  static TfaAnswer parse(std::string_view response);
};
bool check_answer(const TfaConfig& config, std::string_view name, TfaUserData& user, TfaUserChallenges& pending,
                  const TfaChallenge& challenge, const TfaAnswer& answer);

}  // namespace tfa
