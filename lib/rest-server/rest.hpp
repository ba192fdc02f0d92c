// The REST server: one function from a request to its answer.
#pragma once
#include "http/server.hpp"
#include "rest-server/config.hpp"

namespace rest_server {

// Answers every request, writes the access log, and reports failed requests to the journal.
http::Service api_service(std::shared_ptr<const ApiConfig> config);

}  // namespace rest_server
