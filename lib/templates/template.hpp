// A text with places that are filled from a JSON value. A grammar turns its notation into these statements; how they
// run is the same for all.
#pragma once
#include <map>
#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "json/value.hpp"

namespace templates {

// Expressions. Whatever doesn't exist is null.
struct Expression;
struct Constant {
  JsonValue value;
};
struct Context {  // the value that is worked on, or one of those around it
  std::size_t above = 0;
};
inline constexpr Context kRoot{static_cast<std::size_t>(-1)};
struct Loop {  // an object with the "key", "index", "first" and "last" of the innermost loop, or of one around it
  std::size_t above = 0;
};
struct Member {
  std::vector<Expression> object_and_key;
};
struct Call {
  std::string function;
  std::vector<Expression> arguments;
};
struct Expression : std::variant<Constant, Context, Loop, Member, Call> {
  using variant::variant;
};

// Statements.
struct Statement;
using Block = std::vector<Statement>;
struct Text {
  std::string text;
};
struct Output {
  Expression value;
  bool escaped = true;
};
struct If {
  Expression condition;
  Block then, otherwise;
};
struct Each {  // works on every element of a list or member of an object
  Expression values;
  Block body, otherwise;  // the latter where there are none
};
struct With {  // works on another value
  Expression value;
  std::shared_ptr<const Block> body;
};
struct Statement : std::variant<Text, Output, If, Each, With> {
  using variant::variant;
};

// What differs from one notation to the next, beside the grammar.
using Function = JsonValue (*)(std::span<const JsonValue* const> arguments);
struct Language {
  std::map<std::string_view, Function> functions;
  bool (*is_true)(const JsonValue& value);
  std::string (*escape)(std::string_view text);
};

class Template {
 public:
  Template(const Language& language, Block body) : language_(language), body_(std::move(body)) {}

  std::string render(const JsonValue& data) const;

 private:
  const Language& language_;
  Block body_;
};

}  // namespace templates
