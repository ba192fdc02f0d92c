/*
 * Builds the table in which the expressions of answers look up what they can call, and bundles it
 * in kAnswers with the rules for truth, text and missing values. An entry holds a function, an
 * estimate of how large its result may get, which can be left empty, and the names of its
 * parameters. Functions get pointers to their arguments and ask is_given before they read an
 * optional one. The operators and the text functions come from tables of their own and are merged
 * in.
 */
#include "templates/answer_functions.hpp"

#include <charconv>
#include <cmath>
#include <optional>

#include "templates/answer_values.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace templates {
namespace {

using namespace answers;

JsonValue or_default(Arguments arguments) {
  // With a true third argument, whatever doesn't count as true is replaced; otherwise only what is
  // undefined. So false stays false with default(1), but becomes 1 with default(1, true).
  const bool also_for_false = is_given(arguments, 2) && is_true(*arguments[2]);
  const bool stays = also_for_false ? is_true(*arguments[0]) : !is_undefined(*arguments[0]);
  if (stays) return *arguments[0];
  return is_given(arguments, 1) ? *arguments[1] : JsonValue("");
}

// "1_000" is "1000".
std::string without_separators(std::string_view text) {
  // For i = 0, i - 1 wraps to the largest size and fails the check of the bounds, so a leading "_"
  // stays and the text is no whole number later. Letters count as well, as they are digits in
  // bases above 10.
  const auto is_digit = [&](std::size_t i) {
    return i < text.size() && std::isalnum(static_cast<unsigned char>(text[i]));
  };
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i)
    if (text[i] != '_' || !is_digit(i - 1) || !is_digit(i + 1)) out += text[i];
  return out;
}

// "-12", and also "0x1F" where the base is 16. Nothing where the text is no whole number.
std::optional<std::int64_t> read_whole(std::string_view text, int base) {
  const bool is_negative = text.starts_with('-');
  // from_chars takes no sign for an unsigned number, so the sign goes first, and a prefix may
  // follow it: "-0x1F" in base 16 is -31.
  if (is_negative || text.starts_with('+')) text.remove_prefix(1);
  for (const auto& [prefix, its_base] : {std::pair("0x", 16), std::pair("0o", 8), std::pair("0b", 2)})
    if (base == its_base && text::to_lower(text.substr(0, 2)) == prefix) text.remove_prefix(2);
  std::uint64_t size = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), size, base);
  if (error == std::errc::invalid_argument || end != text.data() + text.size()) return std::nullopt;
  // from_chars reads even a number that is too large to its end, so such a text passes the check
  // above and fails here. Both signs share the limit INT64_MAX, which keeps the cast and the
  // negation from overflowing.
  if (error != std::errc() || size > INT64_MAX) throw Error("a number is too large");
  return is_negative ? -static_cast<std::int64_t>(size) : static_cast<std::int64_t>(size);
}

JsonValue to_integer(Arguments arguments) {
  const JsonValue &value = *arguments[0], otherwise = is_given(arguments, 1) ? *arguments[1] : JsonValue(0);
  if (is_undefined(value)) refuse("is no number", value);
  if (value.is_number_integer() || value.is_boolean()) return integer(value);
  if (!value.is_primitive() || value.is_null()) return otherwise;
  const std::string text = without_separators(text::trim(text_of(value)));
  const std::int64_t base = is_given(arguments, 2) ? integer(*arguments[2]) : 10;
  // from_chars demands a base from 2 to 36.
  if (base < 2 || base > 36) throw Error("there is no base {}", base);
  // Only texts are read in the base. "12.7" is no whole number and is read as a broken one below;
  // what is no number at all becomes NAN there and gives the default.
  if (value.is_string())
    if (const auto whole = read_whole(text, static_cast<int>(base))) return *whole;
  const double broken = value.is_number() ? value.get<double>() : text::to_number(text).value_or(NAN);
  return std::isnan(broken) ? otherwise : JsonValue(whole_part(broken));
}

JsonValue to_string(Arguments arguments) { return text_of(*arguments[0]); }
JsonValue to_list(Arguments arguments) { return elements(*arguments[0]); }

JsonValue length(Arguments arguments) {
  const JsonValue& value = *arguments[0];
  return value.is_string() ? text::count_characters(value.get_ref<const std::string&>()) : elements(value).size();
}

