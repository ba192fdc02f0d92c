#include "text/number.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

#include "text/error.hpp"
#include "text/utf8.hpp"

namespace text {
namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

template <class Integer>
std::errc read_integer(std::string_view text, Integer& value) {
  if (text.starts_with('+') && text.size() > 1 && is_digit(text[1])) text.remove_prefix(1);
  auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  return end == text.end() ? error : std::errc::invalid_argument;
}

void check(std::string_view text, std::errc error) {
  if (error == std::errc{}) return;
  if (text.empty()) throw Error("cannot parse integer from empty string");
  if (error == std::errc::invalid_argument) throw Error("invalid digit found in string");
  throw Error(text.starts_with('-') ? "number too small to fit in target type"
                                    : "number too large to fit in target type");
}

std::string_view skip_digits(std::string_view text) {
  return text.substr(std::ranges::find_if_not(text, is_digit) - text.begin());
}

bool is_decimal(std::string_view text) {
  std::string_view after = skip_digits(text);
  std::size_t digits = text.size() - after.size();
  if (after.starts_with('.')) {
    std::string_view fraction = after.substr(1);
    after = skip_digits(fraction);
    digits += fraction.size() - after.size();
  }
  if (digits == 0) return false;
  if (after.empty()) return true;
  if (after[0] != 'e' && after[0] != 'E') return false;
  after.remove_prefix(1);
  if (after.starts_with('+') || after.starts_with('-')) after.remove_prefix(1);
  return !after.empty() && skip_digits(after).empty();
}

}  // namespace

std::int64_t parse_integer(std::string_view text) {
  std::int64_t value = 0;
  check(text, read_integer(text, value));
  return value;
}

std::uint64_t parse_unsigned(std::string_view text, std::uint64_t largest) {
  std::uint64_t value = 0;
  std::errc error = read_integer(text, value);
  check(text, error == std::errc{} && value > largest ? std::errc::result_out_of_range : error);
  return value;
}

std::optional<std::int64_t> to_integer(std::string_view text) {
  std::int64_t value = 0;
  return read_integer(text, value) == std::errc{} ? std::optional(value) : std::nullopt;
}

std::optional<std::uint64_t> to_unsigned(std::string_view text) {
  std::uint64_t value = 0;
  return read_integer(text, value) == std::errc{} ? std::optional(value) : std::nullopt;
}

std::optional<double> to_number(std::string_view text) {
  bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  double value = 0;
  if (is_decimal(text)) {
    auto [end, error] = std::from_chars(text.begin(), text.end(), value);
    if (error == std::errc::result_out_of_range) value = std::strtod(std::string(text).c_str(), nullptr);
  } else if (equals_ignoring_case(text, "inf") || equals_ignoring_case(text, "infinity")) {
    value = INFINITY;
  } else if (equals_ignoring_case(text, "nan")) {
    value = NAN;
  } else {
    return std::nullopt;
  }
  return negative ? -value : value;
}

double parse_number(std::string_view text) {
  if (text.empty()) throw Error("cannot parse float from empty string");
  if (auto value = to_number(text)) return *value;
  throw Error("invalid float literal");
}

std::optional<bool> to_flag(std::string_view text) {
  for (std::string_view word : {"1", "on", "yes", "true"})
    if (equals_ignoring_case(text, word)) return true;
  for (std::string_view word : {"0", "off", "no", "false"})
    if (equals_ignoring_case(text, word)) return false;
  return std::nullopt;
}

std::string format_number(double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  char buffer[1100];  // the longest plain text of a double has 1,077 characters
  auto [end, error] = std::to_chars(std::begin(buffer), std::end(buffer), value, std::chars_format::fixed);
  return {buffer, end};
}

}  // namespace text
