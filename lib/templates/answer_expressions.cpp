/*
 * Parses the expressions of a template by recursive descent and returns them as a tree. Each level
 * of binding has its method, which calls the one that binds tighter: conditions, "or", "and",
 * "not", comparisons, arithmetic, signs with filters, members, and single values at the bottom.
 * All of them consume the text from the front of rest_, so what one leaves is where the next goes
 * on. Operators, filters, tests and indexes become calls of named functions, and operations_
 * limits how large an expression can grow.
 */
#include "templates/answer_expressions.hpp"

#include <algorithm>
#include <array>

#include "templates/answer_functions.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace templates {

Expression call(std::string function, Expression first) {
  std::vector<Expression> arguments;
  // Elements of an initializer list could only be copied; push_back moves the tree.
  arguments.push_back(std::move(first));
  return Call{std::move(function), std::move(arguments)};
}

static Expression call(std::string function, Expression first, Expression second) {
  Expression made = call(std::move(function), std::move(first));
  // The other overload returns a Call in all cases, so std::get can't throw.
  std::get<Call>(made).arguments.push_back(std::move(second));
  return made;
}

// a.b and a["b"] both end here and give the same node.
static Expression member(Expression object, std::string name) {
  std::vector<Expression> both;
  both.push_back(std::move(object));
  both.push_back(Constant{std::move(name)});
  return Member{std::move(both)};
}

// From what binds least to what binds most.
void AnswerExpressions::count_operation() {
  // Brackets, "not" and "-" lead to recursion, and each of them is counted, so a long row of "("
  // ends with this error before the stack is used up.
  if (++operations_ > kDeepest) throw Error("an expression is too long");
}

Expression AnswerExpressions::take_expression() {
  count_operation();
  Expression value = take_alternative();
  // The value stands before its condition in the text but after it in the Choice: condition,
  // value, alternative. Without "else" the alternative is the missing value. As "else" takes a
  // whole expression, a if x else b if y else c groups as a if x else (b if y else c).
  while (skip_word("if")) {
    count_operation();
    std::vector<Expression> parts;
    parts.push_back(take_alternative());
    parts.push_back(std::move(value));
    parts.push_back(skip_word("else") ? take_expression() : Expression(Constant{kAnswers.missing}));
    value = Choice{std::move(parts)};
  }
  return value;
}

Expression AnswerExpressions::take_alternative() {
  // `wanted` is the truth that settles a row: true for "or", false for "and". a or b and c becomes
  // a First of a and an inner First of b and c.
  return take_first("or", true, [this] { return take_first("and", false, [this] { return take_negation(); }); });
}

Expression AnswerExpressions::take_first(std::string_view word, bool wanted, auto take_next) {
  // A row such as a or b or c becomes one node with three values, so long rows don't make the tree
  // deeper. A single value is passed on without a node around it.
  std::vector<Expression> values;
  do values.push_back(take_next());
  while (skip_word(word));
  return values.size() == 1 ? std::move(values[0]) : First{wanted, std::move(values)};
}

Expression AnswerExpressions::take_negation() {
  if (!skip_word("not")) return take_comparison();
  count_operation();
  // "not" binds less than comparisons: not a == b means not (a == b). The recursion allows "not
  // not a".
  return call("not", take_negation());
}

Expression AnswerExpressions::take_comparison() {
  Expression value = take_operation(0);
  std::string_view sign = take_comparison_sign();
  if (sign.empty()) return value;
  // "not in" has no function of its own; it becomes "not" around "in".
  value = call(std::string(sign == "not in" ? "in" : sign), std::move(value), take_operation(0));
  // a < b < c would otherwise leave its second sign for the caller to stumble over.
  if (!take_comparison_sign().empty()) throw Error("only two values can be compared at once");
  return sign == "not in" ? call("not", std::move(value)) : value;
}

std::string_view AnswerExpressions::take_comparison_sign() {
  // The signs of two characters come first; "<" tried before "<=" would leave the "=" behind.
  for (std::string_view sign : {"==", "!=", "<=", ">=", "<", ">"})
    if (skip(sign)) return sign;
  if (skip_word("in")) return "in";
  // "not" may be consumed without an "in" after it. The text is then put back, as if nothing had
  // been tried.
  const std::string_view before = rest_;
  if (skip_word("not") && skip_word("in")) return "not in";
  rest_ = before;
  return {};
}

// a + b * c
Expression AnswerExpressions::take_operation(std::size_t level) {
  constexpr std::array<std::array<std::string_view, 4>, 4> kLevels{
      {{"+", "-"}, {"~"}, {"*", "//", "/", "%"}, {"**"}}};  // "**" before "*"
  // Past the last level there are no more operators between two values, only signs, filters and
  // values.
  if (level == kLevels.size()) return take_signed(true);
  Expression value = take_operation(level + 1);
  // Each turn wraps what was read so far, so equal levels group from the left: a - b - c is (a -
  // b) - c, and "**" does the same.
  while (true) {
    // The empty texts only fill up the shorter levels. "//" is listed before "/" so that it isn't
    // taken for two signs.
    const auto sign = std::ranges::find_if(kLevels[level], [&](std::string_view one) {
      return !one.empty() && !is_closing() && !(one == "*" && rest_.starts_with("**")) && skip(one);
    });
    if (sign == kLevels[level].end()) return value;
    count_operation();
    value = call(std::string(*sign), std::move(value), take_operation(level + 1));
  }
}

