#include "templates/answer_grammar.hpp"

#include <algorithm>
#include <array>
#include <charconv>

#include "templates/answer_functions.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace templates {
namespace {

// Deeper trees would need more stack than there is. Within one tag, every operation counts, as each may hold the last.
constexpr int kDeepest = 200;

constexpr std::string_view kDigits = "0123456789";
constexpr std::string_view kLetters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789";

Expression call(std::string function, Expression first) {
  std::vector<Expression> arguments;
  arguments.push_back(std::move(first));
  return Call{std::move(function), std::move(arguments)};
}
Expression call(std::string function, Expression first, Expression second) {
  Expression made = call(std::move(function), std::move(first));
  std::get<Call>(made).arguments.push_back(std::move(second));
  return made;
}

class AnswerParser {
 public:
  explicit AnswerParser(std::string_view text) : text_(text), rest_(text) {
    if (rest_.ends_with('\n')) rest_.remove_suffix(1);
  }

  Block run() {
    try {
      Block block = take_block();
      if (!ending_.empty()) throw Error("'{}' ends or goes on with no block", ending_);
      return block;
    } catch (const Error& error) {
      const std::size_t done = static_cast<std::size_t>(rest_.data() - text_.data());
      throw Error("line {}: {}", 1 + std::ranges::count(text_.substr(0, done), '\n'), error.message());
    }
  }

 private:
  // Up to a tag that ends the block or begins its next part; its first word is then taken, and kept in ending_.
  Block take_block() {
    if (++blocks_ > kDeepest) throw Error("blocks lie too deep within each other");
    Block block;
    ending_ = {};
    while (ending_.empty() && take_text(block)) {
      operations_ = 0;
      if (skip_tag("{#")) {
        take_until("#}");
      } else if (skip_tag("{{")) {
        block.push_back(Output{take_expression(), false});
        close("}}");
      } else {
        skip_tag("{%");
        take_statement(block);
      }
    }
    --blocks_;
    return block;
  }

  // False at the end of all.
  bool take_text(Block& block) {
    auto begins_tag = [&](std::size_t at) {
      return rest_[at] == '{' && at + 1 < rest_.size() && std::string_view("{%#").contains(rest_[at + 1]);
    };
    std::size_t size = 0;
    while (size < rest_.size() && !begins_tag(size)) ++size;
    std::string_view text = rest_.substr(0, size);
    rest_.remove_prefix(size);
    if (std::exchange(trims_, false)) text = text::trim_start(text);
    if (trims_before()) text = text::trim_end(text);
    if (!text.empty()) block.push_back(Text{std::string(text)});
    return !rest_.empty();
  }

  bool trims_before() const { return rest_.size() > 2 && rest_[2] == '-'; }  // at the start of a tag

  bool skip_tag(std::string_view start) {
    if (!rest_.starts_with(start)) return false;
    rest_.remove_prefix(start.size());
    if (rest_.starts_with('-')) rest_.remove_prefix(1);
    return true;
  }

  void close(std::string_view end) {
    skip_blanks();
    trims_ = rest_.starts_with('-');
    if (trims_) rest_.remove_prefix(1);
    if (!rest_.starts_with(end)) throw Error("'{}' is missing before '{}'", end, next());
    rest_.remove_prefix(end.size());
  }

  void take_until(std::string_view end) {
    const std::size_t size = rest_.find(end);
    if (size == rest_.npos) throw Error("'{}' is missing", end);
    trims_ = rest_.substr(0, size).ends_with('-');
    rest_.remove_prefix(size + end.size());
  }

  void take_statement(Block& block) {
    const std::string_view word = take_name();
    if (word == "if") {
      block.push_back(take_choice());
    } else if (word == "for") {
      take_loop(block);
    } else if (word == "set") {
      std::string variable(take_name());
      expect("=");
      block.push_back(Set{std::move(variable), take_expression()});
      close("%}");
    } else if (word == "raw") {
      close("%}");
      take_raw(block);
    } else if (word == "elif" || word == "else" || word == "endif" || word == "endfor") {
      ending_ = word;
    } else {
      throw Error("there is no tag '{}'", word);
    }
  }

  // After its first word, which is "if" or "elif".
  Statement take_choice() {
    if (++blocks_ > kDeepest) throw Error("too many choices in a row");
    Expression condition = take_expression();
    close("%}");
    Block then = take_block(), otherwise;
    if (ending_ == "elif") {
      operations_ = 0;
      otherwise.push_back(take_choice());
    } else {
      otherwise = take_otherwise();
      expect_end("endif");
    }
    --blocks_;
    return If{std::move(condition), std::move(then), std::move(otherwise)};
  }

