/*
 * Writes the lines of the authentication log. Each public method builds a text that includes the
 * caller's address and passes it to the function the environment was made with; without such a
 * function it throws.
 */
#include "router/environment.hpp"

#include "text/error.hpp"

namespace router {

static std::string sender(const RpcEnvironment& env) {
  return "rhost=" + (env.client_address() ? env.client_address()->text() : "unknown");
}

void RpcEnvironment::log_auth(std::optional<std::string> user, std::string line) const {
  if (!call_->auth_log) throw Error("detected wrong RpcEnvironment type");
  call_->auth_log(std::move(user), std::move(line));
}

void RpcEnvironment::log_auth_success(const std::string& user) const {
  log_auth(user, fmt::format("successful auth for user '{}'; {}", user, sender(*this)));
}

void RpcEnvironment::log_right_password(const std::string& user) const {
  log_auth(user, fmt::format("right password for user '{}', second factor required; {}", user, sender(*this)));
}

void RpcEnvironment::log_auth_failure(std::optional<std::string_view> user, std::string_view message) const {
  const std::string name = user ? fmt::format(" user={}", *user) : "";
  // The name is merely claimed, so it stands in the text, as in "rhost=unknown user=eve@pam
  // msg=...", while the user argument stays empty.
  log_auth({}, fmt::format("authentication failure; {}{} msg={}", sender(*this), name, message));
}

}  // namespace router
