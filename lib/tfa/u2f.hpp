// U2F, the older way of security keys. Browsers no longer offer it; keys that were registered by it stay in use.
#pragma once
#include "schema/text_members.hpp"

namespace tfa {

struct U2fConfig {
  std::string appid;  // what the keys belong to
  std::optional<std::string> origin;

  static constexpr auto fields() { return schema::members<&U2fConfig::appid, &U2fConfig::origin>; }
};

struct RegisteredKey {
  schema::Base64Url key_handle;
  std::string version;

  static constexpr auto fields() {
    return schema::Fields{schema::field<&RegisteredKey::key_handle>().named("keyHandle"),
                          schema::field<&RegisteredKey::version>()};
  }
};

struct Registration {
  RegisteredKey key;
  schema::Base64 public_key;
  schema::Base64 certificate;  // may be empty

  static constexpr auto fields() {
    return schema::Fields{schema::members<&Registration::key, &Registration::public_key>,
                          schema::field<&Registration::certificate>().defaulted().unless_empty()};
  }
};

inline constexpr std::string_view kU2fVersion = "U2F_V2";

struct AuthChallenge {
  std::string challenge, app_id;
  std::string version{kU2fVersion};

  static constexpr auto fields() {
    using T = AuthChallenge;
    return schema::Fields{schema::field<&T::challenge>(), schema::field<&T::app_id>().named("appId"),
                          schema::field<&T::version>()};
  }
  bool operator==(const AuthChallenge& other) const { return challenge == other.challenge && app_id == other.app_id; }
};

// What the browser sends, read from JSON.
struct AuthResponse {
  schema::Base64Url key_handle;
  std::string client_data, signature_data;

  static constexpr auto fields() {
    using T = AuthResponse;
    return schema::Fields{schema::field<&T::key_handle>().named("keyHandle"),
                          schema::field<&T::client_data>().named("clientData"),
                          schema::field<&T::signature_data>().named("signatureData")};
  }
};

std::string random_challenge();

// The request that a browser needs to register a key, as JSON text, and the check of its answer to this text.
std::string u2f_registration_request(const U2fConfig& config);
Registration check_u2f_registration(const U2fConfig& config, std::string_view request, std::string_view response);

// Throws unless the key signed the challenge, touched by somebody.
void check_u2f_answer(const U2fConfig& config, const Registration& key, std::string_view challenge,
                      const AuthResponse& response);

}  // namespace tfa
