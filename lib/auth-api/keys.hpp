// The keys behind logins: a key pair that tickets are signed with, and a secret for CSRF prevention tokens. The setup
// of the privileged daemon makes their files. Running daemons take up others that are put in their place.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "keys/key.hpp"

namespace auth_api {

// What a process can do with tickets: the privileged daemon signs them, all others only verify.
struct AuthKeyring {
  std::optional<keys::Key> signing_key;  // verifies too
  std::vector<keys::Key> verification_keys;

  std::string sign(std::string_view data) const;
  bool verify(std::string_view signature, std::string_view data) const;
};

inline constexpr const char* kPrivateKeyFile = "/etc/quorvex-fleet-console/auth/authkey.key";
inline constexpr const char* kPublicKeyFile = "/etc/quorvex-fleet-console/auth/authkey.pub";
inline constexpr const char* kCsrfKeyFile = "/etc/quorvex-fleet-console/auth/csrf.key";

AuthKeyring load_keyring(bool may_sign);
keys::Key load_csrf_secret();

// Whoever else owns the file of a key may know or have made it.
void remove_foreign_keys();

// Makes the files that don't exist yet.
void generate_auth_key();
void generate_csrf_key();

}  // namespace auth_api
