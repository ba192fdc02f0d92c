// JSON web keys and tokens, as authorities for certificates and login providers use them.
//   SignedToken token = sign_token(key, fmt::format(R"({{"alg":"{}","url":{}}})", token_algorithm(key), …), payload);
//   if (SignedToken::parse(text).verify({&key, 1})) …
#pragma once
#include <span>

#include "json/value.hpp"
#include "keys/key.hpp"

namespace keys {

// The public half of an RSA or P-256 key, as compact JSON.
std::string public_jwk(const Key& key);
std::string jwk_thumbprint(const Key& key);

// RSA, EC on P-256, P-384 or P-521, Ed25519; members that don't belong to the key itself are not looked at.
Key key_from_jwk(const JsonValue& jwk);

struct SignedToken {
  std::string header, payload, signature;  // base64url each

  static SignedToken parse(std::string_view text);  // "header.payload.signature"

  // Whether one of these keys signed it by the algorithm that the header names. A public key never counts as a shared
  // secret, and a token without signature is never good.
  bool verify(std::span<const Key> keys) const;

  std::string to_json() const;  // with the members "protected", "payload" and "signature"
};

// What sign_token() signs with: ES256, RS256 or HS256.
std::string_view token_algorithm(const Key& key);

// The header is JSON text and must name the algorithm.
SignedToken sign_token(const Key& key, std::string_view header, std::string_view payload);

}  // namespace keys
