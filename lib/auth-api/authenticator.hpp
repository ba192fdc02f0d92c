// Where the passwords of one realm's users are kept and checked.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "schema/secret.hpp"

namespace auth_api {

using schema::Secret;
using ClientIp = std::optional<std::string>;

// Users are named without their realm. All this blocks: coroutines check passwords within async::checking_password(),
// or within async::asking_server() where that is needed.
class Authenticator {
 public:
  virtual ~Authenticator() = default;

  // Whether a password is checked by another machine, which may be silent for long.
  virtual bool asks_server() const { return false; }

  virtual void authenticate_user(const std::string& user, const Secret& password, const ClientIp& client) = 0;
  virtual void store_password(const std::string& user, const Secret& password, const ClientIp& client) = 0;
  virtual void remove_password(const std::string& user) = 0;
};

// The users of this host.
std::unique_ptr<Authenticator> pam_authenticator();

// Users that only this system knows, with the hashes of their passwords in shadow.json.
std::unique_ptr<Authenticator> password_authenticator();

}  // namespace auth_api
