/*
 * Checks passwords against the program's own secret store and puts new ones there as hashes,
 * within a configuration change.
 */
#include "access-control/secret_store.hpp"
#include "auth-api/authenticator.hpp"
#include "sys/password.hpp"

namespace auth_api {
namespace {

using access_control::passwords;

class PasswordAuthenticator : public Authenticator {
  void authenticate_user(const std::string& user, const Secret& password, const ClientIp&) override {
    passwords().verify(user, password.reveal());
  }
  PasswordChange prepare_password(const std::string& user, const Secret& password, const ClientIp&) override {
    // The slow hashing is done before the closure is returned, which then holds the hash and not
    // the password.
    return [user, hash = sys::hash_password_yescrypt(password.reveal())](config::Change& change) {
      passwords().set(change, user, hash);
    };
  }
};

}  // namespace

std::unique_ptr<Authenticator> password_authenticator() { return std::make_unique<PasswordAuthenticator>(); }

}  // namespace auth_api
