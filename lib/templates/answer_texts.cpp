/*
 * Holds the filters and methods of texts, and format, which also serves the operator "%". Filters
 * accept whatever text_of can turn into a text; the methods are mostly the same functions, wrapped
 * in a check that they are called on real texts. Changing case and trimming go by whole characters
 * of UTF-8, not by bytes. Where a short template could ask for a huge result, the table at the end
 * adds an estimate worked out from the arguments alone.
 */
#include <algorithm>
#include <cwctype>
#include <fmt/printf.h>
#include <set>

#include "templates/answer_functions.hpp"
#include "templates/answer_values.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace templates {

using namespace answers;

namespace {

// One letter becomes one other. Where it would take several, or the place in the word decides, this is an error.
[[noreturn]] void refuse_case(std::string_view letter) { throw Error("'{}' has no simple other case", letter); }

JsonValue lower(Arguments arguments) {
  const std::string text = text_of(*arguments[0]);
  // "İ" would become an "i" with a separate dot, and "Σ" has another small form at the end of a
  // word.
  for (std::string_view letter : {"İ", "Σ"})
    if (text.contains(letter)) refuse_case(letter);
  return text::to_lower_unicode(text);
}

JsonValue upper(Arguments arguments) {
  // Made once and kept for the life of the program. If the system lacks this locale, it is null,
  // and letters below stay as they are.
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  std::string out;
  for (const std::string& letter : characters(text_of(*arguments[0]))) {
    std::string_view rest = letter;
    const auto old = static_cast<wint_t>(text::take_character(rest));
    const wint_t fresh = locale ? towupper_l(old, locale) : old;
    const bool has_iota_below = old >= 0x1F80 && old <= 0x1FFF;
    // A letter that is still small after the change has no single capital, like "ß", which would
    // need two. Greek letters with an iota below are refused by their range, as their full
    // capitals take two letters as well.
    if (has_iota_below || (locale && iswlower_l(fresh, locale))) refuse_case(letter);
    text::append_character(out, fresh);
  }
  return out;
}

JsonValue trim(Arguments arguments) {
  const std::string text = text_of(*arguments[0]);
  if (!is_given(arguments, 1)) return std::string(text::trim(text));
  const std::vector<std::string> all = characters(text), given = characters(text_of(*arguments[1]));
  // The second argument is a set of characters, not a whole start or end: trimming "xyabcyx" by
  // "xy" leaves "abc".
  const std::set others(given.begin(), given.end());
  auto stays = [&](const std::string& character) { return !others.contains(character); };
  const auto start = std::ranges::find_if(all, stays);
  // The search from the end stops at start. If every character is trimmed, both ends then meet and
  // the result is empty; without this limit, end would lie before start.
  const auto end = std::find_if(all.rbegin(), std::make_reverse_iterator(start), stays).base();
  return join(std::vector(start, end), "");
}

JsonValue replace(Arguments arguments) {
  std::string text = text_of(*arguments[0]);
  const std::string old = text_of(*arguments[1]), fresh = text_of(*arguments[2]);
  // An empty text would be found at the same place again and again.
  if (old.empty()) throw Error("'replace' needs a text to look for");
  std::string out;
  std::size_t done = 0;
  // Counts down to 0, so a count of 0 replaces nothing, and -1 in practice replaces all.
  for (std::int64_t left = is_given(arguments, 3) ? integer(*arguments[3]) : -1; left != 0; --left) {
    // The search goes on in the old text behind the last find, so what was put in isn't searched
    // again: "aaa" with "aa" replaced by "b" is "ba".
    const std::size_t found = find_part(text, old, done);
    if (found == text.npos) break;
    out.append(text, done, found - done).append(fresh);
    done = found + old.size();
  }
  return out.append(text, done);
}
std::size_t size_of_replaced(Arguments arguments) {
  // The text looked for has at least one byte, so there can't be more replacements than bytes in
  // the text.
  return times(text_of(*arguments[0]).size(), text_of(*arguments[2]).size());
}

JsonValue split(Arguments arguments) {
  const std::string text = text_of(*arguments[0]);
  JsonValue parts = JsonValue::array();
  if (is_given(arguments, 1)) {
    const std::string separator = text_of(*arguments[1]);
    if (separator.empty()) throw Error("'split' needs a text to look for");
    std::int64_t left = is_given(arguments, 2) ? integer(*arguments[2]) : -1;
    std::size_t start = 0;
    // left is tested before the search, so "a-b-c" split at "-" with a limit of 1 gives "a" and
    // "b-c". Empty parts are kept, and a text without the separator becomes the only part.
    for (std::size_t end; left-- != 0 && (end = find_part(text, separator, start)) != text.npos;
         start = end + separator.size())
      parts.push_back(text.substr(start, end - start));
    parts.push_back(text.substr(start));
    return parts;
  }
  // Without a separator, runs of white space divide the parts, so none is empty and a blank text
  // gives an empty list.
  for (std::string_view rest = text::trim(text); !rest.empty(); rest = text::trim_start(rest)) {
    std::string_view after = rest;
    while (!after.empty()) {
      // next looks one character ahead; after follows only if that wasn't white space, and so ends
      // right behind the word.
      std::string_view next = after;
      if (text::is_white_space(text::take_character(next))) break;
      after = next;
    }
    parts.push_back(rest.substr(0, rest.size() - after.size()));
    rest = after;
  }
  return parts;
}

// Methods of texts, whose first arguments must be texts, too.
template <auto Function, std::size_t Texts>
JsonValue method(Arguments arguments) {
  // Texts is the number of leading arguments to check, so the count of ".replace" isn't among
  // them. The first must always be a text: 42 | upper works, but the method refuses 42. Optional
  // ones are checked only if given.
  for (std::size_t i = 0; i < Texts; ++i)
    if (i == 0 || is_given(arguments, i))
      if (!arguments[i]->is_string()) refuse("is no text", *arguments[i]);
  return Function(arguments);
}

JsonValue starts_with(Arguments arguments) { return text_of(*arguments[0]).starts_with(text_of(*arguments[1])); }
JsonValue ends_with(Arguments arguments) { return text_of(*arguments[0]).ends_with(text_of(*arguments[1])); }

// The largest number of three digits, as format allows no more for a width or a precision;
// size_of_formatted relies on it too.
constexpr std::size_t kWidest = 999;

}  // namespace

