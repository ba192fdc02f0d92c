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

// Expressions. What doesn't exist has the value that the language says.
struct Expression;
struct Constant {
  JsonValue value;
};
struct Context {  // the value that is worked on, or one of those around it
  std::size_t above = 0;
};
inline constexpr Context kRoot{static_cast<std::size_t>(-1)};
struct Loop {  // an object with "key", "index", "first", "last" and "length" of the innermost loop, or of one around it
  std::size_t above = 0;
};
struct Variable {  // as Set made it here or further out, or else a member of the root
  std::string name;
};
struct Member {
  std::vector<Expression> object_and_key;
};
struct Call {
  std::string function;
  std::vector<Expression> arguments;
};
struct Choice {  // only the value that is chosen is worked out
  std::vector<Expression> condition_then_otherwise;
};
struct First {  // the first value that is true (or false), or else the last: "a or b" (or "a and b")
  bool wanted;
  std::vector<Expression> values;
};
struct Expression : std::variant<Constant, Context, Loop, Variable, Member, Call, Choice, First> {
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
struct Set {  // until the end of the innermost Each or With
  std::string variable;
  Expression value;
};
struct Statement : std::variant<Text, Output, If, Each, With, Set> {
  using variant::variant;
};

// What differs from one notation to the next, beside the grammar.
using Arguments = std::span<const JsonValue* const>;
struct Function {
  JsonValue (*call)(Arguments arguments);
  std::size_t (*size)(Arguments arguments) = nullptr;  // of the result, where it can be larger than the arguments
  std::string_view parameters = {};                    // their names, for grammars that use them
};
std::string to_text(const JsonValue& value);  // nothing for what is null or doesn't exist
struct Language {
  std::map<std::string_view, Function> functions;
  bool (*is_true)(const JsonValue& value);
  std::string (*to_text)(const JsonValue& value) = &templates::to_text;
  std::string (*escape)(std::string_view text) = nullptr;
  JsonValue missing = nullptr;  // a discarded value has no members: asking for one is an error
  // What one rendering may spend: the bytes of all values that it makes, and some for each step. Nothing is made that
  // can't be paid for, so that templates of strangers neither run for long nor fill the memory.
  std::size_t budget = SIZE_MAX;
};

// About how many bytes a value takes.
std::size_t size_of(const JsonValue& value);

class Template {
 public:
  Template(const Language& language, Block body) : language_(language), body_(std::move(body)) {}

  std::string render(const JsonValue& data) const;

 private:
  const Language& language_;
  Block body_;
};

}  // namespace templates