  // {% for name in list %} or {% for name, value in pairs %}
  void take_loop(Block& block) {
    std::vector<std::string> names;
    do names.emplace_back(take_name());
    while (skip(","));
    if (!skip_word("in")) throw Error("'in' is missing before '{}'", next());
    Expression elements = call("elements", take_alternative());
    block.push_back(Set{elements_of_loop(++loops_), std::move(elements)});
    close("%}");

    Block body;
    for (std::size_t i = 0; i < names.size(); ++i) {
      Expression value = Context{};
      if (names.size() > 1) value = Member{{Context{}, Constant{i}}};
      body.push_back(Set{std::move(names[i]), std::move(value)});
    }
    std::ranges::move(take_block(), std::back_inserter(body));
    Expression values = Variable{elements_of_loop(loops_--)};
    Block otherwise = take_otherwise();
    expect_end("endfor");
    block.push_back(Each{std::move(values), std::move(body), std::move(otherwise)});
  }

  // No template can name this variable.
  static std::string elements_of_loop(int depth) { return fmt::format("elements {}", depth); }

  // What "loop" stands for.
  Expression loop_facts() const {
    const auto neighbour = [this](std::string sign) {
      Expression place = call(std::move(sign), Member{{Loop{}, Constant{"index"}}}, Constant{1});
      return Member{{Variable{elements_of_loop(loops_)}, std::move(place)}};
    };
    Expression facts = call("loop", Loop{}, neighbour("-"));
    std::get<Call>(facts).arguments.push_back(neighbour("+"));
    return facts;
  }

  Block take_otherwise() {
    if (ending_ != "else") return {};
    close("%}");
    return take_block();
  }

  void expect_end(std::string_view word) {
    if (std::exchange(ending_, {}) != word) throw Error("'{}' is missing", word);
    close("%}");
  }

  void take_raw(Block& block) {
    const std::string_view start = rest_;
    while (true) {
      const std::size_t tag = rest_.find("{%");
      if (tag == rest_.npos) throw Error("'endraw' is missing");
      rest_.remove_prefix(tag);
      std::string_view text = start.substr(0, start.size() - rest_.size());
      if (trims_before()) text = text::trim_end(text);
      skip_tag("{%");
      if (!skip_word("endraw")) continue;
      if (std::exchange(trims_, false)) text = text::trim_start(text);
      block.push_back(Text{std::string(text)});
      return close("%}");
    }
  }

  // Expressions, from what binds least to what binds most.
  void count_operation() {
    if (++operations_ > kDeepest) throw Error("an expression is too long");
  }

