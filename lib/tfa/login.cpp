/*
 * Asks a user for a second factor and checks the answer. authentication_challenge has
 * issue_challenge gather the usable factors, remembers the random challenges among the user's
 * pending ones and returns JSON. verify_response gets that JSON back with the answer and hands
 * both to check_answer, which calls the check for the answer's type. Failures are counted with the
 * pending challenges, locks and used codes are kept in the user's data, and the change is
 * committed whether the answer was right or wrong.
 */
#include "tfa/login.hpp"

#include "config/change.hpp"
#include "logging/log.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "tfa/client_data.hpp"

namespace tfa {
namespace {

// The 8th wrong code locks TOTP without a time limit, until a recovery key is used or the last app
// is deleted. The 100th failure of any kind locks all factors for kLockSeconds.
constexpr std::uint32_t kMostTotpFailures = 8, kMostFailures = 100;
constexpr std::int64_t kLockSeconds = 3600;

bool any_enabled(const auto& entries) { return std::ranges::any_of(entries, &TfaInfo::is_enabled); }

U2fChallenge challenge_u2f_keys(const TfaConfig& config, const TfaUserData& user, TfaUserChallenges& pending) {
  if (!config.u2f) throw Error("no u2f configuration available");
  U2fChallenge challenge{{random_challenge(), config.u2f->appid}, {}};
  // Switched-off keys aren't offered, and check_u2f wouldn't take them either.
  for (const auto& entry : user.u2f)
    if (entry.is_enabled()) challenge.keys.push_back(entry.entry.key);
  // Just the challenge and its time are remembered; the keys are looked up in the user's data when
  // the answer comes.
  pending.u2f_auths.push_back({challenge.challenge, sys::epoch_i64()});
  return challenge;
}

WebauthnRequest challenge_webauthn_keys(const TfaConfig& config, const TfaUserData& user, TfaUserChallenges& pending) {
  const RelyingParty site(config.webauthn);
  std::vector<WebauthnCredential> credentials;
  for (const auto& entry : user.webauthn)
    if (entry.is_enabled()) credentials.push_back(entry.entry);
  AuthenticationCeremonyState state = RelyingParty::start_authentication(credentials);
  // Made while the state still has its credentials, which are dropped right after.
  WebauthnRequest request = site.request_options(state);
  state.credentials.clear();  // large, and looked up again for the answer
  // The base64url text is what check_webauthn later finds this state by.
  pending.webauthn_auths.push_back({{state}, text::to_base64_url(state.challenge), sys::epoch_i64()});
  return request;
}

// Each of these throws why the answer is wrong.

void check_totp(TfaUserData& user, std::string_view code) {
  // The first enabled app that knows the code decides, even when it then turns out to be a reused
  // one.
  for (auto& entry : user.totp) {
    if (!entry.is_enabled()) continue;
    const auto step = entry.entry.totp.step_of(code, sys::epoch_i64());
    if (!step) continue;
    const auto count = static_cast<std::int64_t>(*step);
    // Each code works once, and none from an earlier step works after it: with a last count of
    // 100, steps 99 and 100 are rejected and 101 is stored as the new last count. `last` refers
    // into the user's data, so the caller must save them.
    if (auto& last = entry.entry.last_count; !last || count > *last) return void(last = count);
    throw Error("rejecting reused TOTP value");
  }
  throw Error("totp verification failed");
}

void check_recovery(TfaUserData& user, std::string_view key) {
  // use() also strikes the key out, so the user's data must be saved after this.
  if (!user.recovery || !user.recovery->use(key)) throw Error("recovery verification failed");
  // This is the way out of a TOTP lock, which stops codes only. A lock of all factors that still
  // runs has made check_answer refuse already, so the next line clears one that is over.
  user.totp_locked.reset();
  user.tfa_locked_until.reset();
}

void check_u2f(const TfaConfig& config, const TfaUserData& user, TfaUserChallenges& pending,
               const TfaChallenge& challenge, std::string_view json) {
  // No U2F part was in the challenge, so there is nothing that the key could have signed.
  if (!challenge.u2f) throw Error("no u2f factor available");
  if (!config.u2f) throw Error("no u2f configuration available");
  const auto response = read_answer<AuthResponse>(json, "invalid u2f response");
  // Looked up in the present data and not in the list that was sent, so a key switched off in
  // between no longer counts.
  const auto key = std::ranges::find_if(user.u2f, [&](const auto& entry) {
    return entry.is_enabled() && entry.entry.key.key_handle.bytes == response.key_handle.bytes;
  });
  if (key == user.u2f.end()) throw Error("u2f verification failed");
  check_u2f_answer(*config.u2f, key->entry, challenge.u2f->challenge.challenge, response);
  // Comes after the check, so a wrong answer leaves the challenge pending. It throws if the
  // challenge isn't pending any more, which is what stops a right answer from being used twice.
  take_challenge(pending.u2f_auths, challenge.u2f->challenge);
}

// The client adds the challenge beside the usual fields, because it is needed to find the pending
// login before the signed data are examined.
struct WebauthnAnswer : PublicKeyCredential<AssertionResponse> {
  std::string challenge;

