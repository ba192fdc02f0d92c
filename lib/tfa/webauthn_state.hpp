// What is kept between the two requests of a WebAuthn registration or login, in the form in which it is stored. This
// system asks for no attestation and no extensions, so most of a credential's record always says "none".
#pragma once
#include "tfa/credential.hpp"

namespace tfa {

enum class TransportHint { usb, nfc, ble, internal, hybrid, test, unknown };
// Words and enumerators are paired by position, so a new one has to go to the same place in both
// lists.
constexpr auto words(TransportHint) {
  return schema::enumeration({{"usb"}, {"nfc"}, {"ble"}, {"internal"}, {"hybrid"}, {"test"}, {"unknown"}});
}
// A word that isn't listed reads as unknown instead of failing the whole record. It is then also
// written as "unknown", so the original word is lost.
constexpr TransportHint otherwise(TransportHint) { return TransportHint::unknown; }

enum class AttachmentHint { platform, cross_platform };
constexpr auto words(AttachmentHint) { return schema::enumeration({{"platform"}, {"cross-platform"}}); }

enum class UserVerificationLevel { required, preferred, discouraged };
constexpr auto words(UserVerificationLevel) {
  return schema::enumeration({{"required"}, {"preferred"}, {"discouraged"}});
}

// The credProtect extension of CTAP2 numbers these levels from 1 to 3, while the enumerators count
// from 0: a plain cast would be off by one.
enum class CredentialProtectionLevel { optional, optional_with_list, required };
constexpr auto words(CredentialProtectionLevel) {
  return schema::enumeration(
      {{"userVerificationOptional"}, {"userVerificationOptionalWithCredentialIDList"}, {"userVerificationRequired"}});
}

enum class AttestationStatementFormat { packed, tpm, android_key, android_safetynet, fido_u2f, apple, none };
// Entries marked true are further spellings of the entry before them and take no enumerator of
// their own. The sixteen words thus serve seven formats: "AndroidKey" reads as android_key, the
// third, and is written as "android-key".
constexpr auto words(AttestationStatementFormat) {
  return schema::enumeration({{"packed"},
                              {"Packed", "", true},
                              {"tpm"},
                              {"TPM", "", true},
                              {"Tpm", "", true},
                              {"android-key"},
                              {"AndroidKey", "", true},
                              {"android-safetynet"},
                              {"AndroidSafetyNet", "", true},
                              {"AndroidSafetynet", "", true},
                              {"fido-u2f"},
                              {"FIDOU2F", "", true},
                              {"apple"},
                              {"AppleAnonymous", "", true},
                              {"none"},
                              {"None", "", true}});
}

// What became of an extension when the credential was registered.
template <class T>
struct ExtensionState : std::variant<schema::NoData, schema::NoData, T, T, T> {
  using Base = std::variant<schema::NoData, schema::NoData, T, T, T>;
  using variant = Base;
  using Base::Base;
  // The position in the variant picks the name: index 2 is "Set" and index 3 "Unsolicited", though
  // both hold a T. As types repeat, std::get<T> and construction from a bare T don't compile; use
  // the index, as in emplace<2>(value). A default-built state has index 0, "NotRequested".
  static constexpr std::array<schema::EnumValueEntry, 5> kinds{
      {{"NotRequested"}, {"Ignored"}, {"Set"}, {"Unsolicited"}, {"Unsigned"}}};
};

struct CredentialPropertiesOutput {
  bool rk;
  static constexpr auto fields() { return schema::members<&CredentialPropertiesOutput::rk>; }
};

// Default-built, all four say "NotRequested", which fits a registration that asks for no
// extensions. They are also defaulted as fields, so a stored record may lack them.
struct ExtensionOutcomes {
  ExtensionState<CredentialProtectionLevel> cred_protect;
  ExtensionState<bool> hmac_create_secret, appid;
  ExtensionState<CredentialPropertiesOutput> cred_props;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = ExtensionOutcomes;
    return schema::Fields{schema::field<&T::cred_protect>().defaulted(),
                          schema::field<&T::hmac_create_secret>().defaulted(), schema::field<&T::appid>().defaulted(),
                          schema::field<&T::cred_props>().defaulted()};
  }
};

using CertificateChain = std::vector<Bytes>;  // DER
// The first four kinds carry nothing and the last three a certificate chain. Since types repeat, a
// value has to be set by index: emplace<4>(chain) makes it "Basic", emplace<5>(chain) "AttCa".
struct AttestationKind : std::variant<schema::NoData, schema::NoData, schema::NoData, schema::NoData, CertificateChain,
                                      CertificateChain, CertificateChain> {
  using variant::variant;
  // These are stored words, in the order of the variant's alternatives. The underscore of "Self_"
  // belongs to the format, so tidying it would make stored records unreadable.
  static constexpr std::array<schema::EnumValueEntry, 7> kinds{
      {{"None"}, {"Self_"}, {"ECDAA"}, {"Uncertain"}, {"Basic"}, {"AttCa"}, {"AnonCa"}}};
};

