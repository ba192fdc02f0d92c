/*
 * Makes, loads and uses the keys for logins. The generating functions leave existing files alone,
 * so they can run at each setup. They look at whether a file exists and not at its owner, so
 * `remove_foreign_keys()` has to run before them if foreign keys are to be replaced.
 */
#include "auth-api/keys.hpp"

#include <algorithm>
#include <filesystem>
#include <sys/stat.h>

#include "sys/file.hpp"
#include "sys/random.hpp"
#include "sys/read.hpp"
#include "text/base64.hpp"
#include "text/error.hpp"

namespace auth_api {

namespace fs = std::filesystem;

using keys::Key;

namespace {

std::string read_key_file(const char* path) {
  try {
    return sys::read_file(path, sys::Writer::kRoot);
  } catch (const Error& error) {
    throw Error("unable to read {} - {}", path, error.message());
  }
}

}  // namespace

std::string AuthKeyring::sign(std::string_view data) const {
  if (!signing_key) throw Error("no private key available for signing");
  return signing_key->sign(data);
}

bool AuthKeyring::verify(std::string_view signature, std::string_view data) const {
  auto accepts = [&](const Key& key) { return key.verify(signature, data); };
  return (signing_key && accepts(*signing_key)) || std::ranges::any_of(verification_keys, accepts);
}

AuthKeyring load_keyring(bool may_sign) {
  // The private key verifies too, so a signing process doesn't read the public file.
  if (may_sign) return {.signing_key = Key::private_key_from_pem(read_key_file(kPrivateKeyFile))};
  return {.verification_keys = {Key::public_key_from_pem(read_key_file(kPublicKeyFile))}};
}

// Base64 without padding; any other content is the secret itself.
Key load_csrf_secret() {
  std::string content = read_key_file(kCsrfKeyFile);
  // Text that ends with '=' isn't decoded but used as it stands, and so is text that fails to
  // decode.
  auto decoded = content.ends_with('=') ? std::nullopt : text::from_base64(content);
  return Key::hmac(decoded.value_or(content));
}

void remove_foreign_keys() {
  for (const char* path : {kPrivateKeyFile, kPublicKeyFile, kCsrfKeyFile}) {
    struct stat status;
    // lstat() looks at the path itself, so a symbolic link that another user made goes too, even
    // if it points to a file of root. A missing file is skipped.
    if (lstat(path, &status) == 0 && status.st_uid != 0) fs::remove(path);
  }
}

void generate_auth_key() {
  // One file without the other is no use, so then both are made anew.
  if (fs::exists(kPrivateKeyFile) && fs::exists(kPublicKeyFile)) return;
  Key key = Key::generate_ed25519();
  sys::CreateOptions for_api = sys::get_priv_api_readable_create_options();
  // Half of an old pair must never stay beside half of the new one: both files would exist, and nothing would verify.
  fs::remove(kPrivateKeyFile);
  fs::remove(kPublicKeyFile);
  // Should this break off before the second file is written, the next call finds one missing and
  // starts over.
  sys::replace_file_atomically(kPrivateKeyFile, key.private_key_to_pem(), sys::get_priv_create_options(), true);
  sys::replace_file_atomically(kPublicKeyFile, key.public_key_to_pem(), for_api, true);
}

void generate_csrf_key() {
  if (std::filesystem::exists(kCsrfKeyFile)) return;
  std::string secret = text::to_base64(sys::random_bytes(64));
  sys::replace_file_atomically(kCsrfKeyFile, secret, sys::get_priv_api_readable_create_options(), true);
}

}  // namespace auth_api
