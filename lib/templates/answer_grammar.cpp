/*
 * Reads a template in one pass into a tree of blocks made of texts, outputs, assignments, choices
 * and loops. take_block takes turns between plain text and a tag, and the statements inside tags
 * call take_block again for their bodies. The cursor rest_ is shared with the inherited parser of
 * expressions and only moves forward. Two more fields carry news between the methods: ending_
 * tells whoever opened a block which word ended it, and trims_ tells the next text to drop its
 * leading blanks.
 */
#include "templates/answer_grammar.hpp"

#include <algorithm>

#include "templates/answer_expressions.hpp"
#include "templates/answer_functions.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace templates {
namespace {

class AnswerParser : AnswerExpressions {
 public:
  explicit AnswerParser(std::string_view text) : AnswerExpressions(text), text_(text) {
    // One newline at the end is dropped, as Jinja does by default; a second one stays.
    if (rest_.ends_with('\n')) rest_.remove_suffix(1);
  }

  Block run() {
    try {
      Block block = take_block();
      // Here no "if" or "for" is open, so a word left in ending_ has nothing to belong to.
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
    // ending_ is checked before take_text, so that after a word such as "elif" the rest of its tag
    // stays unread for the caller.
    while (ending_.empty() && take_text(block)) {
      operations_ = 0;
      if (skip_tag("{#")) {
        take_until("#}");
      } else if (skip_tag("{{")) {
        block.push_back(Output{take_expression(), false});
        close("}}");
      } else {
        // take_text stops only at "{{", "{%" or "{#", so this must be "{%" and the result needs no
        // check.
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
    // rest_ is now empty or begins with the next tag, so its "-" can be seen before skip_tag drops
    // it.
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
      // The tag isn't closed here, as "elif" still has a condition to read. take_choice,
      // take_otherwise or expect_end goes on from this word.
      ending_ = word;
    } else {
      throw Error("there is no tag '{}'", word);
    }
  }

  // After its first word, which is "if" or "elif".
  Statement take_choice() {
    // An "if" counts once here and once more in take_block. A chain of "elif" is nested too, as
    // each lies in the "otherwise" of the one before, so its length is limited as well.
    if (++blocks_ > kDeepest) throw Error("too many choices in a row");
    Expression condition = take_expression();
    close("%}");
    Block then = take_block(), otherwise;
    if (ending_ == "elif") {
      operations_ = 0;
      // The inner choice takes the only "endif" of the chain, so this branch expects none.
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
    // The elements are worked out once, before the loop, and kept in a hidden variable. The raised
    // depth gives loops within the body other variables.
    block.push_back(Set{elements_of_loop(++loops_), std::move(elements)});
    close("%}");

    Block body;
    // The body begins by setting the loop's names from the current element: one name takes it
    // whole, several take its members 0, 1 and so on.
    for (std::size_t i = 0; i < names.size(); ++i) {
      Expression value = Context{};
      if (names.size() > 1) value = Member{{Context{}, Constant{i}}};
      body.push_back(Set{std::move(names[i]), std::move(value)});
    }
    std::ranges::move(take_block(), std::back_inserter(body));
    // The depth falls back before the "else" part is read, which therefore lies outside this loop.
    Expression values = Variable{elements_of_loop(loops_--)};
    Block otherwise = take_otherwise();
    expect_end("endfor");
    block.push_back(Each{std::move(values), std::move(body), std::move(otherwise)});
  }

  Block take_otherwise() {
    if (ending_ != "else") return {};
    close("%}");
    return take_block();
  }

  void expect_end(std::string_view word) {
    // ending_ must be emptied, or the take_block around this statement would take the word for its
    // own end and stop.
    if (std::exchange(ending_, {}) != word) throw Error("'{}' is missing", word);
    close("%}");
  }

  void take_raw(Block& block) {
    const std::string_view start = rest_;
    while (true) {
      const std::size_t tag = rest_.find("{%");
      if (tag == rest_.npos) throw Error("'endraw' is missing");
      // Other tags are text here. The search goes on behind their "{%", while start keeps the
      // beginning, so they end up in the text whole.
      rest_.remove_prefix(tag);
      std::string_view text = start.substr(0, start.size() - rest_.size());
      if (trims_before()) text = text::trim_end(text);
      skip_tag("{%");
      if (!skip_word("endraw")) continue;
      // trims_ still comes from the opening tag and must be used up before close sets it anew for
      // the text after "endraw".
      if (std::exchange(trims_, false)) text = text::trim_start(text);
      block.push_back(Text{std::string(text)});
      return close("%}");
    }
  }

  const std::string_view text_;
  std::string_view ending_;
  bool trims_ = false;  // the blanks after the last tag don't count
  int blocks_ = 0;
};

}  // namespace

Template parse_answer(std::string_view text) { return {kAnswers, AnswerParser(text).run()}; }

}  // namespace templates
