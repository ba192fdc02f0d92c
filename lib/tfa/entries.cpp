/*
 * Lists, adds, finds and deletes the second factors in a configuration that the caller holds;
 * storing it is left to the caller. add_entry picks a function by type. TOTP and recovery keys are
 * done in one call, while U2F and WebAuthn take two: the first leaves a pending registration and
 * returns a challenge, the second takes that registration out and appends the checked key. The
 * four lists are walked through each_list, and the recovery keys, which are a single optional, are
 * handled beside it.
 */
#include "tfa/entries.hpp"

#include "sys/random.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "tfa/client_data.hpp"

namespace tfa {
namespace {

// Fixed, as a user has one set of recovery keys at most; the other ids are random.
constexpr std::string_view kRecoveryId = "recovery";
constexpr std::size_t kMostEntries = 50;  // of one user: all logins read them

// In the order in which people see them.
void each_list(auto& user, auto&& use) {
  // The lists hold different types, so `use` has to be generic. Constness follows from `user`,
  // which lets the same walk serve reading and erasing.
  use(TfaType::totp, user.totp);
  use(TfaType::webauthn, user.webauthn);
  use(TfaType::u2f, user.u2f);
  use(TfaType::yubico, user.yubico);
}

// Entries that are switched off count too, and so do recovery keys that are used up.
bool has_entries(const TfaUserData& user) {
  bool found = user.recovery.has_value();
  each_list(user, [&](TfaType, const auto& list) { found |= !list.empty(); });
  return found;
}

template <class T>
TfaAddResult append(std::vector<TfaEntry<T>>& list, std::string description, T data) {
  // The id made here is the one that find_entry and delete_entry look for, so it is read back from
  // the stored entry for the answer.
  list.push_back({{sys::random_uuid(), std::move(description), sys::epoch_i64(), {}}, std::move(data)});
  return {.id = list.back().id};
}

// Throws before the next line runs, which is why callers may dereference an optional right after
// they refused its absence.
void refuse(bool given, std::string_view message) {
  if (given) throw Error(std::string(message));
}

const std::string& description_of(const NewTfaEntry& entry) {
  // An empty description passes, a missing one doesn't.
  if (!entry.description) throw Error("'description' is required for new entries");
  return *entry.description;
}

// What a security key's step takes: the first one a description, the second one the key's response.
const std::string& text_of_step(const NewTfaEntry& entry) {
  // No challenge means the first step. In the second one a description is ignored, since the one
  // from the first step was kept with the pending registration.
  if (!entry.challenge) return description_of(entry);
  if (!entry.value)
    throw Error("missing 'value' parameter ({} challenge response missing)", schema::name_of(entry.type));
  return entry.value->reveal();
}

TfaAddResult add_totp(TfaUserData& user, const NewTfaEntry& entry) {
  refuse(entry.challenge.has_value(), "'challenge' parameter is invalid for 'totp' entries");
  const std::string& description = description_of(entry);
  refuse(!entry.totp || !entry.value, "'totp' type requires both 'totp' and 'value' parameters");
  TotpKey key = TotpKey::parse(entry.totp->reveal());
  // A current code shows that the user's app really has this key, before a login can depend on it.
  if (!key.step_of(entry.value->reveal(), sys::epoch_i64())) throw Error("failed to verify TOTP challenge");
  // The last count starts unset, so check_totp takes the first login code whatever its time step.
  return append(user.totp, description, TotpEntry{std::move(key), {}});
}

TfaAddResult add_u2f(const TfaConfig& config, TfaUserData& user, TfaUserChallenges& pending, const NewTfaEntry& entry) {
  refuse(entry.totp.has_value(), "'totp' parameter is invalid for 'u2f' entries");
  const std::string& text = text_of_step(entry);
  if (!config.u2f) throw Error("no u2f configuration available");
  if (entry.challenge) {
    // Taken out before the response is checked, so that one pending registration can't add two
    // keys.
    const auto started = take_challenge(pending.u2f_registrations, *entry.challenge);
    return append(user.u2f, started.description, check_u2f_registration(*config.u2f, started.challenge, text));
  }
  // The whole request text is also the key by which the second step finds the registration, so the
  // client must bring it back unchanged. It is copied into the list before it is moved into the
  // answer.
  std::string request = u2f_registration_request(*config.u2f);
  pending.u2f_registrations.push_back({request, text, sys::epoch_i64()});
  return {.challenge = std::move(request)};
}

TfaAddResult add_webauthn(const TfaConfig& config, TfaUserData& user, TfaUserChallenges& pending,
                          const std::string& name, const NewTfaEntry& entry) {
  refuse(entry.totp.has_value(), "'totp' parameter is invalid for 'webauthn' entries");
  const std::string& text = text_of_step(entry);
  const RelyingParty site(config.webauthn);
  if (entry.challenge) {
    // Parsed before the challenge is taken: unreadable text throws while the registration is still
    // pending.
    const auto answer = read_answer<PublicKeyCredential<AttestationResponse>>(text, "error parsing challenge response");
    const auto started = take_challenge(pending.webauthn_registrations, *entry.challenge);
    WebauthnCredential credential = site.finish_registration(started.state.rs, answer);
    // Compares with switched-off keys too, which the first step doesn't pass to
    // start_registration. Such a key is therefore refused only here.
    for (const auto& known : user.webauthn)
      refuse(known.entry.cred_id == credential.cred_id, "credential id already present");
    return append(user.webauthn, started.description, std::move(credential));
  }
  std::vector<Bytes> known;
  for (const auto& other : user.webauthn)
    if (other.is_enabled()) known.push_back(other.entry.cred_id);
  const RegistrationCeremonyState state = RelyingParty::start_registration(std::move(known));
  // The state has the challenge as bytes; the base64url text beside it is what the second step is
  // looked up by.
  pending.webauthn_registrations.push_back({{state, {}}, text::to_base64_url(state.challenge), text, sys::epoch_i64()});
  return {.challenge = site.creation_options(state, name)};
}

TfaAddResult add_recovery(TfaUserData& user, const NewTfaEntry& entry) {
  refuse(entry.totp || entry.value || entry.challenge,
         "generating recovery tokens does not allow additional parameters");
  // A new set needs delete_entry for the old one first.
  refuse(user.recovery.has_value(), "user already has recovery keys");
  NewRecovery made = generate_recovery();
  // The configuration gets the hashes, and the plain keys leave with the answer and are kept
  // nowhere here.
  user.recovery = std::move(made.stored);
  return {.recovery = std::move(made.keys), .id = std::string(kRecoveryId)};
}

}  // namespace

std::vector<TfaEntryInfo> list_entries(const TfaUserData& user) {
  std::vector<TfaEntryInfo> all;
  // The whole set is one entry, so it also counts as one towards kMostEntries.
  if (user.recovery) all.push_back({{std::string(kRecoveryId), "", user.recovery->created, {}}, TfaType::recovery});
  each_list(user, [&](TfaType type, const auto& list) {
    // Binding to the base leaves the key material out of the list.
    for (const TfaInfo& info : list) all.push_back({info, type});
  });
  return all;
}

// Null when there is no such entry. The recovery keys aren't in the lists, so their id finds
// nothing. The pointer goes stale when the entry's list grows or shrinks.
TfaInfo* find_entry(TfaUserData& user, std::string_view id) {
  TfaInfo* found = nullptr;
  each_list(user, [&](TfaType, auto& list) {
    if (auto entry = std::ranges::find(list, id, &TfaInfo::id); !found && entry != list.end()) found = &*entry;
  });
  return found;
}

// With the last app goes the lock of its codes, and with his last factor the user's other lock.
bool delete_entry(TfaConfig& config, const std::string& name, std::string_view id) {
  const auto found = config.users.find(name);
  if (found == config.users.end()) return false;
  TfaUserData& user = found->second;
  std::size_t deleted = 0;
  each_list(user, [&](TfaType, auto& list) {
    deleted += std::erase_if(list, [&](const TfaInfo& info) { return info.id == id; });
  });
  if (id == kRecoveryId && user.recovery) {
    user.recovery.reset();
    ++deleted;
  }
  if (user.totp.empty()) user.totp_locked.reset();
  // Erasing ends the life of `user`, so nothing may touch it afterwards.
  if (!has_entries(user)) config.users.erase(found);
  return deleted > 0;
}

void remove_user(config::Change& change, const std::string& name) {
  change.edit(tfa_config).users.erase(name);
  // Unfinished registrations and logins are kept apart from the configuration and have to be
  // dropped on their own.
  remove_challenges(name);
}

TfaAddResult add_entry(TfaConfig& config, TfaUserChallenges& pending, const std::string& name,
                       const NewTfaEntry& entry) {
  // Creates an empty record for a new name, and it is there even if a later line throws.
  TfaUserData& user = config.users[name];
  // Checked for both steps of a security key. With 50 entries the next call is refused, with 49 it
  // may go on.
  refuse(list_entries(user).size() >= kMostEntries, "this user has too many second factors");
  switch (entry.type) {
    case TfaType::totp:
      return add_totp(user, entry);
    case TfaType::u2f:
      return add_u2f(config, user, pending, entry);
    case TfaType::webauthn:
      return add_webauthn(config, user, pending, name, entry);
    case TfaType::recovery:
      return add_recovery(user, entry);
    case TfaType::yubico:
      break;
  }
  // Reached for yubico alone, as the other cases return. Without a default the compiler can warn
  // about a type that was left out.
  throw Error("Yubico keys are not supported: their codes can't be checked here");
}

}  // namespace tfa
