#include "client/discreet.hpp"

#include <charconv>

#include "client/client_error.hpp"

namespace client {
namespace {

constexpr std::size_t kTelling = 8;  // so many characters of a secret say too much

struct Character {
  char value;
  std::size_t size;  // in the text
};

// What a text begins with; it may be written as %2D, \u002d or \".
Character first_character(std::string_view text) {
  const std::size_t start = text.starts_with('%') ? 1 : text.starts_with("\\u00") ? 4 : 0;
  const std::string_view digits = text.substr(start, 2);
  unsigned char code = 0;
  if (start > 0 && digits.size() == 2 && std::from_chars(digits.begin(), digits.end(), code, 16).ptr == digits.end())
    return {static_cast<char>(code), start + 2};
  if (text.starts_with('\\') && text.size() > 1) return {text[1], 2};
  return {text[0], 1};
}

// Takes as much of the secret off the text as it begins with.
std::size_t take(std::string_view& text, std::string_view secret) {
  std::size_t taken = 0;
  while (taken < secret.size() && !text.empty()) {
    const Character next = first_character(text);
    if (next.value != secret[taken]) break;
    text.remove_prefix(next.size);
    ++taken;
  }
  return taken;
}

std::string discreet(std::string text, const DiscreetRequester::Secrets& secrets) {
  for (const std::string& secret : secrets(text)) text = hide_secret(text, secret);
  return text;
}

}  // namespace

std::string hide_secret(std::string_view text, std::string_view secret) {
  std::string shown;
  while (!text.empty()) {
    std::string_view rest = text;
    if (take(rest, secret) >= std::clamp<std::size_t>(secret.size(), 1, kTelling)) {
      shown += "***";
      text = rest;
    } else {
      shown += text.front();
      text.remove_prefix(1);
    }
  }
  return shown;
}

Async<CollectedResponse> DiscreetRequester::call(std::string method, std::string path,
                                                 std::optional<std::string> body) {
  try {
    auto response = co_await remote_->call(std::move(method), std::move(path), std::move(body));
    if (response.body.size() < kLongAnswer)
      response.body = discreet(std::move(response.body), secrets_);
    else
      response.body = co_await async::computing([body = std::move(response.body), secrets = secrets_]() mutable {
        return discreet(std::move(body), secrets);
      });
    if (response.content_type) response.content_type = discreet(*response.content_type, secrets_);
    co_return response;
  } catch (const ClientError& error) {
    std::string message = discreet(error.message(), secrets_);
    if (message == error.message()) throw;
    ClientError shown(error.kind, std::move(message));
    shown.api_status = error.api_status;
    throw shown;
  }
}

}  // namespace client
