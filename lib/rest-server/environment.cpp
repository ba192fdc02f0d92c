#include "rest-server/environment.hpp"

#include "logging/log.hpp"

namespace rest_server {

router::RpcEnvironment new_rest_environment(const ApiConfig& config, const http::SocketAddress& client) {
  router::RpcEnvironment env(config.environment, [own = config.shared_from_this()](bool success, std::string line) {
    logging::log(success ? logging::Level::kDebug : logging::Level::kError, "{}", line);
    if (own->auth_log) own->auth_log(std::move(line));
  });
  env.set_client_address(client);
  return env;
}

}  // namespace rest_server
