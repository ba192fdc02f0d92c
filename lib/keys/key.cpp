#include "keys/key.hpp"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include "keys/openssl.hpp"
#include "sys/password.hpp"
#include "text/error.hpp"

namespace keys {
namespace {

// Where none is given, OpenSSL asks for a password on the terminal.
char no_password[] = "";

// From the parameters that `add` puts in.
EVP_PKEY* make_public_key(const char* kind, auto add) {
  const Owned<OSSL_PARAM_BLD> builder(OSSL_PARAM_BLD_new());
  const Owned<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, kind, nullptr));
  if (!builder || !context || !add(builder.get())) return nullptr;
  const Owned<OSSL_PARAM> parameters(OSSL_PARAM_BLD_to_param(builder.get()));
  EVP_PKEY* key = nullptr;
  if (!parameters || EVP_PKEY_fromdata_init(context.get()) != 1 ||
      EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_PUBLIC_KEY, parameters.get()) != 1)
    return nullptr;
  return key;
}

Owned<BIGNUM> number(std::string_view text) {
  return Owned<BIGNUM>(BN_bin2bn(bytes(text), static_cast<int>(text.size()), nullptr));
}

// Prepares a context with EVP_DigestSignInit_ex or EVP_DigestVerifyInit_ex.
Owned<EVP_MD_CTX> prepare(auto init, const Key& key, Scheme scheme, std::string_view failure) {
  Owned<EVP_MD_CTX> context(EVP_MD_CTX_new());
  EVP_PKEY_CTX* details = nullptr;
  const char* digest = key.is("ED25519") ? nullptr : scheme.digest;
  require(init(context.get(), &details, digest, nullptr, nullptr, key.get(), nullptr) == 1, failure);
  if (scheme.pss)
    require(EVP_PKEY_CTX_set_rsa_padding(details, RSA_PKCS1_PSS_PADDING) == 1 &&
                EVP_PKEY_CTX_set_rsa_pss_saltlen(details, RSA_PSS_SALTLEN_DIGEST) == 1,
            failure);
  return context;
}

}  // namespace

Key::Key(EVP_PKEY* key) : key_(key, EVP_PKEY_free) {}

Key Key::private_key_from_pem(std::string_view pem) {
  EVP_PKEY* key = PEM_read_bio_PrivateKey(read_from(pem).get(), nullptr, nullptr, no_password);
  require(key, "failed to decode private key from PEM");
  return Key(key);
}

Key Key::public_key_from_pem(std::string_view pem) {
  EVP_PKEY* key = PEM_read_bio_PUBKEY(read_from(pem).get(), nullptr, nullptr, no_password);
  require(key, "failed to decode public key from PEM");
  return Key(key);
}

Key Key::generate_ed25519() {
  EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519");
  require(key, "failed to generate key");
  return Key(key);
}

Key Key::generate_p256() {
  EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256");
  require(key, "failed to generate EC key");
  return Key(key);
}

Key Key::generate_rsa(std::size_t bits) {
  EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", bits);
  require(key, "failed to generate RSA key");
  return Key(key);
}

Key Key::ed25519(std::string_view bytes) {
  EVP_PKEY* key = EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, keys::bytes(bytes), bytes.size());
  require(key, "failed to read Ed25519 key");
  return Key(key);
}

Key Key::ec(const char* curve, std::string_view point) {
  EVP_PKEY* key = make_public_key("EC", [&](OSSL_PARAM_BLD* parameters) {
    return OSSL_PARAM_BLD_push_utf8_string(parameters, OSSL_PKEY_PARAM_GROUP_NAME, curve, 0) &&
           OSSL_PARAM_BLD_push_octet_string(parameters, OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size());
  });
  require(key, "failed to read EC key");
  return Key(key);
}

Key Key::rsa(std::string_view modulus, std::string_view exponent) {
  const Owned<BIGNUM> n = number(modulus), e = number(exponent);
  EVP_PKEY* key = make_public_key("RSA", [&](OSSL_PARAM_BLD* parameters) {
    return OSSL_PARAM_BLD_push_BN(parameters, OSSL_PKEY_PARAM_RSA_N, n.get()) &&
           OSSL_PARAM_BLD_push_BN(parameters, OSSL_PKEY_PARAM_RSA_E, e.get());
  });
  require(key, "failed to read RSA key");
  return Key(key);
}

Key Key::take_certificate(std::string_view& bytes) {
  const unsigned char* position = keys::bytes(bytes);
  const Owned<X509> certificate(d2i_X509(nullptr, &position, static_cast<long>(bytes.size())));
  require(certificate != nullptr, "error decoding X509 certificate");
  bytes.remove_prefix(static_cast<std::size_t>(position - keys::bytes(bytes)));
  EVP_PKEY* key = X509_get_pubkey(certificate.get());
  require(key, "failed to get public key from certificate");
  return Key(key);
}

Key Key::hmac(std::string_view secret) {
  // Anybody could sign with an empty one.
  if (secret.empty()) throw Error("failed to create hmac key from bytes - the secret is empty");
  EVP_PKEY* key = EVP_PKEY_new_raw_private_key(EVP_PKEY_HMAC, nullptr, bytes(secret), secret.size());
  require(key, "failed to create hmac key from bytes");
  return Key(key);
}

std::string Key::private_key_to_pem() const {
  return written(
      [&](BIO* out) { return PEM_write_bio_PKCS8PrivateKey(out, get(), nullptr, nullptr, 0, nullptr, nullptr); },
      "failed to format private key as PEM pkcs8");
}

std::string Key::public_key_to_pem() const {
  return written([&](BIO* out) { return PEM_write_bio_PUBKEY(out, get()); }, "failed to write key as PEM");
}

std::string Key::hmac_secret() const {
  std::size_t size = 0;
  std::string secret;
  if (EVP_PKEY_get_raw_private_key(get(), nullptr, &size) == 1) secret.resize(size);
  require(EVP_PKEY_get_raw_private_key(get(), writable_bytes(secret), &size) == 1,
          "could not get raw bytes of HMAC key");
  return secret;
}

std::string Key::sign(std::string_view data, Scheme scheme) const {
  const auto context = prepare(EVP_DigestSignInit_ex, *this, scheme, "could not create private key signer");
  std::size_t size = 0;
  std::string signature;
  if (EVP_DigestSign(context.get(), nullptr, &size, bytes(data), data.size()) == 1) signature.resize(size);
  require(EVP_DigestSign(context.get(), writable_bytes(signature), &size, bytes(data), data.size()) == 1,
          "could not sign with private key");
  signature.resize(size);
  return signature;
}

bool Key::verify(std::string_view signature, std::string_view data, Scheme scheme) const {
  if (is("HMAC")) return sys::equal_secrets(signature, sign(data, scheme));
  const auto context = prepare(EVP_DigestVerifyInit_ex, *this, scheme, "failed to create openssl verifier");
  const int result = EVP_DigestVerify(context.get(), bytes(signature), signature.size(), bytes(data), data.size());
  ERR_clear_error();  // a signature that isn't one is simply wrong
  return result == 1;
}

bool Key::is(const char* kind) const { return EVP_PKEY_is_a(get(), kind) == 1; }

}  // namespace keys
