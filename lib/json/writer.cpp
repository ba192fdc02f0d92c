/*
 * Builds JSON text in a string kept larger than its contents, so that characters go straight
 * through a pointer. Each value asks for room before it writes, and that request also writes a
 * comma if one is due. One flag carries the comma between calls: set after a value or closing
 * bracket, cleared after an opening bracket or a name. Trees and quoted texts run through the same
 * calls; the indented form is made afterwards from finished text.
 */
#include "json/writer.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "json/scan.hpp"
#include "text/error.hpp"

namespace json {
namespace {

constexpr std::size_t kLongestEscape = 6;

// Needs a character that find_special stops at. The two strings run in parallel: a tab is at index
// 6 of the first, and index 6 of the second is `t`. Other control characters get four hex digits,
// such as 001f after the `u`.
char* escape(char* place, char c) {
  *place++ = '\\';
  std::size_t letter = std::string_view("\"\\\b\f\n\r\t").find(c);
  if (letter == std::string_view::npos) return fmt::format_to(place, "u{:04x}", static_cast<unsigned>(c));
  *place++ = "\"\\bfnrt"[letter];
  return place;
}

constexpr std::size_t kLongestDouble = 32;

// Needs a finite value and kLongestDouble characters of room; returns the end of what it wrote.
char* write_double(char* place, double value) {
  double size = std::abs(value);
  bool is_plain = size == 0 || (size >= 1e-5 && size < 1e16);
  char* end = std::to_chars(place, place + kLongestDouble, value,
                            is_plain ? std::chars_format::fixed : std::chars_format::scientific)
                  .ptr;
  if (is_plain) return std::trunc(value) == value ? std::ranges::copy(std::string_view(".0"), end).out : end;
  char* sign = std::find(place, end, 'e') + 1;  // 1e+16 and 1e-07 are written 1e16 and 1e-7
  // Leading zeros of the exponent go by copying the rest to the left. The exponent is never 0
  // here, since such sizes are written plain, so a digit is always left.
  char* digits = std::find_if(sign + 1, end, [](char c) { return c != '0'; });
  return std::copy(digits, end, *sign == '-' ? sign + 1 : sign);
}

}  // namespace

// Makes room for `size` further characters, in large steps: room costs less than copying.
inline void Writer::need(std::size_t size) {
  if (static_cast<std::size_t>(limit_ - end_) < size) grow(size);
}

void Writer::grow(std::size_t size) {
  std::size_t written = text().size();
  // Keeps the text in front and leaves at least `size` free: 100 characters written and 10 needed
  // make 410. The string may move, so both pointers are set anew.
  buffer_.resize_and_overwrite(4 * written + size, [](char*, std::size_t all) { return all; });
  end_ = buffer_.data() + written;
  limit_ = buffer_.data() + buffer_.size();
}

// Begins a name or value of at most `size` characters.
inline void Writer::start(std::size_t size) {
  // One more than asked, for the comma.
  need(size + 1);
  if (comma_) put(',');
  comma_ = true;
}

inline void Writer::put(std::string_view text) { end_ += text.copy(end_, text.size()); }

void Writer::begin(char bracket) {
  start(1);
  put(bracket);
  comma_ = false;
}

void Writer::end(char bracket) {
  need(1);
  put(bracket);
  comma_ = true;
}

void Writer::raw(std::string_view json) {
  start(json.size());
  put(json);
}

void Writer::name(std::string_view name) {
  value(name);
  // Writing the name as a value has set the comma flag; it is cleared below so that the member's
  // value follows the colon directly.
  need(1);
  put(':');
  comma_ = false;
}

void Writer::plain_name(std::string_view name) {
  start(name.size() + 3);
  put('"');
  put(name);
  put('"');
  put(':');
  comma_ = false;
}

void Writer::value(std::uint64_t number) {
  // The largest number, 18446744073709551615, has 20 digits; the smallest signed one has 20
  // characters with its minus.
  start(20);
  end_ = std::to_chars(end_, limit_, number).ptr;
}

void Writer::value(std::int64_t number) {
  start(20);
  end_ = std::to_chars(end_, limit_, number).ptr;
}

void Writer::value(std::string_view text) {
  start(text.size() + 2);
  put('"');
  while (true) {
    const char* special = find_special(text.begin(), text.end());
    put({text.begin(), special});
    if (special == text.end()) break;
    text = {special + 1, text.end()};
    // The room asked for at the start counts one character for each of the text, but an escape
    // takes up to six. So this asks again for the escape, the rest and the closing quote.
    need(kLongestEscape + text.size() + 1);
    end_ = escape(end_, *special);
  }
  put('"');
}

void Writer::value(double number) {
  if (!std::isfinite(number)) return null();
  start(kLongestDouble);
  end_ = write_double(end_, number);
}

void Writer::value(const JsonValue& tree) {
  switch (tree.type()) {
    case JsonValue::value_t::boolean:
      return value(tree.get<bool>());
    case JsonValue::value_t::number_unsigned:
      return value(tree.get<std::uint64_t>());
    case JsonValue::value_t::number_integer:
      return value(tree.get<std::int64_t>());
    case JsonValue::value_t::number_float:
      return value(tree.get<double>());
    case JsonValue::value_t::string:
      return value(std::string_view(tree.get_ref<const std::string&>()));
    case JsonValue::value_t::array:
      begin_array();
      for (const JsonValue& element : tree) value(element);
      return end_array();
    case JsonValue::value_t::object:
      begin_object();
      for (const auto& [key, member] : tree.items()) {
        name(key);
        value(member);
      }
      return end_object();
    default:
      return null();
  }
}

std::string Writer::take_text() {
  // Cuts off the spare room, which holds no text.
  buffer_.resize(text().size());
  return std::move(buffer_);
}

std::string to_text(const JsonValue& value) {
  Writer writer;
  writer.value(value);
  return writer.take_text();
}

// Needs complete JSON text, as the search for a closing quote has no other end. Strings are copied
// whole, so brackets and commas inside them change nothing, and empty brackets stay together. In
// {"a":[1]} the 1 stands four blanks in, since each open bracket adds two.
std::string indented(std::string_view json) {
  std::string out;
  std::size_t margin = 0;
  const auto new_line = [&] { out.append("\n").append(margin, ' '); };
  for (std::size_t i = 0; i < json.size(); ++i) {
    const char c = json[i];
    const bool opens = c == '{' || c == '[';
    if (c == '"') {
      std::size_t end = i + 1;
      while (json[end] != '"') end += json[end] == '\\' ? 2 : 1;
      out += json.substr(i, end + 1 - i);
      i = end;
    } else if (opens && (json[i + 1] == '}' || json[i + 1] == ']')) {
      out += json.substr(i++, 2);
    } else if (c == '}' || c == ']') {
      margin -= 2;
      new_line();
      out += c;
    } else {
      out += c;
      if (opens) margin += 2;
      if (opens || c == ',') new_line();
      if (c == ':') out += ' ';
    }
  }
  return out;
}

std::string to_indented_text(const JsonValue& value) { return indented(to_text(value)); }

static bool holds_null(const JsonValue& value) {
  return value.is_null() || (value.is_structured() && std::ranges::any_of(value, holds_null));
}

std::string encode_canonical_json(const JsonValue& value) {
  if (holds_null(value)) throw Error("got unexpected null value");
  return to_text(value);
}

std::string quoted(std::string_view text) {
  Writer writer;
  writer.value(text);
  return writer.take_text();
}

std::string format_double(double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  char text[kLongestDouble];
  // The two pointers bound the string; the array has no terminating zero.
  return {text, write_double(text, value)};
}

}  // namespace json
