// Answers whose records are made while they are sent.
#pragma once
#include "http/message.hpp"
#include "router/method.hpp"

namespace rest_server {

bool accepts_json_seq(const http::Headers& request);

// A JSON text sequence: each record as {"data": …}, and what ends the stream early as {"error": …}.
http::Response stream_records(router::Records records);

}  // namespace rest_server
