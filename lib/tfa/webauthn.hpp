// Security keys as browsers use them. A registration and a login take two requests each: the first gives the browser
// its options, the second brings what the key made of them.
#pragma once
#include "http/url.hpp"
#include "tfa/webauthn_state.hpp"

namespace tfa {

// An absolute URL, in one spelling.
class SiteOrigin {
 public:
  static SiteOrigin parse(std::string_view text);
  std::string to_string() const;
  // The schema is default-built and so states no rule of its own for origins; what counts as one
  // is decided by parse.
  static constexpr schema::StringSchema text_form() { return {}; }

  // Returns a reference into url_, so it must not be kept longer than this object.
  const std::string& host() const { return url_.authority.host; }
  // Whether a page of `other` is one of this site.
  bool covers(const SiteOrigin& other, bool with_subdomains) const;

 private:
  http::Url url_;
};

struct WebauthnConfig {
  std::string rp;
  std::optional<SiteOrigin> origin;
  std::string id;
  // Unset counts as true, by the description below. Testing the optional itself asks whether it is
  // set, so a stored false would pass such a test; value_or(true) gives the intended reading.
  std::optional<bool> allow_subdomains;

  static constexpr schema::RecordOptions options{.description = "Server side webauthn server configuration.",
                                                 .refuse_others = true};
  static constexpr auto fields() {
    using T = WebauthnConfig;
    // Just the two optional members carry a when_deleted text, since rp and id have no unset state
    // to go back to.
    return schema::Fields{
        schema::field<&T::rp>("Relying party name. Any text identifier.\n\n"
                              "Changing this *may* break existing credentials."),
        schema::field<&T::origin>(
            "Site origin. Must be a `https://` URL (or `http://localhost`). Should contain the address\n"
            "users type in their browsers to access the web interface.\n\n"
            "Changing this *may* break existing credentials.")
            .when_deleted("Delete the `origin` property."),
        schema::field<&T::id>("Relying party ID. Must be the domain name without protocol, port or location.\n\n"
                              "Changing this *will* break existing credentials."),
        schema::field<&T::allow_subdomains>(
            "If an `origin` is specified, this specifies whether subdomains should be considered valid\nas well.\n\n"
            "May be changed at any time.\n\nDefaults to `true`.")
            .when_deleted("Delete the `allow_subdomains` property.")};
  }
};

// What remains of a key once its registration is finished: finish_registration returns it and
// start_authentication takes the list of them. finish_authentication gets it as const, so a login
// leaves this record as it was.
struct WebauthnCredential {
  Bytes cred_id;
  CredentialPublicKey cred;
  // Has no initial value, unlike the flags below, so code that builds a credential by hand must
  // set it.
  std::uint32_t counter;
  bool backup_eligible = false, backup_state = false;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = WebauthnCredential;
    // The first three must be present. The two flags are defaulted, so a record stored without
    // them still reads, with both false.
    return schema::Fields{schema::members<&T::cred_id, &T::cred, &T::counter>,
                          schema::field<&T::backup_eligible>().defaulted(),
                          schema::field<&T::backup_state>().defaulted()};
  }
};

// The type is already the one WebAuthn uses for public key credentials, so just id needs filling.
// As type comes first, an unnamed initializer would land there and not in id.
struct CredentialDescriptor {
  std::string type = "public-key";
  Bytes id;
  static constexpr auto fields() { return schema::members<&CredentialDescriptor::type, &CredentialDescriptor::id>; }
};

struct PublicKeyCredentialRequestOptions {
  Bytes challenge;
  std::optional<std::uint32_t> timeout;  // in milliseconds
  std::string rp_id;
  // Empty does not mean that no key may answer: by WebAuthn it lets the browser offer any
  // discoverable credential for the site.
  std::vector<CredentialDescriptor> allow_credentials;
  // Must agree with the policy in AuthenticationCeremonyState, which starts from the same value.
  UserVerificationLevel user_verification = UserVerificationLevel::discouraged;

  static constexpr auto fields() {
    using T = PublicKeyCredentialRequestOptions;
    return schema::Fields{schema::members<&T::challenge, &T::timeout>, schema::field<&T::rp_id>().named("rpId"),
                          schema::field<&T::allow_credentials>().named("allowCredentials"),
                          schema::field<&T::user_verification>().named("userVerification")};
  }
};
// The extra level gives {"publicKey": {...}}, the shape that navigator.credentials.get() takes.
struct WebauthnRequest {
  PublicKeyCredentialRequestOptions public_key;
  static constexpr auto fields() {
    return schema::Fields{schema::field<&WebauthnRequest::public_key>().named("publicKey")};
  }
};

// By WebAuthn the signature covers authenticator_data followed by the SHA-256 hash of client_data.
// Both must stay byte for byte as received: client_data is JSON, but parsing and writing it again
// could change the hash.
struct AssertionResponse {
  Bytes authenticator_data, client_data, signature;

  static constexpr auto fields() {
    using T = AssertionResponse;
    return schema::Fields{schema::field<&T::authenticator_data>().named("authenticatorData"),
                          schema::field<&T::client_data>().named("clientDataJSON"), schema::field<&T::signature>()};
  }
};
struct AttestationResponse {
  Bytes attestation, client_data;

  static constexpr auto fields() {
    using T = AttestationResponse;
    return schema::Fields{schema::field<&T::attestation>().named("attestationObject"),
                          schema::field<&T::client_data>().named("clientDataJSON")};
  }
};
// Shared by both second requests, with AttestationResponse for a registration and
// AssertionResponse for a login. In WebAuthn id is the base64url text of rawId, so as Bytes the
// two should hold the same value.
template <class Response>
struct PublicKeyCredential {
  Bytes id, raw_id;
  Response response;
  std::string type;

  static constexpr auto fields() {
    using T = PublicKeyCredential;
    return schema::Fields{schema::field<&T::id>(), schema::field<&T::raw_id>().named("rawId"),
                          schema::members<&T::response, &T::type>};
  }
};

// This site as security keys know it. The settings must outlive it.
class RelyingParty {
 public:
  explicit RelyingParty(const std::optional<WebauthnConfig>& config);  // throws where they can't be used

  // Needs no settings, as the state names nothing of the site; that comes in with
  // creation_options. The same state must then be given to finish_registration, since the answer
  // is bound to its challenge.
  static RegistrationCeremonyState start_registration(std::vector<Bytes> known_credentials);
  std::string creation_options(const RegistrationCeremonyState& state, std::string_view user) const;  // JSON text
  WebauthnCredential finish_registration(const RegistrationCeremonyState& state,
                                         const PublicKeyCredential<AttestationResponse>& answer) const;

  static AuthenticationCeremonyState start_authentication(const std::vector<WebauthnCredential>& credentials);
  WebauthnRequest request_options(const AuthenticationCeremonyState& state) const;
  // Takes one credential and not the whole state, so the caller first has to find the one that the
  // answer names. With no result and only const arguments, a refusal can reach the caller only as
  // an exception.
  void finish_authentication(const Bytes& challenge, const WebauthnCredential& credential,
                             const PublicKeyCredential<AssertionResponse>& answer) const;

 private:
  // WebAuthn puts "webauthn.create" in the client data of a registration and "webauthn.get" in
  // that of a login, so the type keeps an answer to one from serving as an answer to the other.
  void check_client_data(std::string_view json, std::string_view type, const Bytes& challenge) const;
  void check_key_data(std::string_view data) const;

  // Refers to the value inside the optional given to the constructor, so resetting that optional
  // is as bad as destroying it.
  const WebauthnConfig& config_;
};

}  // namespace tfa
