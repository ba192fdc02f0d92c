#include "json/reader.hpp"
#include "json/writer.hpp"

namespace json {

Token Token::start(Kind kind) {
  Token token;
  token.kind = kind;
  return token;
}

Token Token::of(bool value) {
  Token token = start(boolean);
  token.flag = value;
  return token;
}

Token Token::of(std::uint64_t value) {
  Token token = start(unsigned_integer);
  token.unsigned_value = value;
  return token;
}

Token Token::of(std::int64_t value) {
  if (value >= 0) return of(static_cast<std::uint64_t>(value));
  Token token = start(signed_integer);
  token.signed_value = value;
  return token;
}

Token Token::of(double value) {
  Token token = start(floating);
  token.number = value;
  return token;
}

Token Token::of(std::string_view text) {
  Token token = start(string);
  token.text = text;
  return token;
}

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
