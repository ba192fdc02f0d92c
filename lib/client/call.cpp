#include "client/call.hpp"

#include "text/url.hpp"

namespace client {
namespace {

std::string encode(const JsonValue& value) {
  if (value.is_boolean()) return value.get<bool>() ? "1" : "0";
  if (value.is_array()) {
    std::string list;
    for (const JsonValue& element : value) list += encode(element) + "%00";
    return list.substr(0, list.size() - std::min<std::size_t>(list.size(), 3));
  }
  return text::percent_encode(value.is_string() ? value.get_ref<const std::string&>() : json::to_text(value), "");
}

void add_parameter(std::string& query, std::string_view name, const JsonValue& value) {
  if (value.is_null()) return;
  query += fmt::format("{}{}={}", query.empty() ? '?' : '&', text::percent_encode(name, ""), encode(value));
}

// Cuts off what stands before the separator, and the separator.
std::string_view cut(std::string_view& text, char separator) {
  const std::size_t end = std::min(text.find(separator), text.size());
  const std::string_view part = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  return part;
}

}  // namespace

std::string query_text(std::initializer_list<std::pair<std::string_view, JsonValue>> parameters) {
  std::string query;
  for (const auto& [name, value] : parameters) add_parameter(query, name, value);
  return query;
}

Request::Request(std::string_view call, const JsonValue& places, const std::optional<JsonValue>& record)
    : method(cut(call, ' ')), path("/api2/extjs/") {
  std::size_t position = 0;
  const auto next = [&](std::string_view name) {
    if (places.is_array()) return places.at(position++);
    const auto found = places.find(name);
    return found == places.end() ? JsonValue() : *found;
  };
  std::string_view steps = cut(call, '?');
  while (!steps.empty()) {
    path += cut(steps, '{');
    const std::string_view name = cut(steps, '}');
    if (name.empty()) continue;
    const JsonValue value = next(name);
    const std::string step = value.is_null() ? "" : encode(value);
    if (step.empty()) throw Error("a request to a remote lacks its '{}'", name);
    path += step;
  }
  std::string query;
  while (!call.empty()) {
    std::string_view parameter = cut(call, '&');
    const std::string_view name = cut(parameter, '=');
    add_parameter(query, name, next(parameter.substr(1, parameter.size() - 2)));
  }
  if (record && (method == "GET" || method == "DELETE"))
    for (const auto& [name, value] : record->items()) add_parameter(query, name, value);
  else if (record)
    body = json::to_text(*record);
  path += query;
}

Async<void> detail::perform(std::shared_ptr<ApiRequester> requester, Request request, std::shared_ptr<void> value,
                            Target target) {
  auto answer = request.method == "GET"
                    ? requester->read(std::move(request.path))
                    : requester->call(std::move(request.method), std::move(request.path), std::move(request.body));
  CollectedResponse response = co_await std::move(answer);
  const bool is_long = response.body.size() >= kLongAnswer;
  auto decode = [response = std::move(response), value, target] {
    if (value)
      detail::decode(response, target);
    else
      decode_empty_api_response(response);
  };
  if (is_long)
    co_await async::computing(std::move(decode));
  else
    decode();
}

}  // namespace client
