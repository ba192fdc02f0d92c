#include "templates/answer_functions.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <fmt/printf.h>
#include <optional>
#include <set>

#include "json/writer.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace templates {
namespace {

const JsonValue kUndefined(JsonValue::value_t::discarded);

bool is_undefined(const JsonValue& value) { return value.is_discarded(); }

// Whether an argument that may be missing is there.
bool is_given(Arguments arguments, std::size_t i) { return i < arguments.size() && !is_undefined(*arguments[i]); }

bool is_true(const JsonValue& value) {
  if (value.is_string()) return !value.get_ref<const std::string&>().empty();
  if (value.is_structured()) return !value.empty();
  if (value.is_number()) return value != 0;
  return value == true;
}

std::string to_text(const JsonValue& value) {
  if (value.is_string()) return value.get<std::string>();
  return value.is_null() || is_undefined(value) ? "" : json::to_text(value);
}

[[noreturn]] void refuse(std::string_view what, const JsonValue& value) {
  throw Error("{} {}", is_undefined(value) ? "an undefined value" : json::to_text(value), what);
}

std::int64_t integer(const JsonValue& value) {
  if (value.is_boolean()) return value.get<bool>();
  if (!value.is_number_integer()) refuse("is no whole number", value);
  return value.get<std::int64_t>();
}

double number(const JsonValue& value) {
  if (!value.is_number()) refuse("is no number", value);
  return value.get<double>();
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

// As std::string::find(), but also quick where many places look nearly right.
std::size_t find_part(std::string_view text, std::string_view part, std::size_t start = 0) {
  const void* found = memmem(text.data() + start, text.size() - start, part.data(), part.size());
  return found ? static_cast<std::size_t>(static_cast<const char*>(found) - text.data()) : text.npos;
}

// What a loop goes through: characters, elements or names of members.
JsonValue elements(const JsonValue& value) {
  if (value.is_array()) return value;
  if (is_undefined(value)) return JsonValue::array();
  if (value.is_string()) return characters(value.get_ref<const std::string&>());
  if (!value.is_object()) refuse("has no elements", value);
  JsonValue names = JsonValue::array();
  for (const auto& [name, _] : value.items()) names.push_back(name);
  return names;
}

// Sizes of results.
std::size_t times(std::size_t size, std::size_t count) {
  std::size_t all;
  return __builtin_mul_overflow(size, count, &all) ? SIZE_MAX : all;
}
std::size_t times_any(const JsonValue& size, const JsonValue& count) {
  return count.is_number_integer() && count > 0 ? times(size_of(size), count.get<std::size_t>()) : 0;
}
std::size_t size_of_list(Arguments arguments) {  // each character becomes a value
  return arguments[0]->is_string() ? times(size_of(0), to_text(*arguments[0]).size()) : 0;
}

// Operators.
bool are_whole(Arguments arguments) {
  return std::ranges::all_of(arguments, [](auto* one) { return one->is_number_integer() || one->is_boolean(); });
}

// What is infinite, or no number at all, has no text.
double finite(double value) {
  if (!std::isfinite(value)) throw Error("a number is too large");
  return value;
}

template <class Whole, class Broken>
JsonValue calculate(Arguments arguments, Whole whole, Broken broken) {
  if (!are_whole(arguments)) return finite(broken(number(*arguments[0]), number(*arguments[1])));
  std::int64_t result;
  if (whole(integer(*arguments[0]), integer(*arguments[1]), &result)) throw Error("a number is too large");
  return result;
}

JsonValue add(Arguments arguments) {
  const JsonValue &a = *arguments[0], &b = *arguments[1];
  if (a.is_string() && b.is_string()) return to_text(a) + to_text(b);
  if (a.is_array() && b.is_array()) {
    JsonValue both = a;
    both.insert(both.end(), b.begin(), b.end());
    return both;
  }
  return calculate(
      arguments, [](auto x, auto y, auto* sum) { return __builtin_add_overflow(x, y, sum); }, std::plus<double>());
}

JsonValue subtract(Arguments arguments) {
  return calculate(
      arguments, [](auto x, auto y, auto* rest) { return __builtin_sub_overflow(x, y, rest); }, std::minus<double>());
}

JsonValue multiply(Arguments arguments) {
  const JsonValue &a = *arguments[0], &b = *arguments[1];
  if (a.is_number() && !b.is_number()) return multiply(std::array{&b, &a});
  if (a.is_string()) {
    std::string text;
    for (std::int64_t i = integer(b); i > 0; --i) text += a.get_ref<const std::string&>();
    return text;
  }
  if (a.is_array()) {
    JsonValue list = JsonValue::array();
    for (std::int64_t i = integer(b); i > 0 && !a.empty(); --i) list.insert(list.end(), a.begin(), a.end());
    return list;
  }
  return calculate(
      arguments, [](auto x, auto y, auto* all) { return __builtin_mul_overflow(x, y, all); },
      std::multiplies<double>());
}
std::size_t size_of_multiple(Arguments arguments) {
  return std::max(times_any(*arguments[0], *arguments[1]), times_any(*arguments[1], *arguments[0]));
}

void refuse_zero(Arguments arguments) {
  if (number(*arguments[1]) == 0) throw Error("a division by zero");
}

JsonValue divide(Arguments arguments) {
  refuse_zero(arguments);
  return number(*arguments[0]) / number(*arguments[1]);
}

// Both round towards minus infinity, so that -1 % 4 is 3.
JsonValue divide_whole(Arguments arguments) {
  refuse_zero(arguments);
  return calculate(
      arguments,
      [](std::int64_t x, std::int64_t y, std::int64_t* result) {
        if (y == -1) return __builtin_sub_overflow(0, x, result);
        *result = x / y - (x % y != 0 && (x < 0) != (y < 0));
        return false;
      },
      [](double x, double y) { return std::floor(x / y); });
}

JsonValue format(Arguments arguments);

JsonValue remainder(Arguments arguments) {
  if (arguments[0]->is_string()) return format(arguments);
  refuse_zero(arguments);
  return calculate(
      arguments,
      [](std::int64_t x, std::int64_t y, std::int64_t* result) {
        *result = y == -1 ? 0 : x % y;
        if (*result != 0 && (*result < 0) != (y < 0)) *result += y;
        return false;
      },
      [](double x, double y) { return x - y * std::floor(x / y); });
}

JsonValue power(Arguments arguments) {
  if (!are_whole(arguments) || integer(*arguments[1]) < 0)
    return finite(std::pow(number(*arguments[0]), number(*arguments[1])));
  const double result = std::pow(number(*arguments[0]), number(*arguments[1]));
  if (std::abs(result) >= 0x1p63) throw Error("a number is too large");
  std::int64_t base = integer(*arguments[0]), exact = 1;
  if (base == 0 || base == 1 || base == -1) return static_cast<std::int64_t>(result);
  for (std::int64_t i = integer(*arguments[1]); i > 0; --i) exact *= base;
  return exact;
}

JsonValue concatenate(Arguments arguments) { return to_text(*arguments[0]) + to_text(*arguments[1]); }

bool equal(const JsonValue& a, const JsonValue& b) { return a == b || (is_undefined(a) && is_undefined(b)); }

bool less(const JsonValue& a, const JsonValue& b) {
  const bool comparable = (a.is_number() && b.is_number()) || (a.type() == b.type() && !a.is_object());
  if (!comparable || is_undefined(a)) throw Error("{} and {} have no order", to_text(a), to_text(b));
  return a < b;
}

bool contains(const JsonValue& all, const JsonValue& one) {
  if (all.is_string()) return one.is_string() && find_part(to_text(all), to_text(one)) != std::string::npos;
  return std::ranges::any_of(elements(all), [&](const JsonValue& element) { return equal(element, one); });
}

// Places in texts and lists. Negative ones count from the end.
JsonValue item(Arguments arguments) {
  const JsonValue &all = *arguments[0], &key = *arguments[1];
  if (is_undefined(all)) refuse("has no elements", all);
  if (all.is_object()) return key.is_string() && all.contains(to_text(key)) ? all[to_text(key)] : kUndefined;
  if (!key.is_number_integer()) return kUndefined;
  const JsonValue list = elements(all);
  const auto size = static_cast<std::int64_t>(list.size());
  const std::int64_t place = integer(key) < 0 ? integer(key) + size : integer(key);
  return place >= 0 && place < size ? list[static_cast<std::size_t>(place)] : kUndefined;
}

JsonValue join(const JsonValue& list, const std::string& separator) {
  std::string text;
  for (std::size_t i = 0; i < list.size(); ++i) text += (i > 0 ? separator : "") + to_text(list[i]);
  return text;
}

JsonValue slice(Arguments arguments) {
  if (is_undefined(*arguments[0])) refuse("has no elements", *arguments[0]);
  const JsonValue all = elements(*arguments[0]);
  const auto size = static_cast<std::int64_t>(all.size());
  const std::int64_t step = is_given(arguments, 3) ? integer(*arguments[3]) : 1;
  if (step == 0) throw Error("a slice with a step of zero");
  const std::int64_t first = step > 0 ? 0 : -1, last = first + size;  // where places end
  auto place = [&](std::size_t i, std::int64_t otherwise) {
    if (!is_given(arguments, i)) return otherwise;
    const std::int64_t given = integer(*arguments[i]);
    return std::clamp(given < 0 ? given + size : given, first, last);
  };
  JsonValue part = JsonValue::array();
  const std::int64_t end = place(2, step > 0 ? last : first);
  for (std::int64_t i = place(1, step > 0 ? first : last); step > 0 ? i < end : i > end;) {
    part.push_back(all[static_cast<std::size_t>(i)]);
    if (__builtin_add_overflow(i, step, &i)) break;
  }
  return arguments[0]->is_string() ? join(part, "") : part;
}

// Filters, methods and functions.
JsonValue lower(Arguments arguments) { return text::to_lower_unicode(to_text(*arguments[0])); }

JsonValue upper(Arguments arguments) {
  std::string text = to_text(*arguments[0]);
  for (char& c : text)
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  return text;
}

JsonValue trim(Arguments arguments) {
  const std::string text = to_text(*arguments[0]);
  if (!is_given(arguments, 1)) return std::string(text::trim(text));
  const std::vector<std::string> all = characters(text), given = characters(to_text(*arguments[1]));
  const std::set others(given.begin(), given.end());
  auto stays = [&](const std::string& character) { return !others.contains(character); };
  const auto start = std::ranges::find_if(all, stays);
  const auto end = std::find_if(all.rbegin(), std::make_reverse_iterator(start), stays).base();
  return join(std::vector(start, end), "");
}

JsonValue replace(Arguments arguments) {
  std::string text = to_text(*arguments[0]);
  const std::string old = to_text(*arguments[1]), fresh = to_text(*arguments[2]);
  if (old.empty()) throw Error("'replace' needs a text to look for");
  std::string out;
  std::size_t done = 0;
  for (std::int64_t left = is_given(arguments, 3) ? integer(*arguments[3]) : -1; left != 0; --left) {
    const std::size_t found = find_part(text, old, done);
    if (found == text.npos) break;
    out.append(text, done, found - done).append(fresh);
    done = found + old.size();
  }
  return out.append(text, done);
}
std::size_t size_of_replaced(Arguments arguments) {
  return times(to_text(*arguments[0]).size(), to_text(*arguments[2]).size());
}

JsonValue or_default(Arguments arguments) {
  const bool also_for_false = is_given(arguments, 2) && is_true(*arguments[2]);
  const bool stays = also_for_false ? is_true(*arguments[0]) : !is_undefined(*arguments[0]);
  if (stays) return *arguments[0];
  return is_given(arguments, 1) ? *arguments[1] : JsonValue("");
}

JsonValue to_integer(Arguments arguments) {
  const JsonValue &value = *arguments[0], otherwise = is_given(arguments, 1) ? *arguments[1] : JsonValue(0);
  if (is_undefined(value)) refuse("is no number", value);
  if (value.is_number_integer() || value.is_boolean()) return integer(value);
  const std::string text(text::trim(to_text(value)));
  if (const std::int64_t base = is_given(arguments, 2) ? integer(*arguments[2]) : 10; base != 10) {
    if (base < 2 || base > 36) throw Error("there is no base {}", base);
    std::int64_t result = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), result, static_cast<int>(base));
    return error == std::errc() && end == text.data() + text.size() ? JsonValue(result) : otherwise;
  }
  if (auto whole = text::to_integer(text)) return *whole;
  const auto broken = value.is_number() ? value.get<double>() : text::to_number(text).value_or(NAN);
  return std::abs(broken) < 0x1p63 ? JsonValue(static_cast<std::int64_t>(broken)) : otherwise;
}

