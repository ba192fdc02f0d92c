#include "router/environment.hpp"

#include "text/error.hpp"

namespace router {

static void write_line(const RpcEnvironment::AuthLog& log, bool success, std::string line) {
  if (!log) throw Error("detected wrong RpcEnvironment type");
  log(success, std::move(line));
}

void RpcEnvironment::log_auth_success(std::string_view auth_id) const {
  write_line(call_->auth_log, true, fmt::format("successful auth for user '{}'", auth_id));
}

void RpcEnvironment::log_auth_failure(std::optional<std::string_view> user, std::string_view message) const {
  std::string line = "authentication failure; rhost=" + (client_address() ? client_address()->text() : "unknown");
  if (user) line += fmt::format(" user={}", *user);
  write_line(call_->auth_log, false, line + fmt::format(" msg={}", message));
}

}  // namespace router