JsonValue first(Arguments arguments) {
  const JsonValue list = elements(*arguments[0]);
  // An undefined value for an empty list lets a "default" that follows step in.
  return list.empty() ? kUndefined : list.front();
}
JsonValue last(Arguments arguments) {
  const JsonValue list = elements(*arguments[0]);
  return list.empty() ? kUndefined : list.back();
}

JsonValue join_with(Arguments arguments) {
  return join(elements(*arguments[0]), is_given(arguments, 1) ? text_of(*arguments[1]) : "");
}
std::size_t size_of_joined(Arguments arguments) {
  return is_given(arguments, 1) ? times(size_of(*arguments[0]), text_of(*arguments[1]).size()) : 0;
}

JsonValue items(Arguments arguments) {
  if (!arguments[0]->is_object()) refuse("has no members", *arguments[0]);
  JsonValue pairs = JsonValue::array();
  // Each pair becomes a list of two, which a loop with two names takes apart by places 0 and 1.
  for (const auto& [name, value] : arguments[0]->items()) pairs.push_back({name, value});
  return pairs;
}

// Used by range and by its estimate, so that both see the same ends. A single argument is the end:
// range(3) is 0, 1, 2.
std::pair<std::int64_t, std::int64_t> ends_of_range(Arguments arguments) {
  if (!is_given(arguments, 1)) return {0, integer(*arguments[0])};
  return {integer(*arguments[0]), integer(*arguments[1])};
}
JsonValue range(Arguments arguments) {
  JsonValue numbers = JsonValue::array();
  for (auto [i, end] = ends_of_range(arguments); i < end; ++i) numbers.push_back(i);
  return numbers;
}
std::size_t size_of_range(Arguments arguments) {
  const auto [start, end] = ends_of_range(arguments);
  // The distance between two signed numbers can exceed INT64_MAX, so it is taken unsigned, where
  // wrapping still gives the right count: from -2 to 3 it is 5.
  return end > start ? times(size_of(0), static_cast<std::size_t>(end) - static_cast<std::size_t>(start)) : 0;
}

// The keys are views that own no text, so they must be literals or outlive the table. "is odd"
// compares with 0 and not with 1, as -3 % 2 is -1 in C++.
Functions all_functions() {
  Functions all{
      {"default", {or_default, {}, "value default_value? boolean?"}},
      {"d", {or_default, {}, "value default_value? boolean?"}},
      {"first", {first, size_of_list, "value"}},
      {"int", {to_integer, {}, "value default? base?"}},
      {"items", {items, {}, "value"}},
      {"join", {join_with, size_of_joined, "value d?"}},
      {"last", {last, size_of_list, "value"}},
      {"length", {length, size_of_list, "value"}},
      {"list", {to_list, size_of_list, "value"}},
      {"string", {to_string, {}, "value"}},
      {".items", {items, {}, "value"}},

      {"is defined", {[](Arguments all) -> JsonValue { return !is_undefined(*all[0]); }, {}, "value"}},
      {"is undefined", {[](Arguments all) -> JsonValue { return is_undefined(*all[0]); }, {}, "value"}},
      {"is none", {[](Arguments all) -> JsonValue { return all[0]->is_null(); }, {}, "value"}},
      {"is string", {[](Arguments all) -> JsonValue { return all[0]->is_string(); }, {}, "value"}},
      {"is number",
       {[](Arguments all) -> JsonValue { return all[0]->is_number() || all[0]->is_boolean(); }, {}, "value"}},
      {"is mapping", {[](Arguments all) -> JsonValue { return all[0]->is_object(); }, {}, "value"}},
      {"is even", {[](Arguments all) -> JsonValue { return integer(*all[0]) % 2 == 0; }, {}, "value"}},
      {"is odd", {[](Arguments all) -> JsonValue { return integer(*all[0]) % 2 != 0; }, {}, "value"}},

      {"range(", {range, size_of_range, "start stop?"}},
  };
  // merge passes over names that are there already, so an entry above wins over a merged one of
  // the same name.
  all.merge(answer_operators());
  all.merge(answer_text_functions());
  return all;
}

}  // namespace

const Language kAnswers{
    .functions = all_functions(), .is_true = is_true, .to_text = text_of, .missing = kUndefined, .budget = 4'000'000};

}  // namespace templates
