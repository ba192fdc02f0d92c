/*
 * Converts and checks the JSON values that expressions work with. A value that doesn't fit ends in
 * an exception, mostly through refuse(), so callers get a usable result or none. elements() relies
 * on characters() for texts, and join() on text_of() for what it puts together. times() and
 * size_of_list() reckon sizes without building a result.
 */
#include "templates/answer_values.hpp"

#include <cmath>
#include <cstring>

#include "json/writer.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace templates::answers {

bool is_undefined(const JsonValue& value) { return value.is_discarded(); }

bool is_given(Arguments arguments, std::size_t i) { return i < arguments.size() && !is_undefined(*arguments[i]); }

// Null reaches the last line and is false, as are 0 and an empty text, list or object; the text
// "0" is true.
bool is_true(const JsonValue& value) {
  if (value.is_string()) return !value.get_ref<const std::string&>().empty();
  if (value.is_structured()) return !value.empty();
  if (value.is_number()) return value != 0;
  return value == true;
}

void refuse(std::string_view what, const JsonValue& value) {
  throw Error("{} {}", is_undefined(value) ? "an undefined value" : json::to_text(value), what);
}

std::string text_of(const JsonValue& value) {
  if (value.is_null() || value.is_structured()) refuse("is no text", value);
  return to_text(value);
}

std::int64_t integer(const JsonValue& value) {
  if (value.is_boolean()) return value.get<bool>();
  if (!value.is_number_integer()) refuse("is no whole number", value);
  // Unsigned values above INT64_MAX are integers too and would turn negative in the conversion
  // below.
  if (value > INT64_MAX) refuse("is too large", value);
  return value.get<std::int64_t>();
}

double number(const JsonValue& value) {
  if (!value.is_number()) refuse("is no number", value);
  return value.get<double>();
}

std::int64_t whole_part(double value) {
  // 2^63 is the first double above the range of int64_t, where the cast would be undefined. -2^63
  // would fit but is refused as well.
  if (std::abs(value) >= 0x1p63) throw Error("a number is too large");
  return static_cast<std::int64_t>(value);
}

std::vector<std::string> characters(std::string_view text) {
  std::vector<std::string> all;
  while (!text.empty()) {
    std::string_view rest = text;
    text::take_character(rest);
    all.emplace_back(text.substr(0, text.size() - rest.size()));
    text = rest;
  }
  return all;
}

// `start` must not exceed the size of the text, or the length wraps around. The result counts from
// the beginning of the text: "c" in "abcabc" from 3 is at 5.
std::size_t find_part(std::string_view text, std::string_view part, std::size_t start) {
  const void* found = memmem(text.data() + start, text.size() - start, part.data(), part.size());
  return found ? static_cast<std::size_t>(static_cast<const char*>(found) - text.data()) : text.npos;
}

JsonValue elements(const JsonValue& value) {
  if (value.is_array()) return value;
  if (is_undefined(value)) return JsonValue::array();
  if (value.is_string()) return characters(value.get_ref<const std::string&>());
  if (!value.is_object()) refuse("has no elements", value);
  JsonValue names = JsonValue::array();
  for (const auto& [name, _] : value.items()) names.push_back(name);
  return names;
}

std::size_t times(std::size_t size, std::size_t count) {
  std::size_t all;
  // An overflow becomes SIZE_MAX, so it can't pass for a small size.
  return __builtin_mul_overflow(size, count, &all) ? SIZE_MAX : all;
}

std::size_t size_of_list(Arguments arguments) {
  return arguments[0]->is_string() ? times(size_of(0), text_of(*arguments[0]).size()) : 0;
}

JsonValue join(const JsonValue& list, const std::string& separator) {
  std::string text;
  for (std::size_t i = 0; i < list.size(); ++i) text += (i > 0 ? separator : "") + text_of(list[i]);
  return text;
}

}  // namespace templates::answers
