// The two forms of an API answer.
#pragma once
#include "http/message.hpp"
#include "router/environment.hpp"

namespace rest_server {

enum class Format {
  json,   // {"data": …}, or the bare error text with its HTTP status
  extjs,  // {"data": …, "success": …, "status": …}, always with HTTP status 200
};

http::Response json_response(http::Body json);

// `data` is JSON text; the environment's result attributes stand beside it.
http::Response format_data(Format format, http::Body data, const router::RpcEnvironment& env);
http::Response format_error(Format format, const std::exception_ptr& error);

// An error that no formatter sees: its text, and its status or 400.
http::Response plain_error(const std::exception_ptr& error);

}  // namespace rest_server
