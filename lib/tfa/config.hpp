// The second factors of all users, in tfa.json. Whoever changes them holds the lock of the file from his first look at
// it: a one-time code that two logins show at once must serve only one of them.
#pragma once
#include "config/config_file.hpp"
#include "tfa/credential.hpp"
#include "tfa/recovery.hpp"
#include "tfa/totp.hpp"
#include "tfa/u2f.hpp"
#include "tfa/webauthn.hpp"

namespace tfa {

enum class TfaType { totp, u2f, webauthn, recovery, yubico };
constexpr auto words(TfaType) {
  return schema::enumeration({{"totp", "A TOTP entry type."},
                              {"u2f", "A U2F token entry."},
                              {"webauthn", "A Webauthn token entry."},
                              {"recovery", "Recovery tokens."},
                              {"yubico", "Yubico authentication entry."}});
}

// What people see of a factor.
struct TfaInfo {
  std::string id, description;
  std::int64_t created;
  std::optional<bool> enable;  // unless switched off

  bool is_enabled() const { return enable.value_or(true); }

  static constexpr schema::RecordOptions options{
      .description = "Over the API we only provide this part when querying a user's second factor list."};
  static constexpr auto fields() {
    return schema::Fields{
        schema::field<&TfaInfo::id>("The id used to reference this entry."),
        schema::field<&TfaInfo::description>("User chosen description for this entry.").defaulted().unless_empty(),
        schema::field<&TfaInfo::created>("Creation time of this entry as unix epoch."),
        schema::field<&TfaInfo::enable>("Whether this TFA entry is currently enabled.")};
  }
};

template <class T>
struct TfaEntry : TfaInfo {
  T entry;

  static constexpr schema::RecordOptions options{.refuse_others = true};
  static constexpr auto fields() { return schema::Fields{TfaInfo::fields(), schema::field<&TfaEntry::entry>()}; }
};

struct TfaUserData {
  std::vector<TfaEntry<TotpEntry>> totp;
  std::vector<TfaEntry<Registration>> u2f;
  std::vector<TfaEntry<WebauthnCredential>> webauthn;
  std::optional<Recovery> recovery;
  std::vector<TfaEntry<std::string>> yubico;
  std::optional<bool> totp_locked;               // after too many wrong codes
  std::optional<std::int64_t> tfa_locked_until;  // after too many wrong answers of any kind

  static constexpr schema::RecordOptions options{.refuse_others = true};
  static constexpr auto fields() {
    using T = TfaUserData;
    return schema::Fields{schema::field<&T::totp>().defaulted().unless_empty(),
                          schema::field<&T::u2f>().defaulted().unless_empty(),
                          schema::field<&T::webauthn>().defaulted().unless_empty(),
                          schema::field<&T::recovery>(),
                          schema::field<&T::yubico>().defaulted().unless_empty(),
                          schema::members<&T::totp_locked, &T::tfa_locked_until>};
  }
};

struct TfaConfig {
  std::optional<U2fConfig> u2f;
  std::optional<WebauthnConfig> webauthn;
  std::map<std::string, TfaUserData> users;

  static constexpr schema::RecordOptions options{.refuse_others = true};  // a misspelled "users" would let all in
  static constexpr auto fields() {
    return schema::Fields{schema::members<&TfaConfig::u2f, &TfaConfig::webauthn>,
                          schema::field<&TfaConfig::users>().defaulted().unless_empty()};
  }
};

extern const config::ConfigFile<TfaConfig> tfa_config;

}  // namespace tfa
