#include "http/message.hpp"

#include <algorithm>
#include <array>
#include <boost/beast/http/status.hpp>

#include "text/error.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace http {

constexpr std::size_t kUsualCount = 8;  // headers of a request

constexpr auto kTokenCharacters = [] {
  std::array<bool, 256> allowed{};
  for (int c = 0x21; c < 0x7f; ++c)
    allowed[c] = std::string_view("\"(),/:;<=>?@[\\]{}").find(static_cast<char>(c)) == std::string_view::npos;
  return allowed;
}();

static bool is_token(std::string_view name) {
  return !name.empty() && std::ranges::all_of(name, [](unsigned char c) { return kTokenCharacters[c]; });
}

// Bytes above 0x7E may stand in a value, but no control character that could end the line.
static bool is_header_value(std::string_view value) {
  return std::ranges::all_of(value, [](unsigned char c) { return c == '\t' || (c >= 0x20 && c != 0x7f); });
}

bool is_readable(std::string_view value) {
  return std::ranges::all_of(value, [](char c) { return c == '\t' || (c >= 0x20 && c < 0x7f); });
}

Headers::Headers(std::initializer_list<std::pair<std::string_view, std::string_view>> headers) {
  headers_.reserve(headers.size());
  for (const auto& [name, value] : headers) add(std::string(name), std::string(value));
}

const std::string* Headers::find(std::string_view name) const {
  const auto found = std::ranges::find_if(
      headers_, [&](const Header& header) { return text::equals_ignoring_case(header.name, name); });
  return found == headers_.end() ? nullptr : &found->value;
}

const std::string* Headers::text(std::string_view name) const {
  const std::string* value = find(name);
  return value && is_readable(*value) ? value : nullptr;
}

void Headers::add(std::string name, std::string value) {
  if (!is_token(name)) throw Error("invalid header name {}", text::quoted(name));
  if (!is_header_value(value)) throw Error("invalid value of header {}", name);
  if (headers_.capacity() == 0) headers_.reserve(kUsualCount);
  headers_.push_back({std::move(name), std::move(value)});
}

void Headers::set(std::string_view name, std::string value) {
  std::string own_name(name);
  remove(name);
  add(std::move(own_name), std::move(value));
}

void Headers::remove(std::string_view name) {
  std::erase_if(headers_, [&](const Header& header) { return text::equals_ignoring_case(header.name, name); });
}

void Body::enclose(std::string_view before, std::string_view after) {
  class Enclosed : public Source {
   public:
    Enclosed(std::string_view before, std::unique_ptr<Source> source, std::string_view after)
        : before_(before), source_(std::move(source)), after_(after) {}

    Async<std::string> next() override {
      if (!before_.empty()) co_return std::exchange(before_, {});
      std::string piece = co_await source_->next();
      co_return piece.empty() ? std::exchange(after_, {}) : std::move(piece);
    }

   private:
    std::string before_;
    std::unique_ptr<Source> source_;
    std::string after_;
  };

  if (source_) {
    source_ = std::make_unique<Enclosed>(before, std::move(source_), after);
    if (size_) *size_ += before.size() + after.size();
  } else {
    bytes_.insert(0, before).append(after);
  }
}

Async<std::string> Body::next() {
  if (source_) co_return co_await source_->next();
  co_return std::exchange(bytes_, {});
}

Async<std::optional<std::string>> Body::read_all(std::size_t most) {
  if (size().value_or(0) > most) co_return std::nullopt;  // also while the client still waits for leave to send it
  if (!source_) co_return std::exchange(bytes_, {});
  constexpr std::size_t kTurnSize = 1 << 20;  // before the loop's others have theirs, if the source never waits
  std::size_t turn_end = kTurnSize;
  std::string all;
  for (;;) {
    if (all.size() >= turn_end) {
      turn_end = all.size() + kTurnSize;
      co_await async::sleep({});
    }
    std::string piece = co_await next();
    if (piece.empty()) co_return all;
    if (piece.size() > most - all.size()) co_return std::nullopt;
    if (all.empty() && size().value_or(0) <= piece.size()) {
      all = std::move(piece);
    } else {
      if (all.empty()) all.reserve(std::min<std::size_t>(*size(), most));
      all += piece;
    }
  }
}

std::string_view Request::query() const {
  const auto mark = target.find('?');
  return mark == std::string::npos ? std::string_view() : std::string_view(target).substr(mark + 1);
}

std::string_view reason_phrase(int status) {
  const auto known = boost::beast::http::int_to_status(static_cast<unsigned>(status));
  if (known == boost::beast::http::status::unknown) return {};
  return obsolete_reason(known);
}

}  // namespace http
