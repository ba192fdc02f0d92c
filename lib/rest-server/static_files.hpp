// The files of the web interface.
#pragma once
#include "rest-server/config.hpp"

namespace rest_server {

// `path` is normalised. A missing file is an Error with status 404.
Async<http::Response> serve_static_file(const ApiConfig& config, std::string path, bool compress);

}  // namespace rest_server
