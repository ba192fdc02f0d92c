// The environment of a call that came by HTTP.
#pragma once
#include "rest-server/config.hpp"

namespace rest_server {

router::RpcEnvironment new_rest_environment(const ApiConfig& config, const http::SocketAddress& client);

}  // namespace rest_server
