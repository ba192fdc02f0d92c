#include "auth-api/keys.hpp"

#include <algorithm>
#include <filesystem>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

#include "sys/file.hpp"
#include "sys/password.hpp"
#include "sys/read.hpp"
#include "text/base64.hpp"
#include "text/error.hpp"

namespace auth_api {
namespace {

Error openssl_error(std::string_view what) {
  char text[256] = "unknown error";
  if (unsigned long code = ERR_get_error()) ERR_error_string_n(code, text, sizeof text);
  ERR_clear_error();
  return Error("{}{}", what, text);
}

struct Free {
  void operator()(BIO* bio) const { BIO_free(bio); }
  void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
};

std::string to_pem(auto write) {
  std::unique_ptr<BIO, Free> out(BIO_new(BIO_s_mem()));
  if (!write(out.get())) throw openssl_error("failed to write key as PEM - ");
  char* text = nullptr;
  long size = BIO_get_mem_data(out.get(), &text);
  return {text, static_cast<std::size_t>(size)};
}

const unsigned char* bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned char* writable_bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string read_key_file(const char* path) {
  try {
    return sys::read_file(path);
  } catch (const Error& error) {
    throw Error("unable to read {} - {}", path, error.message());
  }
}

}  // namespace

AuthKey::AuthKey(EVP_PKEY* key) : key_(key, EVP_PKEY_free) {}

AuthKey AuthKey::private_key_from_pem(std::string_view pem) {
  std::unique_ptr<BIO, Free> in(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  EVP_PKEY* key = PEM_read_bio_PrivateKey(in.get(), nullptr, nullptr, nullptr);
  if (!key) throw openssl_error("failed to decode private key from PEM - ");
  return AuthKey(key);
}

AuthKey AuthKey::public_key_from_pem(std::string_view pem) {
  std::unique_ptr<BIO, Free> in(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  EVP_PKEY* key = PEM_read_bio_PUBKEY(in.get(), nullptr, nullptr, nullptr);
  if (!key) throw openssl_error("failed to decode public key from PEM - ");
  return AuthKey(key);
}

AuthKey AuthKey::generate_ed25519() {
  EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519");
  if (!key) throw openssl_error("failed to generate key - ");
  return AuthKey(key);
}

AuthKey AuthKey::hmac_key(std::string_view secret) {
  // Anybody could sign with an empty one.
  if (secret.empty()) throw Error("failed to create hmac key from bytes - the secret is empty");
  EVP_PKEY* key = EVP_PKEY_new_raw_private_key(EVP_PKEY_HMAC, nullptr, bytes(secret), secret.size());
  if (!key) throw openssl_error("failed to create hmac key from bytes - ");
  return AuthKey(key);
}

std::string AuthKey::private_key_to_pem() const {
  return to_pem(
      [&](BIO* out) { return PEM_write_bio_PKCS8PrivateKey(out, key_.get(), nullptr, nullptr, 0, nullptr, nullptr); });
}

std::string AuthKey::public_key_to_pem() const {
  return to_pem([&](BIO* out) { return PEM_write_bio_PUBKEY(out, key_.get()); });
}

std::string AuthKey::hmac_secret() const {
  std::size_t size = 0;
  std::string secret;
  if (EVP_PKEY_get_raw_private_key(key_.get(), nullptr, &size) == 1) secret.resize(size);
  if (EVP_PKEY_get_raw_private_key(key_.get(), writable_bytes(secret), &size) != 1)
    throw openssl_error("could not get raw bytes of HMAC key - ");
  return secret;
}

static const char* digest_for(const EVP_PKEY* key, const char* wanted) {
  return EVP_PKEY_is_a(key, "ED25519") ? nullptr : wanted;
}

std::string AuthKey::sign(std::string_view data, const char* digest) const {
  std::unique_ptr<EVP_MD_CTX, Free> context(EVP_MD_CTX_new());
  if (EVP_DigestSignInit_ex(context.get(), nullptr, digest_for(key_.get(), digest), nullptr, nullptr, key_.get(),
                            nullptr) != 1)
    throw openssl_error("could not create private key signer - ");
  std::size_t size = 0;
  std::string signature;
  if (EVP_DigestSign(context.get(), nullptr, &size, bytes(data), data.size()) == 1) signature.resize(size);
  if (EVP_DigestSign(context.get(), writable_bytes(signature), &size, bytes(data), data.size()) != 1)
    throw openssl_error("could not sign with private key - ");
  signature.resize(size);
  return signature;
}

bool AuthKey::verify(std::string_view signature, std::string_view data, const char* digest) const {
  if (EVP_PKEY_is_a(key_.get(), "HMAC")) return sys::equal_secrets(signature, sign(data, digest));
  std::unique_ptr<EVP_MD_CTX, Free> context(EVP_MD_CTX_new());
  if (EVP_DigestVerifyInit_ex(context.get(), nullptr, digest_for(key_.get(), digest), nullptr, nullptr, key_.get(),
                              nullptr) != 1)
    throw openssl_error("failed to create openssl verifier - ");
  int result = EVP_DigestVerify(context.get(), bytes(signature), signature.size(), bytes(data), data.size());
  ERR_clear_error();  // a signature that isn't one is simply wrong
  return result == 1;
}

std::string AuthKeyring::sign(std::string_view data) const {
  if (!signing_key) throw Error("no private key available for signing");
  return signing_key->sign(data);
}

bool AuthKeyring::verify(std::string_view signature, std::string_view data) const {
  auto accepts = [&](const AuthKey& key) { return key.verify(signature, data); };
  return (signing_key && accepts(*signing_key)) || std::ranges::any_of(verification_keys, accepts);
}

AuthKeyring load_keyring(bool may_sign) {
  if (may_sign) return {.signing_key = AuthKey::private_key_from_pem(read_key_file(kPrivateKeyFile))};
  return {.verification_keys = {AuthKey::public_key_from_pem(read_key_file(kPublicKeyFile))}};
}

// Base64 without padding; any other content is the secret itself.
AuthKey load_csrf_secret() {
  std::string content = read_key_file(kCsrfKeyFile);
  auto decoded = content.ends_with('=') ? std::nullopt : text::from_base64(content);
  return AuthKey::hmac_key(decoded.value_or(content));
}

void generate_auth_key() {
  namespace fs = std::filesystem;
  if (fs::exists(kPrivateKeyFile) && fs::exists(kPublicKeyFile)) return;
  AuthKey key = AuthKey::generate_ed25519();
  sys::CreateOptions for_api = sys::get_priv_api_readable_create_options();
  // Half of an old pair must never stay beside half of the new one: both files would exist, and nothing would verify.
  fs::remove(kPrivateKeyFile);
  fs::remove(kPublicKeyFile);
  sys::replace_file_atomically(kPrivateKeyFile, key.private_key_to_pem(), sys::get_priv_create_options(), true);
  sys::replace_file_atomically(kPublicKeyFile, key.public_key_to_pem(), for_api, true);
}

void generate_csrf_key() {
  if (std::filesystem::exists(kCsrfKeyFile)) return;
  std::string secret = text::to_base64(sys::random_byte_vec(64));
  sys::replace_file_atomically(kCsrfKeyFile, secret, sys::get_priv_api_readable_create_options(), true);
}

}  // namespace auth_api
