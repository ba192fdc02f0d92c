// What is asked of a user and not answered yet, and how often he answered wrongly: a small file for each user, gone
// with the next boot. The lock of tfa.json protects these files, too.
#pragma once
#include "tfa/u2f.hpp"
#include "tfa/webauthn_state.hpp"

namespace tfa {

inline constexpr std::uint32_t kChallengeSeconds = 120;  // how long an answer may take

struct U2fRegistrationChallenge {
  std::string challenge;  // the whole request that the browser got
  std::string description;
  std::int64_t created;

  static constexpr schema::RecordOptions options{.refuse_others = true};
  static constexpr auto fields() {
    using T = U2fRegistrationChallenge;
    return schema::members<&T::challenge, &T::description, &T::created>;
  }
};

struct U2fChallengeEntry {
  AuthChallenge challenge;
  std::int64_t created;

  static constexpr schema::RecordOptions options{.refuse_others = true};
  static constexpr auto fields() { return schema::members<&U2fChallengeEntry::challenge, &U2fChallengeEntry::created>; }
};

struct WebauthnRegistrationChallenge {
  PendingRegistration state;
  std::string challenge, description;
  std::int64_t created;

  static constexpr schema::RecordOptions options{.refuse_others = true};
  static constexpr auto fields() {
    using T = WebauthnRegistrationChallenge;
    return schema::members<&T::state, &T::challenge, &T::description, &T::created>;
  }
};

struct WebauthnAuthChallenge {
  PendingAuthentication state;
  std::string challenge;
  std::int64_t created;

  static constexpr schema::RecordOptions options{.refuse_others = true};
  static constexpr auto fields() {
    using T = WebauthnAuthChallenge;
    return schema::members<&T::state, &T::challenge, &T::created>;
  }
};

struct TfaUserChallenges {
  std::vector<U2fRegistrationChallenge> u2f_registrations;
  std::vector<U2fChallengeEntry> u2f_auths;
  std::vector<WebauthnRegistrationChallenge> webauthn_registrations;
  std::vector<WebauthnAuthChallenge> webauthn_auths;
  std::optional<std::uint32_t> totp_failures, tfa_failures;  // since the last right answer

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = TfaUserChallenges;
    return schema::Fields{schema::field<&T::u2f_registrations>().defaulted().unless_empty(),
                          schema::field<&T::u2f_auths>().defaulted().unless_empty(),
                          schema::field<&T::webauthn_registrations>().defaulted().unless_empty(),
                          schema::field<&T::webauthn_auths>().defaulted().unless_empty(),
                          schema::members<&T::totp_failures, &T::tfa_failures>};
  }

  static TfaUserChallenges parse(std::string_view text);  // without what is too old
  std::string to_text() const;
};

// Takes the challenge off its list. Each is answered once.
template <class T>
T take_challenge(std::vector<T>& list, const auto& challenge) {
  const auto found = std::ranges::find(list, challenge, &T::challenge);
  if (found == list.end()) throw Error("no such challenge");
  T taken = std::move(*found);
  list.erase(found);
  return taken;
}

// Keeps what `change` makes of the user's challenges, unless it throws.
void edit_challenges(const std::string& user, const std::function<void(TfaUserChallenges&)>& change);

void remove_challenges(const std::string& user);

}  // namespace tfa