// In "{{ a -}}" the minus belongs to the closing mark and in "a %}" the percent sign does, so
// neither may be taken as an operator. The blanks skipped here stay skipped, which the comparison
// with "**" in take_operation relies on.
bool AnswerExpressions::is_closing() {
  skip_blanks();
  return rest_.starts_with("-}}") || rest_.starts_with("-%}") || rest_.starts_with("%}");
}

// Filters and tests belong to all of -a|abs, but members to what stands before them.
Expression AnswerExpressions::take_signed(bool with_filters) {
  Expression value;
  if (skip("-")) {
    count_operation();
    // -a is computed as 0 - a. The operand is read without filters, so that -a|abs becomes abs(0 -
    // a), while -a.b still negates a.b.
    value = call("-", Constant{0}, take_signed(false));
  } else {
    value = take_members(take_value());
  }
  // Filters and tests apply from left to right: a|f|g becomes g(f(a)). A test is looked up as "is
  // " and its name, and "is not" wraps the result in "not".
  while (with_filters) {
    std::string function;
    bool is_negated = false;
    if (skip("|")) {
      function = take_name();
    } else if (skip_word("is")) {
      is_negated = skip_word("not");
      function = "is " + std::string(take_name());
    } else {
      break;
    }
    value = take_call(std::move(function), std::move(value));
    if (is_negated) value = call("not", std::move(value));
  }
  return value;
}

// The arguments may have names, and their brackets may be missing where there are none.
Expression AnswerExpressions::take_call(std::string function, std::optional<Expression> value) {
  count_operation();
  // The form of the name tells the kinds apart: filters have the bare name, tests begin with "is
  // ", methods with '.', and free functions end with '('.
  const auto known = kAnswers.functions.find(function);
  if (known == kAnswers.functions.end() || known->second.parameters.empty())
    throw Error("there is no '{}'", function.substr(0, function.find('(')));
  // Parameter names are separated by blanks. A '?' at the end marks one that may be left out, and
  // a final "…" allows any number of further values.
  const std::vector<std::string_view> parameters = text::split(known->second.parameters, ' ');
  const bool has_more = parameters.back() == "…";

  std::vector<Expression> arguments;
  // What stands before the filter, test or method takes the first parameter.
  if (value) arguments.push_back(*std::move(value));
  // "()" gives no arguments, and a comma before the closing bracket is allowed, as the bracket is
  // looked for after each one.
  for (bool more = skip("(") && !skip(")"); more; more = !skip(")")) {
    // A name may be that of an argument or begin an expression; only a single '=' after it
    // decides. Otherwise, as in f(a == b), the text is put back and read as an expression.
    const std::string_view before = rest_;
    std::size_t place = arguments.size();
    const std::string_view name = is_name_next() ? take_name() : "";
    if (!name.empty() && !rest_.starts_with("==") && skip("=")) {
      place =
          std::ranges::find_if(parameters, [&](auto one) { return one == name || one == std::string(name) + '?'; }) -
          parameters.begin();
      // Named arguments may leave parameters out but not go back to one that already has its
      // value.
      if (place == parameters.size() || place < arguments.size()) throw Error("'{}' is not expected", name);
    } else {
      rest_ = before;
    }
    // Fills the parameters that a name jumped over. With the parameters "value a? b?", x|f(b=1)
    // gives x, missing, 1. Without a name `place` is the current size and nothing is added.
    arguments.resize(place, Constant{kAnswers.missing});
    arguments.push_back(take_expression());
    if (!skip(",") && !rest_.starts_with(')')) throw Error("')' is missing before '{}'", next());
  }
  // "…" has no '?' and is counted as well, so it is taken off again: "a b? …" needs one value.
  const std::size_t least = std::ranges::count_if(parameters, [](auto one) { return !one.ends_with('?'); }) - has_more;
  if (arguments.size() < least || (arguments.size() > parameters.size() && !has_more))
    throw Error("'{}' takes other values", function);
  return Call{std::move(function), std::move(arguments)};
}

Expression AnswerExpressions::take_members(Expression value) {
  // Each turn wraps the value so far, so a.b[0].c is read from left to right.
  while (true) {
    if (skip(".")) {
      count_operation();
      std::string name(take_name());
      if (rest_.starts_with('(')) {
        // The object becomes the first argument of the method.
        value = take_call('.' + name, std::move(value));
      } else {
        value = member(std::move(value), std::move(name));
      }
    } else if (skip("[")) {
      value = take_item(std::move(value));
    } else {
      return value;
    }
  }
}