JsonValue to_string(Arguments arguments) { return to_text(*arguments[0]); }
JsonValue to_list(Arguments arguments) { return elements(*arguments[0]); }

JsonValue length(Arguments arguments) {
  const JsonValue& value = *arguments[0];
  return value.is_string() ? text::count_characters(value.get_ref<const std::string&>()) : elements(value).size();
}

JsonValue first(Arguments arguments) {
  const JsonValue list = elements(*arguments[0]);
  return list.empty() ? kUndefined : list.front();
}
JsonValue last(Arguments arguments) {
  const JsonValue list = elements(*arguments[0]);
  return list.empty() ? kUndefined : list.back();
}

JsonValue join_with(Arguments arguments) {
  return join(elements(*arguments[0]), is_given(arguments, 1) ? to_text(*arguments[1]) : "");
}
std::size_t size_of_joined(Arguments arguments) {
  return is_given(arguments, 1) ? times(size_of(*arguments[0]), to_text(*arguments[1]).size()) : 0;
}

JsonValue split(Arguments arguments) {
  const std::string text = to_text(*arguments[0]);
  JsonValue parts = JsonValue::array();
  if (is_given(arguments, 1)) {
    const std::string separator = to_text(*arguments[1]);
    if (separator.empty()) throw Error("'split' needs a text to look for");
    std::int64_t left = is_given(arguments, 2) ? integer(*arguments[2]) : -1;
    std::size_t start = 0;
    for (std::size_t end; left-- != 0 && (end = find_part(text, separator, start)) != text.npos;
         start = end + separator.size())
      parts.push_back(text.substr(start, end - start));
    parts.push_back(text.substr(start));
    return parts;
  }
  for (std::string_view rest = text::trim(text); !rest.empty(); rest = text::trim_start(rest)) {
    std::string_view after = rest;
    while (!after.empty()) {
      std::string_view next = after;
      if (text::is_white_space(text::take_character(next))) break;
      after = next;
    }
    parts.push_back(rest.substr(0, rest.size() - after.size()));
    rest = after;
  }
  return parts;
}

