/*
 * Builds the environment for one HTTP call, with a logger that writes to the general log and, if
 * there is one, to the server's authentication log. The configuration must be owned by a
 * shared_ptr, as the logger keeps it alive.
 */
#include "rest-server/environment.hpp"

#include "logging/log.hpp"

namespace rest_server {

router::RpcEnvironment new_rest_environment(const ApiConfig& config, const http::SocketAddress& client) {
  router::RpcEnvironment env(config.environment,
                             [own = config.shared_from_this()](const auto& user, const std::string& line) {
                               logging::log(user ? logging::Level::kDebug : logging::Level::kError, "{}", line);
                               // Without a user, the party that is current in the log stands in.
                               const std::string* party = user ? &*user : logging::current_party;
                               if (own->auth_log) own->auth_log(party ? *party : "", line);
                             });
  env.set_client_address(client);
  return env;
}

}  // namespace rest_server
