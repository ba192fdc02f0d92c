#include "access-control/secret_store.hpp"
#include "auth-api/authenticator.hpp"
#include "sys/password.hpp"

namespace auth_api {
namespace {

access_control::SecretStore& passwords() {
  static access_control::SecretStore store(
      access_control::SecretKind::kPassword, "/etc/quorvex-fleet-console/access/shadow.json",
      "/etc/quorvex-fleet-console/access/shadow.json.lock", sys::get_priv_create_options, sys::get_priv_create_options,
      "no password set");
  return store;
}

class PasswordAuthenticator : public Authenticator {
  void authenticate_user(const std::string& user, const Secret& password, const ClientIp&) override {
    passwords().verify(user, password.reveal());
  }
  PasswordChange prepare_password(const std::string& user, const Secret& password, const ClientIp&) override {
    return [user, hash = sys::hash_password_yescrypt(password.reveal())](config::Change& change) {
      passwords().set(change, user, hash);
    };
  }
  void remove_password(config::Change& change, const std::string& user) override { passwords().remove(change, user); }
};

}  // namespace

std::unique_ptr<Authenticator> password_authenticator() { return std::make_unique<PasswordAuthenticator>(); }

}  // namespace auth_api
