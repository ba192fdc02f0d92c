// An API method's parameters come from the path, the query and the body of its request.
#pragma once
#include "http/message.hpp"
#include "json/value.hpp"
#include "router/method.hpp"
#include "schema/schema.hpp"

namespace rest_server {

// Gives every path parameter the one spelling that its value has, so that rights on "guest/100" also hold for "0100".
void make_canonical(const schema::Schema& schema, router::PathParameters& path);

// Reads the body. All that is wrong with the parameters is in one ParameterError.
Async<JsonValue> collect_request_parameters(const router::ApiMethod& method, http::Request& request,
                                            const router::PathParameters& path);

// The same from path and query only.
JsonValue parse_query_and_path(const schema::Schema& schema, const http::Request& request,
                               const router::PathParameters& path);

}  // namespace rest_server
