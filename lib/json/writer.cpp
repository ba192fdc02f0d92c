#include "json/writer.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "json/scan.hpp"
#include "text/error.hpp"

namespace json {
namespace {

// Adds at most `most` characters, which `write` puts at the given place; it returns the end of what it wrote.
void extend(std::string& out, std::size_t most, auto write) {
  std::size_t before = out.size();
  out.resize_and_overwrite(before + most, [&](char* text, std::size_t) { return write(text + before) - text; });
}

char* copy(char* place, std::string_view text) {
  std::memcpy(place, text.data(), text.size());
  return place + text.size();
}

void append_escaped(std::string& out, std::string_view text) {
  const char *position = text.data(), *end = position + text.size();
  while (true) {
    const char* special = find_special(position, end);
    out.append(position, static_cast<std::size_t>(special - position));
    if (special == end) return;
    switch (*special) {
      case '"':
        out += "\\\"";
        break;
      case '\\':
        out += "\\\\";
        break;
      case '\b':
        out += "\\b";
        break;
      case '\f':
        out += "\\f";
        break;
      case '\n':
        out += "\\n";
        break;
      case '\r':
        out += "\\r";
        break;
      case '\t':
        out += "\\t";
        break;
      default:
        out += fmt::format("\\u{:04x}", static_cast<unsigned>(*special));
    }
    position = special + 1;
  }
}

void append_quoted(std::string& out, std::string_view text) {
  if (find_special(text.begin(), text.end()) == text.end()) {
    extend(out, text.size() + 2, [&](char* place) {
      *place = '"';
      place = copy(place + 1, text);
      *place = '"';
      return place + 1;
    });
  } else {
    out += '"';
    append_escaped(out, text);
    out += '"';
  }
}

void append_integer(std::string& out, auto number) {
  extend(out, 20, [&](char* place) { return std::to_chars(place, place + 20, number).ptr; });
}

}  // namespace

// Whatever ends in an opening bracket or a colon waits for a value; anything else is a value that needs a comma.
void Writer::separate() {
  if (!out.empty() && out.back() != '{' && out.back() != '[' && out.back() != ':') out += ',';
}

void Writer::begin(char bracket) {
  separate();
  out += bracket;
}

void Writer::raw(std::string_view json) {
  separate();
  out += json;
}

void Writer::name(std::string_view name) {
  separate();
  append_quoted(out, name);
  out += ':';
}

void Writer::value(std::uint64_t number) {
  separate();
  append_integer(out, number);
}

void Writer::value(std::int64_t number) {
  separate();
  append_integer(out, number);
}

void Writer::value(double number) { raw(std::isfinite(number) ? format_double(number) : "null"); }

void Writer::value(std::string_view text) {
  separate();
  append_quoted(out, text);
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

std::string to_text(const JsonValue& value) {
  Writer writer;
  writer.value(value);
  return std::move(writer.out);
}

static bool holds_null(const JsonValue& value) {
  return value.is_null() || (value.is_structured() && std::ranges::any_of(value, holds_null));
}

std::string encode_canonical_json(const JsonValue& value) {
  if (holds_null(value)) throw Error("got unexpected null value");
  return to_text(value);
}

std::string quoted(std::string_view text) {
  std::string out;
  append_quoted(out, text);
  return out;
}

std::string format_double(double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  char buffer[32];
  double size = std::abs(value);
  bool plain = size == 0 || (size >= 1e-5 && size < 1e16);
  auto [end, error] = std::to_chars(std::begin(buffer), std::end(buffer), value,
                                    plain ? std::chars_format::fixed : std::chars_format::scientific);
  std::string text(buffer, end);
  if (plain) return text.find('.') == text.npos ? text + ".0" : text;
  std::size_t exponent = text.find('e') + 1;  // 1e+16 and 1e-07 are written 1e16 and 1e-7
  if (text[exponent] == '+') text.erase(exponent, 1);
  std::size_t digit = text[exponent] == '-' ? exponent + 1 : exponent;
  if (text[digit] == '0') text.erase(digit, 1);
  return text;
}

}  // namespace json