// a["name"], a[0], a[1:3], a[::2]
Expression AnswerExpressions::take_item(Expression value) {
  count_operation();
  std::vector<Expression> arguments;
  arguments.push_back(std::move(value));
  bool is_slice = false;
  while (!skip("]")) {
    if (skip(":")) {
      // Nothing before the first ':' means a missing start. In a[::2] this adds one missing value,
      // the second ':' right behind adds another for the end, and with 2 the call gets four
      // arguments: a, missing, missing, 2.
      if (!is_slice && arguments.size() == 1) arguments.push_back(Constant{kAnswers.missing});
      is_slice = true;
      skip_blanks();
      // A ':' or ']' right after this ':' means that the part between them was left out.
      if (rest_.starts_with(':') || rest_.starts_with(']')) arguments.push_back(Constant{kAnswers.missing});
    } else {
      arguments.push_back(take_expression());
      skip_blanks();
      if (!rest_.starts_with(':') && !rest_.starts_with(']')) throw Error("']' is missing before '{}'", next());
    }
  }
  // The object itself is counted too: two arguments are an index, three or four a slice.
  if (arguments.size() < 2 || arguments.size() > 4) throw Error("'[' needs one value, or two or three with ':'");
  // A fixed text as the key makes a plain member. Other keys, such as numbers or variables, stay a
  // "[]" call.
  if (const auto* key = std::get_if<Constant>(&arguments[1]); !is_slice && key && key->value.is_string())
    return member(std::move(arguments[0]), key->value.get<std::string>());
  return Call{is_slice ? "[:]" : "[]", std::move(arguments)};
}

Expression AnswerExpressions::take_value() {
  skip_blanks();
  if (rest_.starts_with('"') || rest_.starts_with('\'')) return Constant{take_quoted()};
  if (is_digit_next()) return Constant{take_number()};
  if (skip("[")) return take_list("]");
  if (skip("{")) return take_object();
  if (skip("(")) {
    // Round brackets make the same lists as square ones: () is empty and (a,) has one element, but
    // (a) is just a.
    if (skip(")")) return Call{"[,]", {}};
    Expression value = take_expression();
    if (skip(")")) return value;
    expect(",");
    // The first element was read before the comma showed that this is a list, so it is put in
    // front afterwards.
    Expression list = take_list(")");
    auto& elements = std::get<Call>(list).arguments;
    elements.insert(elements.begin(), std::move(value));
    return list;
  }
  std::string name(take_name());
  // There is no value before a free function, so its arguments begin with those in the brackets.
  if (rest_.starts_with('(')) return take_call(name + '(', {});
  if (name == "true" || name == "True") return Constant{true};
  if (name == "false" || name == "False") return Constant{false};
  if (name == "none" || name == "None") return Constant{nullptr};
  // Outside of loops "loop" is a variable like others.
  if (name == "loop" && loops_ > 0) return loop_facts();
  return Variable{std::move(name)};
}

Expression AnswerExpressions::take_list(std::string_view end) {
  std::vector<Expression> elements;
  // The end is looked for before each element, which allows a comma after the last one.
  while (!skip(end)) {
    elements.push_back(take_element());
    if (!skip(",") && !rest_.starts_with(end)) throw Error("'{}' is missing before '{}'", end, next());
  }
  return Call{"[,]", std::move(elements)};
}

Expression AnswerExpressions::take_object() {
  // Keys and values alternate in one row: {"a": 1, "b": 2} gives four arguments. Keys may be
  // expressions too.
  std::vector<Expression> members;
  while (!skip("}")) {
    members.push_back(take_element());
    expect(":");
    members.push_back(take_element());
    if (!skip(",") && !rest_.starts_with('}')) throw Error("'}}' is missing before '{}'", next());
  }
  return Call{"{,}", std::move(members)};
}

// Lists of plain values may be long.
Expression AnswerExpressions::take_element() {
  // An element that turns out to be a constant gives its count back; others keep theirs, so the
  // limit still holds for nested or computed elements.
  const int before = operations_;
  Expression value = take_expression();
  if (std::holds_alternative<Constant>(value)) operations_ = before;
  return value;
}

// The depth keeps the elements of nested loops apart.
std::string AnswerExpressions::elements_of_loop(int depth) { return fmt::format("elements {}", depth); }

// What "loop" stands for.
Expression AnswerExpressions::loop_facts() const {
  // The element before or after the current one, as an expression: the loop's elements at its
  // index minus or plus 1. The place is computed, where other members have a constant name.
  const auto neighbour = [this](std::string sign) {
    Expression place = call(std::move(sign), Member{{Loop{}, Constant{"index"}}}, Constant{1});
    return Member{{Variable{elements_of_loop(loops_)}, std::move(place)}};
  };
  // The call gets three arguments: the loop, the element before and the element after.
  Expression facts = call("loop", Loop{}, neighbour("-"));
  std::get<Call>(facts).arguments.push_back(neighbour("+"));
  return facts;
}

}  // namespace templates