// "%02d-%s": each place takes the next value, or those of the list that is the only one.
constexpr std::size_t kWidest = 999;

JsonValue format(Arguments arguments) {
  const std::string pattern = to_text(*arguments[0]);
  std::vector<const JsonValue*> values(arguments.begin() + 1, arguments.end());
  if (values.size() == 1 && values[0]->is_array()) {
    const JsonValue& list = *std::exchange(values, {})[0];
    for (const JsonValue& value : list) values.push_back(&value);
  }
  std::string out;
  auto next = values.begin();
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] != '%') {
      out += pattern[i];
      continue;
    }
    std::size_t end = pattern.find_first_not_of("-+ #0", i + 1);
    const std::size_t width = end;
    end = pattern.find_first_not_of("0123456789", end);
    const std::size_t dot = end;
    if (dot < pattern.size() && pattern[dot] == '.') end = pattern.find_first_not_of("0123456789", dot + 1);
    if (end >= pattern.size()) throw Error("'format' misses a kind after '%'");
    if (dot - width > 3 || end - dot > 4) throw Error("'format' fills at most {} places", kWidest);
    const std::string place = pattern.substr(i, end + 1 - i);
    i = end;
    if (place == "%%") {
      out += '%';
      continue;
    }
    if (next == values.end()) throw Error("'format' misses a value for '{}'", place);
    const JsonValue& value = **next++;
    const char kind = pattern[end];
    if (kind == 's')
      out += fmt::sprintf(place, to_text(value));
    else if (std::string_view("dioxX").contains(kind))
      out += fmt::sprintf(place, value.is_number_float() ? static_cast<std::int64_t>(number(value)) : integer(value));
    else if (std::string_view("eEfFgG").contains(kind))
      out += fmt::sprintf(place, number(value));
    else
      throw Error("'format' knows no '{}'", place);
  }
  if (next != values.end()) throw Error("'format' has more values than places");
  return out;
}
std::size_t size_of_formatted(Arguments arguments) {
  return arguments[0]->is_string() ? times(std::ranges::count(to_text(*arguments[0]), '%'), kWidest) : 0;
}