  Expression take_expression() {
    count_operation();
    Expression value = take_alternative();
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

  Expression take_alternative() {
    return take_first("or", true, [this] { return take_first("and", false, [this] { return take_negation(); }); });
  }

  Expression take_first(std::string_view word, bool wanted, auto take_next) {
    std::vector<Expression> values;
    do values.push_back(take_next());
    while (skip_word(word));
    return values.size() == 1 ? std::move(values[0]) : First{wanted, std::move(values)};
  }

  Expression take_negation() {
    if (!skip_word("not")) return take_comparison();
    count_operation();
    return call("not", take_negation());
  }

  Expression take_comparison() {
    Expression value = take_operation(0);
    std::string_view sign = take_comparison_sign();
    if (sign.empty()) return value;
    value = call(std::string(sign == "not in" ? "in" : sign), std::move(value), take_operation(0));
    if (!take_comparison_sign().empty()) throw Error("only two values can be compared at once");
    return sign == "not in" ? call("not", std::move(value)) : value;
  }

  std::string_view take_comparison_sign() {
    for (std::string_view sign : {"==", "!=", "<=", ">=", "<", ">"})
      if (skip(sign)) return sign;
    if (skip_word("in")) return "in";
    const std::string_view before = rest_;
    if (skip_word("not") && skip_word("in")) return "not in";
    rest_ = before;
    return {};
  }

  // a + b * c
  Expression take_operation(std::size_t level) {
    constexpr std::array<std::array<std::string_view, 4>, 4> kLevels{
        {{"+", "-"}, {"~"}, {"*", "//", "/", "%"}, {"**"}}};  // "**" before "*"
    if (level == kLevels.size()) return take_signed(true);
    Expression value = take_operation(level + 1);
    while (true) {
      const auto sign = std::ranges::find_if(kLevels[level], [&](std::string_view one) {
        return !one.empty() && !is_closing() && !(one == "*" && rest_.starts_with("**")) && skip(one);
      });
      if (sign == kLevels[level].end()) return value;
      count_operation();
      value = call(std::string(*sign), std::move(value), take_operation(level + 1));
    }
  }

  bool is_closing() {
    skip_blanks();
    return rest_.starts_with("-}}") || rest_.starts_with("-%}") || rest_.starts_with("%}");
  }

  // Filters and tests belong to all of -a|abs, but members to what stands before them.
  Expression take_signed(bool with_filters) {
    Expression value;
    if (skip("-")) {
      count_operation();
      value = call("-", Constant{0}, take_signed(false));
    } else {
      value = take_members(take_value());
    }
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
  Expression take_call(std::string function, std::optional<Expression> value) {
    count_operation();
    const auto known = kAnswers.functions.find(function);
    if (known == kAnswers.functions.end() || known->second.parameters.empty())
      throw Error("there is no '{}'", function.substr(0, function.find('(')));
    const std::vector<std::string_view> parameters = text::split(known->second.parameters, ' ');
    const bool has_more = parameters.back() == "…";

    std::vector<Expression> arguments;
    if (value) arguments.push_back(*std::move(value));
    for (bool more = skip("(") && !skip(")"); more; more = !skip(")")) {
      const std::string_view before = rest_;
      std::size_t place = arguments.size();
      const std::string_view name = is_name_next() ? take_name() : "";
      if (!name.empty() && !rest_.starts_with("==") && skip("=")) {
        place =
            std::ranges::find_if(parameters, [&](auto one) { return one == name || one == std::string(name) + '?'; }) -
            parameters.begin();
        if (place == parameters.size() || place < arguments.size()) throw Error("'{}' is not expected", name);
      } else {
        rest_ = before;
      }
      arguments.resize(place, Constant{kAnswers.missing});
      arguments.push_back(take_expression());
      if (!skip(",") && !rest_.starts_with(')')) throw Error("')' is missing before '{}'", next());
    }
    const std::size_t least =
        std::ranges::count_if(parameters, [](auto one) { return !one.ends_with('?'); }) - has_more;
    if (arguments.size() < least || (arguments.size() > parameters.size() && !has_more))
      throw Error("'{}' takes other values", function);
    return Call{std::move(function), std::move(arguments)};
  }

  Expression take_members(Expression value) {
    while (true) {
      if (skip(".")) {
        count_operation();
        std::string name(take_name());
        if (rest_.starts_with('(')) {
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

  static Expression member(Expression object, std::string name) {
    std::vector<Expression> both;
    both.push_back(std::move(object));
    both.push_back(Constant{std::move(name)});
    return Member{std::move(both)};
  }

  // a["name"], a[0], a[1:3], a[::2]
  Expression take_item(Expression value) {
    count_operation();
    std::vector<Expression> arguments;
    arguments.push_back(std::move(value));
    bool is_slice = false;
    while (!skip("]")) {
      if (skip(":")) {
        if (!is_slice && arguments.size() == 1) arguments.push_back(Constant{kAnswers.missing});
        is_slice = true;
        skip_blanks();
        if (rest_.starts_with(':') || rest_.starts_with(']')) arguments.push_back(Constant{kAnswers.missing});
      } else {
        arguments.push_back(take_expression());
        skip_blanks();
        if (!rest_.starts_with(':') && !rest_.starts_with(']')) throw Error("']' is missing before '{}'", next());
      }
    }
    if (arguments.size() < 2 || arguments.size() > 4) throw Error("'[' needs one value, or two or three with ':'");
    if (const auto* key = std::get_if<Constant>(&arguments[1]); !is_slice && key && key->value.is_string())
      return member(std::move(arguments[0]), key->value.get<std::string>());
    return Call{is_slice ? "[:]" : "[]", std::move(arguments)};
  }

  Expression take_value() {
    skip_blanks();
    if (rest_.starts_with('"') || rest_.starts_with('\'')) return Constant{take_quoted()};
    if (!rest_.empty() && kDigits.contains(rest_[0])) return Constant{take_number()};
    if (skip("[")) return take_list("]");
    if (skip("{")) return take_object();
    if (skip("(")) {
      if (skip(")")) return Call{"[,]", {}};
      Expression value = take_expression();
      if (skip(")")) return value;
      expect(",");
      Expression list = take_list(")");
      auto& elements = std::get<Call>(list).arguments;
      elements.insert(elements.begin(), std::move(value));
      return list;
    }
    std::string name(take_name());
    if (rest_.starts_with('(')) return take_call(name + '(', {});
    if (name == "true" || name == "True") return Constant{true};
    if (name == "false" || name == "False") return Constant{false};
    if (name == "none" || name == "None") return Constant{nullptr};
    if (name == "loop" && loops_ > 0) return loop_facts();
    return Variable{std::move(name)};
  }

  Expression take_list(std::string_view end) {
    std::vector<Expression> elements;
    while (!skip(end)) {
      elements.push_back(take_element());
      if (!skip(",") && !rest_.starts_with(end)) throw Error("'{}' is missing before '{}'", end, next());
    }
    return Call{"[,]", std::move(elements)};
  }

  Expression take_object() {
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
  Expression take_element() {
    const int before = operations_;
    Expression value = take_expression();
    if (std::holds_alternative<Constant>(value)) operations_ = before;
    return value;
  }

  JsonValue take_number() {
    std::size_t size = std::min(rest_.find_first_not_of(kDigits), rest_.size());
    bool is_whole = true;
    if (rest_.substr(size).starts_with('.') && size + 1 < rest_.size() && kDigits.contains(rest_[size + 1])) {
      size = std::min(rest_.find_first_not_of(kDigits, size + 1), rest_.size());
      is_whole = false;
    }
    const std::string_view number = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return is_whole ? JsonValue(text::parse_integer(number)) : JsonValue(text::parse_number(number));
  }

  std::string take_quoted() {
    const char quote = rest_[0];
    rest_.remove_prefix(1);
    std::string text;
    while (!rest_.empty()) {
      const char next = rest_[0];
      rest_.remove_prefix(1);
      if (next == quote) return text;
      if (next == '\\')
        take_escape(text);
      else
        text += next;
    }
    throw Error("a text without an end");
  }

  // After its backslash. One that means nothing stays as it is written.
  void take_escape(std::string& text) {
    constexpr std::string_view kSigns = "\\'\"abfnrtv", kMeanings = "\\'\"\a\b\f\n\r\t\v";
    constexpr std::pair<char, std::size_t> kNumbers[] = {{'x', 2}, {'u', 4}, {'U', 8}};
    if (rest_.empty()) return;
    const char sign = rest_[0];
    if (sign >= '0' && sign <= '7') {
      const std::size_t size = std::min(rest_.find_first_not_of("01234567"), rest_.size());
      return take_character(text, std::min<std::size_t>(size, 3), 8);
    }
    if (sign == 'N' || sign < 0) throw Error("there is no '\\{}'", next());
    rest_.remove_prefix(1);
    if (const std::size_t known = kSigns.find(sign); known != kSigns.npos) {
      text += kMeanings[known];
    } else if (const auto number = std::ranges::find(kNumbers, sign, &std::pair<char, std::size_t>::first);
               number != std::end(kNumbers)) {
      take_character(text, number->second, 16);
    } else if (sign != '\n') {
      text.append({'\\', sign});
    }
  }

  // By its number.
  void take_character(std::string& text, std::size_t digits, int base) {
    const std::string_view number = rest_.substr(0, digits);
    std::uint32_t character = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), character, base);
    const bool is_half = character >= 0xD800 && character < 0xE000;  // of a pair in UTF-16
    if (number.size() < digits || error != std::errc() || end != number.end() || character > 0x10FFFF || is_half)
      throw Error("there is no character '{}'", text::to_utf8(number));
    text::append_character(text, character);
    rest_.remove_prefix(digits);
  }

  // Words and signs; blanks before them don't count.
  void skip_blanks() { rest_ = text::trim_start(rest_); }

  bool is_name_next() {
    skip_blanks();
    return !rest_.empty() && kLetters.contains(rest_[0]) && !kDigits.contains(rest_[0]);
  }

  std::string_view take_name() {
    if (!is_name_next()) throw Error("a name is missing before '{}'", next());
    const std::string_view name = rest_.substr(0, rest_.find_first_not_of(kLetters));
    rest_.remove_prefix(name.size());
    return name;
  }

  bool skip_word(std::string_view word) {
    const std::string_view before = rest_;
    if (is_name_next() && take_name() == word) return true;
    rest_ = before;
    return false;
  }

  bool skip(std::string_view sign) {
    skip_blanks();
    if (!rest_.starts_with(sign)) return false;
    rest_.remove_prefix(sign.size());
    return true;
  }

  void expect(std::string_view sign) {
    if (!skip(sign)) throw Error("'{}' is missing before '{}'", sign, next());
  }

  std::string next() const { return text::to_utf8(rest_.substr(0, rest_.find_first_of("\r\n")).substr(0, 20)); }

  const std::string_view text_;
  std::string_view rest_, ending_;
  bool trims_ = false;  // the blanks after the last tag don't count
  int blocks_ = 0, operations_ = 0, loops_ = 0;
};

}  // namespace

Template parse_answer(std::string_view text) { return {kAnswers, AnswerParser(text).run()}; }

}  // namespace templates
