#include "client/calls.hpp"

#include "text/url.hpp"

namespace client {

constexpr std::size_t kLong = 256 << 10;  // answers that other calls of the loop shouldn't wait for

std::string detail::encode(const JsonValue& value) {
  if (value.is_boolean()) return value.get<bool>() ? "1" : "0";
  if (value.is_array()) {
    std::string list;
    for (const JsonValue& element : value) list += encode(element) + "%00";
    return list.substr(0, list.size() - std::min<std::size_t>(list.size(), 3));
  }
  return text::percent_encode(value.is_string() ? value.get_ref<const std::string&>() : json::to_text(value), "");
}

std::string Query::text() const {
  std::string text;
  for (const auto& [name, value] : members_) {
    if (value.is_null()) continue;
    text += fmt::format("{}{}={}", text.empty() ? '?' : '&', text::percent_encode(name, ""), detail::encode(value));
  }
  return text;
}

Async<void> detail::perform(std::shared_ptr<ApiRequester> requester, std::string method, std::string path,
                            std::optional<std::string> body, std::shared_ptr<void> value, Target target) {
  CollectedResponse response = co_await requester->call(std::move(method), std::move(path), std::move(body));
  const bool is_long = response.body.size() >= kLong;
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