JsonValue items(Arguments arguments) {
  if (!arguments[0]->is_object()) refuse("has no members", *arguments[0]);
  JsonValue pairs = JsonValue::array();
  for (const auto& [name, value] : arguments[0]->items()) pairs.push_back({name, value});
  return pairs;
}

JsonValue range(Arguments arguments) {
  const bool has_start = is_given(arguments, 1);
  const std::int64_t start = has_start ? integer(*arguments[0]) : 0, end = integer(*arguments[has_start ? 1 : 0]);
  JsonValue numbers = JsonValue::array();
  for (std::int64_t i = start; i < end; ++i) numbers.push_back(i);
  return numbers;
}
std::size_t size_of_range(Arguments arguments) {
  const double start = is_given(arguments, 1) ? number(*arguments[0]) : 0, end = number(*arguments.back());
  return end > start ? static_cast<std::size_t>(std::min(end - start, 1e15)) * size_of(0) : 0;
}

// The facts of a loop, counted from 1 as well.
JsonValue loop_facts(Arguments arguments) {
  JsonValue facts = *arguments[0];
  facts["index0"] = facts["index"];
  facts["index"] = facts["index"].get<std::int64_t>() + 1;
  facts.erase("key");
  return facts;
}

JsonValue make_list(Arguments arguments) {
  JsonValue list = JsonValue::array();
  for (const JsonValue* one : arguments) list.push_back(is_undefined(*one) ? JsonValue() : *one);
  return list;
}
JsonValue make_object(Arguments arguments) {
  JsonValue object = JsonValue::object();
  for (std::size_t i = 0; i < arguments.size(); i += 2)
    object[to_text(*arguments[i])] = is_undefined(*arguments[i + 1]) ? JsonValue() : *arguments[i + 1];
  return object;
}

}  // namespace

