/*
 * Makes yescrypt hashes under a fresh salt, and checks a password by hashing it again under the
 * stored hash and comparing both texts. Making and checking share one helper, which turns a failed
 * crypt_r into an Error, so that a broken stored hash reads differently from a wrong password.
 */
#include "sys/password.hpp"

#include <crypt.h>
#include <memory>
#include <openssl/crypto.h>

#include "sys/blocking.hpp"
#include "sys/random.hpp"
#include "text/error.hpp"

namespace sys {

// The hash holds method, cost and salt, and so serves as the setting of another one.
static std::string crypt_password(std::string_view password, const std::string& setting) {
  about_to_do(Duty::kPasswords, "hashing", "a password");
  // Too large for a small thread's stack. make_unique also zeroes it, as crypt_r wants it at its
  // first use.
  auto work = std::make_unique<crypt_data>();
  std::string input(password.substr(0, CRYPT_MAX_PASSPHRASE_SIZE - 1));
  const char* hash = crypt_r(input.c_str(), setting.c_str(), work.get());
  OPENSSL_cleanse(input.data(), input.size());
  if (!hash) throw Error("internal error: crypt_r returned null pointer");
  // Some versions of crypt report failure by a text that starts with '*' instead of by null.
  if (hash[0] == '*') throw Error("internal error: crypt_r returned invalid hash");
  return hash;
}

std::string hash_password_yescrypt(std::string_view password) {
  std::string salt = random_bytes(32);
  char setting[CRYPT_GENSALT_OUTPUT_SIZE] = {};
  if (!crypt_gensalt_rn("$y$", 5, salt.data(), static_cast<int>(salt.size()), setting, sizeof setting))
    throw Error("internal error: crypt_gensalt_rn returned a null pointer");
  return crypt_password(password, setting);
}

void verify_crypt_password(std::string_view password, const std::string& hash) {
  if (!equal_secrets(crypt_password(password, hash), hash)) throw Error("invalid credentials");
}

bool equal_secrets(std::string_view a, std::string_view b) {
  // The sizes come first because CRYPTO_memcmp reads a.size() bytes from both.
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace sys
