// The fixed order in which a request is judged and answered.
#pragma once
#include "rest-server/config.hpp"

namespace rest_server {

// What it throws is answered as plain text, with the error's status or 400. All arguments must outlive the answer.
Async<http::Response> handle_api_request(const ApiConfig& config, http::Request& request,
                                         const http::SocketAddress& client);

// The API method that a request asks for; null where there is none.
const router::ApiMethod* find_method(const ApiConfig& config, const http::Request& request);

// The party of a user with all his tokens.
std::string account_of(const std::string& auth_id);

// Collapses slashes; nothing for a path with a component that begins with a dot.
std::optional<std::string> normalize_path(std::string_view path);

}  // namespace rest_server
