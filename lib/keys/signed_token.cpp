#include "keys/signed_token.hpp"

#include <algorithm>
#include <openssl/core_names.h>

#include "json/reader.hpp"
#include "json/writer.hpp"
#include "keys/openssl.hpp"
#include "sys/digest.hpp"
#include "text/base64.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace keys {
namespace {

struct Algorithm {
  std::string_view name;
  const char* key;
  Scheme scheme;
  int number_size = 0;  // of EC signatures, which are two numbers of this many bytes
};
constexpr Algorithm kAlgorithms[] = {{"RS256", "RSA", {"SHA2-256"}},
                                     {"RS384", "RSA", {"SHA2-384"}},
                                     {"RS512", "RSA", {"SHA2-512"}},
                                     {"PS256", "RSA", {"SHA2-256", true}},
                                     {"PS384", "RSA", {"SHA2-384", true}},
                                     {"PS512", "RSA", {"SHA2-512", true}},
                                     {"ES256", "EC", {"SHA2-256"}, 32},
                                     {"ES384", "EC", {"SHA2-384"}, 48},
                                     {"ES512", "EC", {"SHA2-512"}, 66},
                                     {"HS256", "HMAC", {"SHA2-256"}},
                                     {"HS384", "HMAC", {"SHA2-384"}},
                                     {"HS512", "HMAC", {"SHA2-512"}},
                                     {"EdDSA", "ED25519", {}}};

struct Curve {
  std::string_view name;
  const char* openssl_name;
  std::size_t number_size;
};
constexpr Curve kCurves[] = {{"P-256", "prime256v1", 32}, {"P-384", "secp384r1", 48}, {"P-521", "secp521r1", 66}};

std::string number_text(const Key& key, const char* name, int size = 0) {
  BIGNUM* taken = nullptr;
  EVP_PKEY_get_bn_param(key.get(), name, &taken);
  const Owned<BIGNUM> number(taken);
  require(number != nullptr, "unable to read key");
  std::string text(static_cast<std::size_t>(std::max(size, BN_num_bytes(number.get()))), '\0');
  BN_bn2binpad(number.get(), writable_bytes(text), static_cast<int>(text.size()));
  return text::to_base64_url(text);
}

bool on_p256(const Key& key) {
  std::array<char, 80> name{};
  return EVP_PKEY_get_group_name(key.get(), name.data(), name.size(), nullptr) == 1 &&
         std::string_view(name.data()) == kCurves[0].openssl_name;
}

// Our own pairs of keys are RSA, or EC on one curve.
void check_kind(const Key& key) {
  if (key.is("RSA")) return;
  if (!key.is("EC")) throw Error("unsupported key type");
  if (!on_p256(key)) throw Error("unsupported EC group");
}

// Tokens have the two numbers of an EC signature one behind the other, OpenSSL has them in DER.
std::string numbers_from_der(std::string_view der, int size) {
  const unsigned char* position = bytes(der);
  const Owned<ECDSA_SIG> signature(d2i_ECDSA_SIG(nullptr, &position, static_cast<long>(der.size())));
  std::string numbers(static_cast<std::size_t>(size) * 2, '\0');
  require(signature && BN_bn2binpad(ECDSA_SIG_get0_r(signature.get()), writable_bytes(numbers), size) == size &&
              BN_bn2binpad(ECDSA_SIG_get0_s(signature.get()), writable_bytes(numbers) + size, size) == size,
          "could not sign with private key");
  return numbers;
}

std::string der_from_numbers(std::string_view numbers) {
  const auto size = static_cast<int>(numbers.size() / 2);
  const Owned<ECDSA_SIG> signature(ECDSA_SIG_new());
  require(ECDSA_SIG_set0(signature.get(), BN_bin2bn(bytes(numbers), size, nullptr),
                         BN_bin2bn(bytes(numbers) + size, size, nullptr)) == 1,
          "unable to read signature");
  unsigned char* der = nullptr;
  const int length = i2d_ECDSA_SIG(signature.get(), &der);
  const Owned<unsigned char> owned(der);
  require(length > 0, "unable to read signature");
  return {reinterpret_cast<char*>(der), static_cast<std::size_t>(length)};
}

std::string decoded(std::string_view what, std::string_view text) {
  auto bytes = text::from_base64_url(text);
  if (!bytes) throw Error("invalid base64 in {}", what);
  return std::move(*bytes);
}

std::string member(const JsonValue& object, const char* name) {
  const auto found = object.is_object() ? object.find(name) : object.end();
  if (found == object.end() || !found->is_string()) throw Error("key or token without '{}'", name);
  return found->get<std::string>();
}

std::string number(const JsonValue& jwk, const char* name) { return decoded("JSON web key", member(jwk, name)); }

}  // namespace

