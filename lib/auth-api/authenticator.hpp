// Where the passwords of one realm's users are kept and checked.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "async/party.hpp"
#include "async/semaphore.hpp"
#include "config/change.hpp"
#include "schema/secret.hpp"

namespace auth_api {

using schema::Secret;
using ClientIp = std::optional<std::string>;
using PasswordChange = std::function<void(config::Change&)>;

// Users are named without their realm. All this blocks, and is only called on the threads that run_on_realm() chooses.
class Authenticator {
 public:
  virtual ~Authenticator() = default;

  // Names the server that checks the passwords, if one does. It may be silent for long.
  virtual std::string server() const { return {}; }

  virtual void authenticate_user(const std::string& user, const Secret& password, const ClientIp& client) = 0;

  // Does all about a new password that takes long, before anything is locked. The returned function makes it a part of
  // a change; there is none where the realm has put it in force already.
  virtual PasswordChange prepare_password(const std::string& user, const Secret& password, const ClientIp& client) = 0;
};

// Each server is asked by a few at once. Throws if nobody makes room within 20 s.
Async<async::Semaphore::Permit> place_at(std::string server);

// Runs `work`, which calls this realm, where it holds up nobody but those with the same wish.
template <class F>
Async<std::invoke_result_t<F>> run_on_realm(const Authenticator& realm, F work) {
  std::string server = realm.server();
  if (server.empty()) co_return co_await async::checking_password(std::move(work));
  const auto place = co_await place_at(server);
  // His address may also be that of others, whose servers answer.
  co_return co_await async::in_name_of(server, async::asking_server(std::move(work)));
}

// The users of this host.
std::unique_ptr<Authenticator> pam_authenticator();

// Keeps PAM's modules in the memory of this process for good. It can't load those that an upgrade of the host brings,
// which don't fit the C library that it began with, and nobody could log in until it is reloaded.
void keep_pam_modules();

// Users that only this system knows, with the hashes of their passwords in shadow.json.
std::unique_ptr<Authenticator> password_authenticator();

}  // namespace auth_api
