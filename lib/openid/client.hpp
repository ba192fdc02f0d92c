// A login at an OpenID Connect provider, by the authorization code flow:
//   const OpenIdClient client = co_await discover_realm_client(realm, redirect_url);
//   std::string url = client.authorization_url(state);    the browser goes there and comes back with a code
//   JsonValue claims = co_await client.verify_authorization_code(code, state);
#pragma once
#include "async/async.hpp"
#include "json/value.hpp"
#include "keys/signed_token.hpp"
#include "openid/login_state.hpp"
#include "zek-api-types/realms.hpp"

namespace openid {

struct ProviderMetadata {
  std::string issuer, authorization_endpoint, jwks_uri;
  std::vector<std::string> response_types_supported, subject_types_supported, id_token_signing_alg_values_supported;
  std::optional<std::string> token_endpoint, userinfo_endpoint;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using T = ProviderMetadata;
    return schema::members<&T::issuer, &T::authorization_endpoint, &T::jwks_uri, &T::response_types_supported,
                           &T::subject_types_supported, &T::id_token_signing_alg_values_supported, &T::token_endpoint,
                           &T::userinfo_endpoint>;
  }
};

class OpenIdClient {
 public:
  OpenIdClient(zek::OpenIdRealmConfig realm, std::string redirect_url, ProviderMetadata provider, JsonValue keys);

  std::string authorization_url(const LoginState& state) const;

  // What the provider says about the user who logged in there, as one object.
  Async<JsonValue> verify_authorization_code(std::string code, LoginState state) const;

 private:
  struct TokenAnswer;

  Async<TokenAnswer> exchange_code(std::string code, std::string verifier) const;
  JsonValue verify_id_token(const std::string& token, const std::string& nonce) const;
  bool is_signed(const keys::SignedToken& token) const;
  Async<JsonValue> fetch_user_info(std::string access_token, std::string subject) const;

  zek::OpenIdRealmConfig realm_;
  std::string redirect_url_;
  ProviderMetadata provider_;
  JsonValue keys_;
};

// Asks the provider for its addresses and keys.
Async<OpenIdClient> discover_realm_client(zek::OpenIdRealmConfig realm, std::string redirect_url);

}  // namespace openid
