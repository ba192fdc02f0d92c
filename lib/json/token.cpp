/*
 * Names a JSON token in words, together with its value where it holds a single one.
 */
#include "json/reader.hpp"
#include "json/writer.hpp"

namespace json {

std::string describe(const Token& token) {
  switch (token.kind) {
    case Token::null:
      return "null";
    case Token::boolean:
      return token.flag ? "boolean `true`" : "boolean `false`";
    case Token::unsigned_integer:
      return fmt::format("integer `{}`", token.unsigned_value);
    case Token::signed_integer:
      return fmt::format("integer `{}`", token.signed_value);
    // format_double keeps the point of a whole number, so 1.0 reads `1.0` and stays apart from the
    // integer `1`.
    case Token::floating:
      return fmt::format("floating point `{}`", format_double(token.number));
    case Token::string:
      return "string " + quoted(token.text);
    case Token::array:
      return "sequence";
    case Token::object:
      return "map";
  }
  return {};
}

}  // namespace json
