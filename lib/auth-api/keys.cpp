#include "auth-api/keys.hpp"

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

std::string AuthKey::private_key_to_pem() const {
  return to_pem(
      [&](BIO* out) { return PEM_write_bio_PKCS8PrivateKey(out, key_.get(), nullptr, nullptr, 0, nullptr, nullptr); });
}

std::string AuthKey::public_key_to_pem() const {
  return to_pem([&](BIO* out) { return PEM_write_bio_PUBKEY(out, key_.get()); });
}

// Ed25519 takes the data as it is; the others sign its SHA-256.
static const EVP_MD* digest_for(const EVP_PKEY* key) { return EVP_PKEY_is_a(key, "ED25519") ? nullptr : EVP_sha256(); }

std::string AuthKey::sign(std::string_view data) const {
  std::unique_ptr<EVP_MD_CTX, Free> context(EVP_MD_CTX_new());
  if (EVP_DigestSignInit(context.get(), nullptr, digest_for(key_.get()), nullptr, key_.get()) != 1)
    throw openssl_error("could not create private key signer - ");
  std::size_t size = static_cast<std::size_t>(EVP_PKEY_get_size(key_.get()));
  std::string signature(size, '\0');
  if (EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size, bytes(data),
                     data.size()) != 1)
    throw openssl_error("could not sign with private key - ");
  signature.resize(size);
  return signature;
}

bool AuthKey::verify(std::string_view signature, std::string_view data) const {
  std::unique_ptr<EVP_MD_CTX, Free> context(EVP_MD_CTX_new());
  if (EVP_DigestVerifyInit(context.get(), nullptr, digest_for(key_.get()), nullptr, key_.get()) != 1)
    throw openssl_error("failed to create openssl verifier - ");
  int result = EVP_DigestVerify(context.get(), bytes(signature), signature.size(), bytes(data), data.size());
  ERR_clear_error();  // a signature that isn't one is simply wrong
  return result == 1;
}

AuthKeyring load_keyring(bool may_sign) {
  if (may_sign) return {AuthKey::private_key_from_pem(read_key_file(kPrivateKeyFile)), true};
  return {AuthKey::public_key_from_pem(read_key_file(kPublicKeyFile)), false};
}

// Base64 without padding; any other content is the secret itself.
std::string load_csrf_secret() {
  std::string content = read_key_file(kCsrfKeyFile);
  auto decoded = content.ends_with('=') ? std::nullopt : text::from_base64(content);
  return decoded.value_or(content);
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
