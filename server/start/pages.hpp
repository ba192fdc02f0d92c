// The pages that start the web interface and its terminals. Other packages bring them; they are filled in here.
#pragma once
#include "rest-server/config.hpp"

namespace server {

inline constexpr const char* kWebDirectory = "/usr/share/javascript/quorvex-fleet-console";

// Answers requests for the root page.
std::function<Async<http::Response>(const http::Request&, router::RpcEnvironment)> load_pages();

}  // namespace server