struct PackedDetails {
  std::string aaguid;
  static constexpr auto fields() { return schema::members<&PackedDetails::aaguid>; }
};
struct TpmDetails {
  std::string aaguid;
  std::uint64_t firmware_version;
  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() { return schema::members<&TpmDetails::aaguid, &TpmDetails::firmware_version>; }
};
struct AndroidKeyDetails {
  bool is_km_tee, is_attest_tee;
  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    return schema::members<&AndroidKeyDetails::is_km_tee, &AndroidKeyDetails::is_attest_tee>;
  }
};
struct AndroidSafetyNetDetails {
  std::string apk_package_name;
  std::vector<Bytes> apk_certificate_digest_sha256;
  bool cts_profile_match, basic_integrity;
  std::optional<std::string> evaluation_type;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = AndroidSafetyNetDetails;
    // evaluation_type is written as null when unset, so its key is there either way.
    return schema::Fields{schema::members<&T::apk_package_name, &T::apk_certificate_digest_sha256,
                                          &T::cts_profile_match, &T::basic_integrity>,
                          schema::field<&T::evaluation_type>().null_when_unset()};
  }
};
// Here no type occurs twice, so a value can be assigned directly and PackedDetails gives "Packed".
// Formats without an alternative of their own, such as fido_u2f and apple, can only have "None".
struct AttestationDetails
    : std::variant<schema::NoData, PackedDetails, TpmDetails, AndroidKeyDetails, AndroidSafetyNetDetails> {
  using variant::variant;
  static constexpr std::array<schema::EnumValueEntry, 5> kinds{
      {{"None"}, {"Packed"}, {"Tpm"}, {"AndroidKey"}, {"AndroidSafetyNet"}}};
};

struct AttestationRecord {
  AttestationKind data;
  AttestationDetails metadata;
  static constexpr auto fields() { return schema::members<&AttestationRecord::data, &AttestationRecord::metadata>; }
};

// Extends the members of WebauthnCredential with what the stored format also wants. The initial
// values already say no extensions and no attestation, so a caller has to fill in cred_id, cred
// and counter, the last of which has no initial value at all.
struct FullCredential {
  Bytes cred_id;
  CredentialPublicKey cred;
  std::uint32_t counter;
  // Unset and empty differ: unset is written as null and says that nothing is known, while an
  // empty list is written as a list.
  std::optional<std::vector<TransportHint>> transports;
  bool user_verified = false, backup_eligible = false, backup_state = false;
  UserVerificationLevel registration_policy = UserVerificationLevel::discouraged;
  ExtensionOutcomes extensions;
  AttestationRecord attestation;
  AttestationStatementFormat attestation_format = AttestationStatementFormat::none;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = FullCredential;
    // The backup flags are plain members here, not defaulted as in WebauthnCredential, so this
    // form expects them to be present.
    return schema::Fields{
        schema::members<&T::cred_id, &T::cred, &T::counter>, schema::field<&T::transports>().null_when_unset(),
        schema::members<&T::user_verified, &T::backup_eligible, &T::backup_state, &T::registration_policy,
                        &T::extensions, &T::attestation, &T::attestation_format>};
  }
};

// Made by start_authentication, turned into the browser's options by request_options and stored
// until the answer comes. The challenge must come back from storage unchanged, since the key's
// signature covers client data that contains it.
struct AuthenticationCeremonyState {
  std::vector<FullCredential> credentials;
  UserVerificationLevel policy = UserVerificationLevel::discouraged;
  Bytes challenge;
  std::optional<std::string> appid;
  bool allow_backup_eligible_upgrade = true;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = AuthenticationCeremonyState;
    return schema::Fields{schema::members<&T::credentials, &T::policy, &T::challenge>,
                          schema::field<&T::appid>().null_when_unset(),
                          schema::field<&T::allow_backup_eligible_upgrade>()};
  }
};
// Adds one level around the state, so the stored text has the form {"ast": {...}}.
struct PendingAuthentication {
  AuthenticationCeremonyState ast;
  static constexpr auto fields() { return schema::members<&PendingAuthentication::ast>; }
};

// The members break the naming style of the other records because their names are the JSON keys,
// as WebAuthn and CTAP spell them. Renaming one changes the format.
struct RequestedRegistrationExtensions {
  std::optional<CredentialProtectionLevel> credentialProtectionPolicy;
  // Each has three states: unset means that the extension isn't asked for, which is not the same
  // as an explicit false.
  std::optional<bool> enforceCredentialProtectionPolicy, uvm, credProps, minPinLength, hmacCreateSecret;

  static constexpr auto fields() {
    using T = RequestedRegistrationExtensions;
    return schema::members<&T::credentialProtectionPolicy, &T::enforceCredentialProtectionPolicy, &T::uvm,
                           &T::credProps, &T::minPinLength, &T::hmacCreateSecret>;
  }
};

// Holds what the browser was offered, so that finish_registration can hold the answer against it:
// the challenge, the algorithms and the user verification policy.
struct RegistrationCeremonyState {
  UserVerificationLevel policy = UserVerificationLevel::discouraged;
  // Credentials the user already has. By WebAuthn an authenticator that holds one of them refuses
  // to make another, which keeps the same key from being registered twice.
  std::vector<Bytes> exclude_credentials;
  Bytes challenge;
  // Starts empty and has to be filled. WebAuthn reads such a list from most to least preferred, so
  // its order matters.
  std::vector<CoseAlgorithm> credential_algorithms;
  bool require_resident_key = false;
  // Unset leaves the choice between built-in and roaming authenticators open, and is stored as
  // null.
  std::optional<AttachmentHint> authenticator_attachment;
  RequestedRegistrationExtensions extensions;
  bool allow_synchronised_authenticators = true;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = RegistrationCeremonyState;
    return schema::Fields{schema::members<&T::policy, &T::exclude_credentials, &T::challenge, &T::credential_algorithms,
                                          &T::require_resident_key>,
                          schema::field<&T::authenticator_attachment>().null_when_unset(),
                          schema::members<&T::extensions, &T::allow_synchronised_authenticators>};
  }
};
struct PendingRegistration {
  RegistrationCeremonyState rs;
  std::optional<JsonValue> ca_list;  // authorities that must vouch for the key: never asked for

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    // ca_list is still written, as null, so the stored record has both keys even though the list
    // is never set.
    return schema::Fields{schema::field<&PendingRegistration::rs>(),
                          schema::field<&PendingRegistration::ca_list>().null_when_unset()};
  }
};

}  // namespace tfa
