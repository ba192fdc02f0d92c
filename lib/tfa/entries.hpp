// The second factors of a user as he manages them. All this works on the configuration in memory.
#pragma once
#include "config/change.hpp"
#include "schema/secret.hpp"
#include "tfa/challenges.hpp"
#include "tfa/config.hpp"

namespace tfa {

struct TfaEntryInfo : TfaInfo {
  TfaType type;

  static constexpr schema::RecordOptions options{.description = "A TFA entry for a user."};
  static constexpr auto fields() {
    return schema::Fields{TfaInfo::fields(), schema::field<&TfaEntryInfo::type>("A TFA entry type.")};
  }
};

// All recovery keys together are one entry with the id "recovery", which can't be changed.
std::vector<TfaEntryInfo> list_entries(const TfaUserData& user);
TfaInfo* find_entry(TfaUserData& user, std::string_view id);
bool delete_entry(TfaConfig& config, const std::string& name, std::string_view id);  // whether there was one

inline constexpr schema::StringSchema kDescription{
    .description = "A description to distinguish multiple entries from one another", .max_length = 255};

// What a user gives to add a factor. Security keys take two steps: the answer to the first has a challenge, and the
// second brings it back with the key's response to it as the value.
struct NewTfaEntry {
  TfaType type;
  std::optional<std::string> description;
  std::optional<schema::Secret> totp, value;
  std::optional<std::string> challenge;

  static constexpr auto fields() {
    using T = NewTfaEntry;
    return schema::Fields{
        schema::field<&T::type>("A TFA entry type."), schema::field<&T::description>(kDescription),
        schema::field<&T::totp>("A totp URI.", schema::StringSchema{.max_length = 1024}),
        schema::field<&T::value>("The current value for the provided totp URI, or a Webauthn/U2F challenge response",
                                 schema::StringSchema{.max_length = 8192}),
        schema::field<&T::challenge>("When responding to a u2f challenge: the original challenge string")};
  }
};

struct TfaAddResult {
  std::vector<std::string> recovery;
  std::optional<std::string> id, challenge;

  static constexpr schema::RecordOptions options{.description =
                                                     "The result returned when adding TFA entries to a user."};
  static constexpr auto fields() {
    using T = TfaAddResult;
    return schema::Fields{
        schema::field<&T::recovery>("A one-time usable recovery code entry.").defaulted().unless_empty(),
        schema::field<&T::id>("The id if a newly added TFA entry.").null_when_unset(),
        schema::field<&T::challenge>(
            "When adding u2f entries, this contains a challenge the user must respond to in order to\n"
            "finish the registration.")};
  }
};

// All that is known of the user's factors.
void remove_user(config::Change& change, const std::string& name);

TfaAddResult add_entry(TfaConfig& config, TfaUserChallenges& pending, const std::string& name,
                       const NewTfaEntry& entry);

}  // namespace tfa
