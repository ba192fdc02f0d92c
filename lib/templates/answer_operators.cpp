/*
 * Carries out the operators of the expressions, and also what is written with brackets, such as
 * lists, objects, places and slices, and the facts of a loop. The table at the end ties each sign
 * to its function, with an estimate where the result can outgrow a number. Whole numbers and flags
 * are calculated in 64 bits, where an overflow is an error; as soon as one side is something else,
 * calculate turns to doubles. Operators with two sides read both without asking, so the caller
 * must pass both.
 */
#include <algorithm>
#include <cmath>

#include "templates/answer_functions.hpp"
#include "templates/answer_values.hpp"
#include "text/error.hpp"

namespace templates {
namespace {

using namespace answers;

bool are_whole(Arguments arguments) {
  return std::ranges::all_of(arguments, [](auto* one) { return one->is_number_integer() || one->is_boolean(); });
}

// What is infinite, or no number at all, has no text.
double finite(double value) {
  if (!std::isfinite(value)) throw Error("a number is too large");
  return value;
}

// "whole" works like the overflow builtins: it stores its result through the pointer and returns
// true if that didn't fit. "broken" gets both sides as doubles, so 1 + 2.5 is 3.5. A whole result
// that is too large doesn't become a double but an error.
template <class Whole, class Broken>
JsonValue calculate(Arguments arguments, Whole whole, Broken broken) {
  if (!are_whole(arguments)) return finite(broken(number(*arguments[0]), number(*arguments[1])));
  std::int64_t result;
  if (whole(integer(*arguments[0]), integer(*arguments[1]), &result)) throw Error("a number is too large");
  return result;
}

JsonValue add(Arguments arguments) {
  const JsonValue &a = *arguments[0], &b = *arguments[1];
  if (a.is_string() && b.is_string()) return text_of(a) + text_of(b);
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
  // 3 * "ab" becomes "ab" * 3, so that below only the first side can be a text or a list. The call
  // goes one level deep, as the new first side is no number.
  if (a.is_number() && !b.is_number()) return multiply(std::array{&b, &a});
  if (a.is_string()) {
    std::string text;
    // A count of zero or less gives an empty text.
    for (std::int64_t i = integer(b); i > 0; --i) text += a.get_ref<const std::string&>();
    return text;
  }
  if (a.is_array()) {
    JsonValue list = JsonValue::array();
    // Without the check for an empty list, a huge count would keep the loop busy with adding
    // nothing.
    for (std::int64_t i = integer(b); i > 0 && !a.empty(); --i) list.insert(list.end(), a.begin(), a.end());
    return list;
  }
  return calculate(
      arguments, [](auto x, auto y, auto* all) { return __builtin_mul_overflow(x, y, all); },
      std::multiplies<double>());
}
std::size_t times_any(const JsonValue& size, const JsonValue& count) {
  // The sign is checked before the count is read as unsigned, where -1 would turn into a huge
  // number.
  return count.is_number_integer() && count > 0 ? times(size_of(size), count.get<std::size_t>()) : 0;
}
// multiply accepts the count on either side, so both readings are tried and the larger one counts.
std::size_t size_of_multiple(Arguments arguments) {
  return std::max(times_any(*arguments[0], *arguments[1]), times_any(*arguments[1], *arguments[0]));
}

// Must run before whole numbers are divided, as x / 0 is undefined in C++. 0.0 is refused like 0.
void refuse_zero(Arguments arguments) {
  if (number(*arguments[1]) == 0) throw Error("a division by zero");
}

JsonValue divide(Arguments arguments) {
  refuse_zero(arguments);
  return number(*arguments[0]) / number(*arguments[1]);
}

// fmod gives the sign of x, but the result shall have that of y: for -1 and 4 it yields -1, and
// adding 4 makes 3. For 5.5 and -2 it goes from 1.5 to -0.5.
double rest(double x, double y) {
  const double left = std::fmod(x, y);
  return left != 0 && (left < 0) != (y < 0) ? left + y : left;
}

// Both round towards minus infinity, so that -1 % 4 is 3.
JsonValue divide_whole(Arguments arguments) {
  refuse_zero(arguments);
  // C++ cuts whole quotients towards zero, so 1 is taken off if there is a rest and the signs
  // differ: -7 // 2 is -3 - 1 = -4. For doubles the rest goes first, and round removes what
  // inexact division leaves: 7.5 // 2 is (7.5 - 1.5) / 2 = 3.
  return calculate(
      arguments,
      [](std::int64_t x, std::int64_t y, std::int64_t* result) {
        // The smallest number divided by -1 doesn't fit into 64 bits and is undefined in C++.
        // Subtracting from 0 gives the same quotient and reports the overflow.
        if (y == -1) return __builtin_sub_overflow(0, x, result);
        *result = x / y - (x % y != 0 && (x < 0) != (y < 0));
        return false;
      },
      [](double x, double y) { return std::round((x - rest(x, y)) / y); });
}

JsonValue remainder(Arguments arguments) {
  // Texts must leave before the check for zero, as "%d" % 0 is a fine thing to print.
  if (arguments[0]->is_string()) return format(arguments);
  refuse_zero(arguments);
  return calculate(
      arguments,
      [](std::int64_t x, std::int64_t y, std::int64_t* result) {
        *result = y == -1 ? 0 : x % y;
        if (*result != 0 && (*result < 0) != (y < 0)) *result += y;
        return false;
      },
      rest);
}

JsonValue power(Arguments arguments) {
  // A negative exponent gives a broken number even for whole sides: 2 ** -1 is 0.5. 0 ** -1 is
  // infinite and refused by finite.
  if (!are_whole(arguments) || integer(*arguments[1]) < 0)
    return finite(std::pow(number(*arguments[0]), number(*arguments[1])));
  // The double only judges the size, as it can't hold every large whole number exactly; the loop
  // below multiplies exactly. 2 ** 62 passes, 2 ** 63 is refused.
  const double result = std::pow(number(*arguments[0]), number(*arguments[1]));
  if (std::abs(result) >= 0x1p63) throw Error("a number is too large");
  std::int64_t base = integer(*arguments[0]), exact = 1;
  // These bases pass the check of the size with any exponent, and the loop could run almost
  // without end. For all others at most 62 rounds remain.
  if (base == 0 || base == 1 || base == -1) return static_cast<std::int64_t>(result);
  for (std::int64_t i = integer(*arguments[1]); i > 0; --i) exact *= base;
  return exact;
}

JsonValue concatenate(Arguments arguments) { return text_of(*arguments[0]) + text_of(*arguments[1]); }

// Flags are 1 and 0 among numbers.
bool equal(const JsonValue& a, const JsonValue& b) {
  // Flags are turned into numbers only against numbers, as JSON values of different kinds are
  // otherwise unequal. So true == 1 holds.
  if (a.is_boolean() && b.is_number()) return b == integer(a);
  if (a.is_number() && b.is_boolean()) return a == integer(b);
  return a == b || (is_undefined(a) && is_undefined(b));
}

bool less(const JsonValue& a, const JsonValue& b) {
  // The JSON library would order values of different kinds by their kind, which says nothing to a
  // reader. Flags aren't included, so true < 2 is refused.
  const bool comparable = (a.is_number() && b.is_number()) || (a.is_string() && b.is_string());
  if (!comparable) refuse("has no order with every other value", a);
  return a < b;
}

bool contains(const JsonValue& all, const JsonValue& one) {
  if ((all.is_string() && !one.is_string()) || (all.is_object() && one.is_structured())) refuse("is nowhere", one);
  if (all.is_string()) return find_part(text_of(all), text_of(one)) != std::string::npos;
  // Uses equal instead of the library's own comparison, so that 1 is found in [true] just as 1 ==
  // true holds.
  return std::ranges::any_of(elements(all), [&](const JsonValue& element) { return equal(element, one); });
}

// Places in texts and lists. Negative ones count from the end.
JsonValue item(Arguments arguments) {
  const JsonValue &all = *arguments[0], &key = *arguments[1];
  if (is_undefined(all)) refuse("has no elements", all);
  // Asking a constant object for a name it lacks is undefined in the JSON library, so contains
  // comes first. A missing name gives an undefined value, and only asking that for an element is
  // an error.
  if (all.is_object()) return key.is_string() && all.contains(text_of(key)) ? all[text_of(key)] : kUndefined;
  if (!key.is_number_integer() && !key.is_boolean()) return kUndefined;
  const JsonValue list = elements(all);
  const auto size = static_cast<std::int64_t>(list.size());
  // With three elements, -1 becomes 2. -4 becomes -1, which is outside and gives an undefined
  // value.
  const std::int64_t place = integer(key) < 0 ? integer(key) + size : integer(key);
  return place >= 0 && place < size ? list[static_cast<std::size_t>(place)] : kUndefined;
}

JsonValue slice(Arguments arguments) {
  if (is_undefined(*arguments[0]) || arguments[0]->is_object()) refuse("has no elements", *arguments[0]);
  const JsonValue all = elements(*arguments[0]);
  const auto size = static_cast<std::int64_t>(all.size());
  const std::int64_t step = is_given(arguments, 3) ? integer(*arguments[3]) : 1;
  if (step == 0) throw Error("a slice with a step of zero");
  // Forwards, places run from 0 to size; backwards, from size - 1 to -1, as the end then lies
  // before the first element. With five elements and a step of -1 the limits are -1 and 4.
  const std::int64_t first = step > 0 ? 0 : -1, last = first + size;  // where places end
  auto place = [&](std::size_t i, std::int64_t otherwise) {
    if (!is_given(arguments, i)) return otherwise;
    const std::int64_t given = integer(*arguments[i]);
    // Negative places are first counted from the end, then clamped: with five elements, -10
    // becomes -5 and then 0. Thus the loop below reaches only places that exist.
    return std::clamp(given < 0 ? given + size : given, first, last);
  };
  JsonValue part = JsonValue::array();
  const std::int64_t end = place(2, step > 0 ? last : first);
  // "abcde"[::-2] starts at 4, takes 4, 2 and 0, and stops at -2: "eca".
  for (std::int64_t i = place(1, step > 0 ? first : last); step > 0 ? i < end : i > end;) {
    part.push_back(all[static_cast<std::size_t>(i)]);
    // A huge step can overflow, and the wrapped place might lie within the limits again.
    if (__builtin_add_overflow(i, step, &i)) break;
  }
  return arguments[0]->is_string() ? join(part, "") : part;
}

// The facts of a loop, counted from 1 as well, and the elements before and after this one.
JsonValue loop_facts(Arguments arguments) {
  const JsonValue& loop = *arguments[0];
  const auto index = loop["index"].get<std::int64_t>(), length = loop["length"].get<std::int64_t>();
  // For the second of three elements, index0 is 1, index 2, revindex 2 and revindex0 1. The depth
  // stays 1, as Jinja counts only recursive loops there.
  JsonValue facts{{"first", loop["first"]},
                  {"last", loop["last"]},
                  {"length", length},
                  {"index", index + 1},
                  {"index0", index},
                  {"revindex", length - index},
                  {"revindex0", length - index - 1},
                  {"depth", 1},
                  {"depth0", 0}};
  // The first element has none before it and the last none after it. The member is then left out,
  // and asking for it gives an undefined value.
  if (!is_undefined(*arguments[1])) facts["previtem"] = *arguments[1];
  if (!is_undefined(*arguments[2])) facts["nextitem"] = *arguments[2];
  return facts;
}

JsonValue make_list(Arguments arguments) {
  JsonValue list = JsonValue::array();
  // Undefined elements become null, so a list holds none of them; make_object does the same with
  // its values.
  for (const JsonValue* one : arguments) list.push_back(is_undefined(*one) ? JsonValue() : *one);
  return list;
}
JsonValue make_object(Arguments arguments) {
  JsonValue object = JsonValue::object();
  // Names and values take turns, so their number must be even. Of two equal names the later one
  // wins.
  for (std::size_t i = 0; i < arguments.size(); i += 2)
    object[text_of(*arguments[i])] = is_undefined(*arguments[i + 1]) ? JsonValue() : *arguments[i + 1];
  return object;
}

}  // namespace

// The four comparisons all go back to less, with sides swapped or the result negated. "in" swaps
// its sides, as contains wants the container first.
Functions answer_operators() {
  return {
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
      {"elements", {[](Arguments all) -> JsonValue { return elements(*all[0]); }, size_of_list}},
  };
}

}  // namespace templates