std::string public_jwk(const Key& key) {
  check_kind(key);
  if (key.is("RSA"))
    return fmt::format(R"({{"kty":"RSA","e":"{}","n":"{}"}})", number_text(key, OSSL_PKEY_PARAM_RSA_E),
                       number_text(key, OSSL_PKEY_PARAM_RSA_N));
  return fmt::format(R"({{"kty":"EC","crv":"P-256","x":"{}","y":"{}"}})",
                     number_text(key, OSSL_PKEY_PARAM_EC_PUB_X, 32), number_text(key, OSSL_PKEY_PARAM_EC_PUB_Y, 32));
}

std::string jwk_thumbprint(const Key& key) {
  return text::to_base64_url(sys::sha256(json::to_text(json::parse(public_jwk(key)))));  // members sorted by name
}

Key key_from_jwk(const JsonValue& jwk) {
  const std::string kind = member(jwk, "kty");
  if (kind == "RSA") return Key::rsa(number(jwk, "n"), number(jwk, "e"));
  if (kind == "OKP" && member(jwk, "crv") == "Ed25519") return Key::ed25519(number(jwk, "x"));
  if (kind != "EC") throw Error("unsupported key type");
  const auto curve = std::ranges::find(kCurves, member(jwk, "crv"), &Curve::name);
  if (curve == std::end(kCurves)) throw Error("unsupported EC group");
  const std::string x = number(jwk, "x"), y = number(jwk, "y");
  if (x.size() != curve->number_size || y.size() != curve->number_size) throw Error("bad point in JSON web key");
  return Key::ec(curve->openssl_name, '\x04' + x + y);
}

SignedToken SignedToken::parse(std::string_view text) {
  const auto parts = text::split(text, '.');
  if (parts.size() != 3) throw Error("a signed token has three parts");
  return {std::string(parts[0]), std::string(parts[1]), std::string(parts[2])};
}

bool SignedToken::verify(std::span<const Key> keys) const {
  const JsonValue head = json::parse(decoded("token", header));
  const auto algorithm = std::ranges::find(kAlgorithms, member(head, "alg"), &Algorithm::name);
  if (algorithm == std::end(kAlgorithms) || head.contains("crit")) return false;
  const int size = algorithm->number_size;
  std::string bytes = decoded("token", signature);
  if (size) {
    if (std::cmp_not_equal(bytes.size(), 2 * size)) return false;
    bytes = der_from_numbers(bytes);
  }
  const std::string signed_text = header + "." + payload;
  return std::ranges::any_of(keys, [&](const Key& key) {
    if (!key.is(algorithm->key) || (size && (EVP_PKEY_get_bits(key.get()) + 7) / 8 != size)) return false;
    return key.verify(bytes, signed_text, algorithm->scheme);
  });
}

std::string SignedToken::to_json() const {
  return fmt::format(R"({{"protected":"{}","payload":"{}","signature":"{}"}})", header, payload, signature);
}

std::string_view token_algorithm(const Key& key) {
  if (key.is("HMAC")) return "HS256";
  check_kind(key);
  return key.is("RSA") ? "RS256" : "ES256";
}

SignedToken sign_token(const Key& key, std::string_view header, std::string_view payload) {
  SignedToken token{text::to_base64_url(header), text::to_base64_url(payload), ""};
  std::string signature = key.sign(token.header + "." + token.payload);
  if (key.is("EC")) signature = numbers_from_der(signature, 32);
  token.signature = text::to_base64_url(signature);
  return token;
}

}  // namespace keys
