// The keys behind logins: a key pair that tickets are signed with, and a secret for CSRF prevention tokens. The setup
// of the privileged daemon makes their files; whoever replaces one must restart the daemons.
#pragma once
#include <memory>
#include <openssl/types.h>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace auth_api {

class AuthKey {
 public:
  // Ed25519, RSA or EC, as PEM.
  static AuthKey private_key_from_pem(std::string_view pem);
  static AuthKey public_key_from_pem(std::string_view pem);
  static AuthKey generate_ed25519();
  // Both sides of an HMAC know the same secret.
  static AuthKey hmac_key(std::string_view secret);

  std::string private_key_to_pem() const;  // PKCS#8
  std::string public_key_to_pem() const;
  std::string hmac_secret() const;

  // An Ed25519 key takes the data as it is, without a digest.
  std::string sign(std::string_view data, const char* digest = "SHA2-256") const;
  bool verify(std::string_view signature, std::string_view data, const char* digest = "SHA2-256") const;

 private:
  explicit AuthKey(EVP_PKEY* key);
  std::shared_ptr<EVP_PKEY> key_;
};

// What a process can do with tickets: the privileged daemon signs them, all others only verify.
struct AuthKeyring {
  std::optional<AuthKey> signing_key;  // verifies too
  std::vector<AuthKey> verification_keys;

  std::string sign(std::string_view data) const;
  bool verify(std::string_view signature, std::string_view data) const;
};

inline constexpr const char* kPrivateKeyFile = "/etc/quorvex-fleet-console/auth/authkey.key";
inline constexpr const char* kPublicKeyFile = "/etc/quorvex-fleet-console/auth/authkey.pub";
inline constexpr const char* kCsrfKeyFile = "/etc/quorvex-fleet-console/auth/csrf.key";

AuthKeyring load_keyring(bool may_sign);
AuthKey load_csrf_secret();

// Makes the files that don't exist yet.
void generate_auth_key();
void generate_csrf_key();

}  // namespace auth_api
