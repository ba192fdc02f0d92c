/*
 * Tells from the Accept header whether a client takes a JSON text sequence, and sends records as
 * one while they are made. The status has gone out by then, so send_records reports a failure as a
 * last "error" record.
 */
#include "rest-server/records.hpp"

#include <algorithm>

#include "http/records.hpp"
#include "json/writer.hpp"
#include "text/utf8.hpp"

namespace rest_server {

bool accepts_json_seq(const http::Headers& request) {
  static constexpr std::string_view kType = "application/json-seq";
  return std::ranges::any_of(request, [](const http::Header& header) {
    return text::equals_ignoring_case(header.name, "Accept") &&
           std::ranges::any_of(text::split(header.value, ','), [](std::string_view item) {
             // A blank item has no such position; the minimum then removes all of it instead of
             // running past its end.
             item.remove_prefix(std::min(item.find_first_not_of(" \t\n\f\r"), item.size()));
             // Equality is tested first, so an item that only starts with the type is longer and
             // the index is valid.
             return item == kType || (item.starts_with(kType) && item[kType.size()] == ';');
           });
  });
}

static Async<void> send_records(std::shared_ptr<router::RecordSource> records, http::Sink sink) {
  std::string failure;
  try {
    while (auto record = co_await records->next())
      co_await sink.write(http::encode_json_seq_record(record->is_error ? "error" : "data", record->json));
  } catch (const Error& error) {
    failure = json::quoted(error.message());
  }
  // A quoted message has at least its two quotes, so an empty string means that nothing failed.
  if (!failure.empty()) co_await sink.write(http::encode_json_seq_record("error", failure));
}

http::Response stream_records(router::Records records) {
  // Each run of the producer holds its own share, which keeps the source alive while it sends.
  std::shared_ptr<router::RecordSource> shared = std::move(records);
  return {.headers = {{"Content-Type", "application/json-seq"}},
          .body = http::produced([shared](http::Sink sink) { return send_records(shared, std::move(sink)); })};
}

}  // namespace rest_server