  static constexpr auto fields() {
    return schema::Fields{PublicKeyCredential<AssertionResponse>::fields(),
                          schema::field<&WebauthnAnswer::challenge>()};
  }
};

// The key must still be one of the user's, whatever he had when he was asked.
void check_webauthn(const TfaConfig& config, const TfaUserData& user, TfaUserChallenges& pending,
                    std::string_view json) {
  const RelyingParty site(config.webauthn);
  const auto answer = read_answer<WebauthnAnswer>(json, "invalid webauthn response");
  // Unlike with U2F, an answer that can be read uses up its challenge even if it is wrong. The
  // bytes are copied out, as the state they come from is gone after this line.
  const Bytes challenge = take_challenge(pending.webauthn_auths, answer.challenge).state.ast.challenge;
  const auto key = std::ranges::find_if(
      user.webauthn, [&](const auto& entry) { return entry.is_enabled() && entry.entry.cred_id == answer.raw_id; });
  if (key == user.webauthn.end()) throw Error("unknown credential");
  site.finish_authentication(challenge, key->entry, answer);
}

}  // namespace

// Who has keys that can't be used now gets a challenge without them, so that his password is never enough. Recovery
// keys that are used up and kinds that can't be checked here ask for nothing: nobody could answer.
std::optional<TfaChallenge> issue_challenge(const TfaConfig& config, const TfaUserData& user,
                                            TfaUserChallenges& pending) {
  TfaChallenge challenge;
  if (any_enabled(user.totp)) challenge.totp = true;
  // Once all keys are used this is an empty list, which is not the same as unset.
  if (user.recovery) challenge.recovery = user.recovery->unused();
  const bool has_webauthn = any_enabled(user.webauthn), has_u2f = any_enabled(user.u2f);
  // A factor that fails here is logged and left out, so the others can still be used. The two
  // flags above remember that there were keys.
  try {
    if (has_webauthn) challenge.webauthn = challenge_webauthn_keys(config, user, pending);
  } catch (const Error& error) {
    logging::error("failed to generate webauthn challenge: {}", chain(error));
  }
  try {
    if (has_u2f) challenge.u2f = challenge_u2f_keys(config, user, pending);
  } catch (const Error& error) {
    logging::error("failed to generate u2f challenge: {}", chain(error));
  }
  const bool has_recovery = challenge.recovery && !challenge.recovery->empty();
  // Looks at the flags and not at the challenges made: with one WebAuthn key whose challenge
  // failed, the user gets a challenge without any factor, and not nullopt, which would mean that
  // the password is enough.
  if (!challenge.totp && !has_recovery && !has_webauthn && !has_u2f) return std::nullopt;
  return challenge;
}

// The answer's text points into `response`, which must outlive it.
TfaAnswer TfaAnswer::parse(std::string_view response) {
  const std::size_t colon = response.find(':');
  // Without a colon this is the whole response, and the next line refuses it. Only the first colon
  // splits, so those within the JSON stay.
  const auto type = schema::from_name<TfaType>(response.substr(0, colon));
  if (colon == response.npos || !type || *type == TfaType::yubico) throw Error("invalid tfa response");
  const std::string_view text = response.substr(colon + 1);
  if (*type == TfaType::u2f || *type == TfaType::webauthn) json::parse(text);  // what isn't JSON at all is no attempt
  return {*type, text};
}

// Returns if the answer is right and throws if not; check_answer turns that into its result.
static void check(const TfaConfig& config, TfaUserData& user, TfaUserChallenges& pending, const TfaChallenge& challenge,
                  const TfaAnswer& answer) {
  switch (answer.type) {
    case TfaType::totp:
      return check_totp(user, answer.text);
    case TfaType::u2f:
      return check_u2f(config, user, pending, challenge, answer.text);
    case TfaType::webauthn:
      return check_webauthn(config, user, pending, answer.text);
    case TfaType::recovery:
      return check_recovery(user, answer.text);
    case TfaType::yubico:
      throw Error("not supported");
  }
}

bool check_answer(const TfaConfig& config, std::string_view name, TfaUserData& user, TfaUserChallenges& pending,
                  const TfaChallenge& challenge, const TfaAnswer& answer) {
  const std::int64_t now = sys::epoch_i64();
  const bool is_totp = answer.type == TfaType::totp;
  // An unset optional compares less than any number, so no lock lets the user pass. Refusals here
  // and below come before the check: they count as no failure and use up no recovery key.
  if (user.tfa_locked_until > now) {
    logging::error("refusing 2nd factor for user '{}'", name);
    return false;
  }
  if (is_totp && user.totp_locked == true) {
    logging::error("TOTP of user '{}' is locked", name);
    return false;
  }
  try {
    check(config, user, pending, challenge, answer);
    // A right security key doesn't clear the TOTP count, since it says nothing about the codes
    // tried.
    if (is_totp || answer.type == TfaType::recovery) pending.totp_failures.reset();
    pending.tfa_failures.reset();
    return true;
  } catch (const std::exception&) {
    logging::error("error in 2nd factor authentication for user '{}': {:.1000}", name, chain(std::current_exception()));
  }
  // Starts an unset counter at 1 and returns the new value.
  auto count = [](std::optional<std::uint32_t>& failures) { return *(failures = failures.value_or(0) + 1); };
  // Other kinds never reach count() here. A wrong code counts twice, once in each counter.
  if (is_totp && count(pending.totp_failures) >= kMostTotpFailures) {
    user.totp_locked = true;
    // The lock has taken over, so after it is lifted there are 8 tries again.
    pending.totp_failures.reset();
  }
  // This counter isn't reset: after the hour a single further failure locks again, until a right
  // answer clears it.
  if (count(pending.tfa_failures) >= kMostFailures) user.tfa_locked_until = now + kLockSeconds;
  return false;
}

std::optional<std::string> authentication_challenge(const identity::Userid& user) {
  const std::string& name = user.to_string();
  if (!tfa_config.read().value.users.contains(name)) return std::nullopt;  // most needn't wait for the others
  const auto lock = tfa_config.lock();
  // Read again under the lock, as the user may have changed or gone since the first look. The copy
  // must live as long as `data`, which points into it.
  const TfaConfig config = tfa_config.read().value;
  const auto data = config.users.find(name);
  if (data == config.users.end()) return std::nullopt;
  std::optional<TfaChallenge> challenge;
  edit_challenges(name,
                  [&](TfaUserChallenges& pending) { challenge = issue_challenge(config, data->second, pending); });
  if (!challenge) return std::nullopt;
  return schema::write_json(*challenge, json::Writer::Order::declared);
}

void verify_response(const identity::Userid& user, std::string_view challenge, std::string_view response) {
  // Malformed input throws here, before the configuration is opened for a change, and isn't
  // counted as a failure.
  const TfaAnswer answer = TfaAnswer::parse(response);
  const auto asked = schema::read_json<TfaChallenge>(challenge);
  const std::string& name = user.to_string();
  config::Change change;
  TfaConfig& config = change.edit(tfa_config);
  const auto data = config.users.find(name);
  if (data == config.users.end()) {
    logging::error("no 2nd factor available for user '{}'", name);
    // The same text as for a wrong answer; only the log tells the two apart.
    throw Error("authentication failed");
  }
  bool is_right = false;
  edit_challenges(name, [&](TfaUserChallenges& pending) {
    is_right = check_answer(config, name, data->second, pending, asked, answer);
  });
  // Must come before the throw, or the locks set by wrong answers would be lost.
  change.commit();
  if (!is_right) throw Error("authentication failed");
}

}  // namespace tfa
