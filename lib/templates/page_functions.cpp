/*
 * Supplies the functions that expressions in pages can call, together with the rules for truth and
 * escaping. The functions share one signature, taking pointers to evaluated values and giving a
 * JSON value, so that the table at the end can list them by name. "and", "or" and "not" decide by
 * the same is_true() that the table hands out as the rule of the language.
 */
#include "templates/page_functions.hpp"

#include <algorithm>
#include <functional>

#include "json/writer.hpp"
#include "logging/log.hpp"
#include "text/error.hpp"

namespace templates {
namespace {

// An empty list is false but an empty object is true, unlike in answers::is_true(). Null is false.
bool is_true(const JsonValue& value) {
  if (value.is_string()) return !value.get_ref<const std::string&>().empty();
  if (value.is_array()) return !value.empty();
  if (value.is_number()) return value != 0;
  return value.is_object() || value == true;
}

// Text that is already escaped is escaped again: "&lt;" becomes "&amp;lt;".
std::string escape(std::string_view text) {
  std::string out;
  for (char c : text) switch (c) {
      case '"':
        out += "&quot;";
        break;
      case '&':
        out += "&amp;";
        break;
      case '\'':
        out += "&#x27;";
        break;
      case '<':
        out += "&lt;";
        break;
      case '>':
        out += "&gt;";
        break;
      case '`':
        out += "&#x60;";
        break;
      default:
        out += c;
    }
  return out;
}

template <class Compare>
JsonValue compare(Arguments arguments) {
  if (arguments.size() != 2) throw Error("a comparison takes two values");
  return Compare()(*arguments[0], *arguments[1]);
}

// Gives true or false and not the value that decided. Without arguments "and" is true, "or" is
// false and "not" is true.
JsonValue all_true(Arguments arguments) {
  return std::ranges::all_of(arguments, [](auto* one) { return is_true(*one); });
}
JsonValue any_true(Arguments arguments) {
  return std::ranges::any_of(arguments, [](auto* one) { return is_true(*one); });
}
JsonValue none_true(Arguments arguments) { return !any_true(arguments).get<bool>(); }

JsonValue length(Arguments arguments) {
  if (arguments.size() != 1) throw Error("'len' takes one value");
  const JsonValue& value = *arguments[0];
  // Counts bytes, so "é" in UTF-8 has length 2. Numbers, booleans and null have length 0.
  if (value.is_string()) return value.get_ref<const std::string&>().size();
  return value.is_structured() ? value.size() : 0;
}

JsonValue log(Arguments arguments) {
  std::string line;
  for (const JsonValue* one : arguments) {
    // Empty texts at the front leave no blank, since the line is still empty after them.
    if (!line.empty()) line += ' ';
    line += one->is_string() ? one->get<std::string>() : json::to_text(*one);
  }
  // Passed as an argument, because braces within the line would otherwise be read as a format.
  logging::info("{}", line);
  return nullptr;
}

}  // namespace

const Language kPages{.functions = {{"eq", {compare<std::equal_to<>>}},
                                    {"ne", {compare<std::not_equal_to<>>}},
                                    {"gt", {compare<std::greater<>>}},
                                    {"gte", {compare<std::greater_equal<>>}},
                                    {"lt", {compare<std::less<>>}},
                                    {"lte", {compare<std::less_equal<>>}},
                                    {"and", {all_true}},
                                    {"or", {any_true}},
                                    {"not", {none_true}},
                                    {"len", {length}},
                                    {"log", {log}}},
                      .is_true = is_true,
                      .escape = escape};

}  // namespace templates