const Language kAnswers{
    .functions =
        {
            {"+", {add}},
            {"-", {subtract}},
            {"*", {multiply, size_of_multiple}},
            {"/", {divide}},
            {"//", {divide_whole}},
            {"%", {remainder, size_of_formatted}},
            {"**", {power}},
            {"~", {concatenate}},
            {"==", {[](Arguments all) -> JsonValue { return equal(*all[0], *all[1]); }}},
            {"!=", {[](Arguments all) -> JsonValue { return !equal(*all[0], *all[1]); }}},
            {"<", {[](Arguments all) -> JsonValue { return less(*all[0], *all[1]); }}},
            {">", {[](Arguments all) -> JsonValue { return less(*all[1], *all[0]); }}},
            {"<=", {[](Arguments all) -> JsonValue { return !less(*all[1], *all[0]); }}},
            {">=", {[](Arguments all) -> JsonValue { return !less(*all[0], *all[1]); }}},
            {"in", {[](Arguments all) -> JsonValue { return contains(*all[1], *all[0]); }}},
            {"not", {[](Arguments all) -> JsonValue { return !is_true(*all[0]); }}},
            {"[]", {item, size_of_list}},
            {"[:]", {slice, size_of_list}},
            {"[,]", {make_list}},
            {"{,}", {make_object}},
            {"loop", {loop_facts}},
            {"elements", {to_list, size_of_list}},

            {"default", {or_default, {}, "value default_value? boolean?"}},
            {"d", {or_default, {}, "value default_value? boolean?"}},
            {"first", {first, size_of_list, "value"}},
            {"format", {format, size_of_formatted, "value …"}},
            {"int", {to_integer, {}, "value default? base?"}},
            {"items", {items, {}, "value"}},
            {"join", {join_with, size_of_joined, "value d?"}},
            {"last", {last, size_of_list, "value"}},
            {"length", {length, size_of_list, "value"}},
            {"list", {to_list, size_of_list, "value"}},
            {"lower", {lower, {}, "value"}},
            {"replace", {replace, size_of_replaced, "value old new count?"}},
            {"string", {to_string, {}, "value"}},
            {"trim", {trim, size_of_list, "value chars?"}},
            {"upper", {upper, {}, "value"}},

            {".endswith",
             {[](Arguments all) -> JsonValue { return to_text(*all[0]).ends_with(to_text(*all[1])); },
              {},
              "value end"}},
            {".items", {items, {}, "value"}},
            {".lower", {lower, {}, "value"}},
            {".replace", {replace, size_of_replaced, "value old new count?"}},
            {".split", {split, size_of_list, "value sep? maxsplit?"}},
            {".startswith",
             {[](Arguments all) -> JsonValue { return to_text(*all[0]).starts_with(to_text(*all[1])); },
              {},
              "value start"}},
            {".strip", {trim, size_of_list, "value chars?"}},
            {".upper", {upper, {}, "value"}},

            {"is defined", {[](Arguments all) -> JsonValue { return !is_undefined(*all[0]); }, {}, "value"}},
            {"is undefined", {[](Arguments all) -> JsonValue { return is_undefined(*all[0]); }, {}, "value"}},
            {"is none", {[](Arguments all) -> JsonValue { return all[0]->is_null(); }, {}, "value"}},
            {"is string", {[](Arguments all) -> JsonValue { return all[0]->is_string(); }, {}, "value"}},
            {"is number", {[](Arguments all) -> JsonValue { return all[0]->is_number(); }, {}, "value"}},
            {"is mapping", {[](Arguments all) -> JsonValue { return all[0]->is_object(); }, {}, "value"}},
            {"is even", {[](Arguments all) -> JsonValue { return integer(*all[0]) % 2 == 0; }, {}, "value"}},
            {"is odd", {[](Arguments all) -> JsonValue { return integer(*all[0]) % 2 != 0; }, {}, "value"}},

            {"range(", {range, size_of_range, "start stop?"}},
        },
    .is_true = is_true,
    .missing = kUndefined,
    .budget = 4'000'000,
};

}  // namespace templates