// Each place takes the next value, or those of the list that is the only one.
JsonValue format(Arguments arguments) {
  const std::string pattern = text_of(*arguments[0]);
  std::vector<const JsonValue*> values(arguments.begin() + 1, arguments.end());
  if (values.size() == 1 && values[0]->is_array()) {
    // The list belongs to the arguments, so it outlives the emptied vector, which then takes
    // pointers to its elements.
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
    // A place consists of flags, width, precision and kind. In "%-5.2f" width is 2, dot is 3 and
    // end is 5. If the pattern stops too early, the searches give npos, which the check for a
    // missing kind catches before anything is subtracted.
    std::size_t end = pattern.find_first_not_of("-+ #0", i + 1);
    const std::size_t width = end;
    end = pattern.find_first_not_of("0123456789", end);
    const std::size_t dot = end;
    if (dot < pattern.size() && pattern[dot] == '.') end = pattern.find_first_not_of("0123456789", dot + 1);
    if (end >= pattern.size()) throw Error("'format' misses a kind after '%'");
    // The second length includes the dot, so both allow three digits.
    if (dot - width > 3 || end - dot > 4) throw Error("'format' fills at most {} places", kWidest);
    const std::string place = pattern.substr(i, end + 1 - i);
    // The loop's own step then moves past the kind.
    i = end;
    if (place == "%%") {
      out += '%';
      continue;
    }
    if (next == values.end()) throw Error("'format' misses a value for '{}'", place);
    const JsonValue& value = **next++;
    const char kind = pattern[end];
    if (kind == 's')
      out += fmt::sprintf(place, text_of(value));
    else if (std::string_view("dioxX").contains(kind))
      out += fmt::sprintf(place, value.is_number_float() ? whole_part(number(value)) : integer(value));
    else if (std::string_view("eEfFgG").contains(kind))
      out += fmt::sprintf(place, number(value));
    else
      throw Error("'format' knows no '{}'", place);
  }
  if (next != values.end()) throw Error("'format' has more values than places");
  return out;
}
std::size_t size_of_formatted(Arguments arguments) {
  // "%" between numbers is the remainder and needs no estimate. "%%" is counted as well, though it
  // prints just one character.
  return arguments[0]->is_string() ? times(std::ranges::count(text_of(*arguments[0]), '%'), kWidest) : 0;
}

Functions answer_text_functions() {
  return {
      {"format", {format, size_of_formatted, "value …"}},
      {"lower", {lower, {}, "value"}},
      {"replace", {replace, size_of_replaced, "value old new count?"}},
      {"trim", {trim, size_of_list, "value chars?"}},
      {"upper", {upper, {}, "value"}},

      {".endswith", {method<ends_with, 2>, {}, "value end"}},
      {".lower", {method<lower, 1>, {}, "value"}},
      {".replace", {method<replace, 3>, size_of_replaced, "value old new count?"}},
      {".split", {method<split, 2>, size_of_list, "value sep? maxsplit?"}},
      {".startswith", {method<starts_with, 2>, {}, "value start"}},
      {".strip", {method<trim, 2>, size_of_list, "value chars?"}},
      {".upper", {method<upper, 1>, {}, "value"}},
  };
}

}  // namespace templates
