/*
 * Turns the pieces that split_page() makes of a page into a tree of statements. PageParser goes
 * through them with one shared position, next_, and calls itself for nested blocks; a TagReader
 * reads the expressions inside a single tag. Names that blocks give to their values are resolved
 * while parsing, so scopes_ must match the blocks around the current piece whenever a tag is read.
 * Finished parts are kept in parts_ and shared by the places that use them.
 */
#include "templates/page_grammar.hpp"

#include <algorithm>

#include "templates/page_functions.hpp"
#include "templates/page_tags.hpp"
#include "text/error.hpp"
#include "text/number.hpp"

namespace templates {
namespace {

Expression member(Expression object, std::string_view key) {
  return Member{{std::move(object), Constant{std::string(key)}}};
}

// The values that the blocks around a place work on, with the names that {{#each list as |value key|}} gives them.
struct Scope {
  // Set for "each" and not for "with": both change the context, but only "each" counts as a loop
  // in named_value().
  bool is_loop;
  std::vector<std::string> names;
};
using Scopes = std::vector<Scope>;

// What stands inside one tag.
class TagReader {
 public:
  // Keeps views and references, so the text and the scopes must outlive the reader. Blanks are
  // skipped here and after each item, so that at_end() and the next read start at something that
  // counts.
  TagReader(std::string_view text, const Scopes& scopes) : rest_(text), scopes_(scopes) { skip_blanks(); }

  bool at_end() const { return rest_.empty(); }

  std::string_view take_word() {
    std::string_view word = take_name();
    skip_blanks();
    return word;
  }

  // A single value, or a function with its arguments.
  Expression take_call() {
    std::string_view before = rest_;
    if (is_name_start()) {
      std::string function(take_name());
      // Decided before blanks are skipped: "a./b" is a path, while "a ./b" calls `a` with "./b". A
      // word with nothing after it is a value, so {{len}} prints a member named "len".
      bool is_path = !at_end() && (rest_[0] == '.' || rest_[0] == '/');
      skip_blanks();
      if (!is_path && !at_end()) return call(std::move(function));
    }
    // The word was read only to look ahead; the value is read again from its beginning.
    rest_ = before;
    return take_value();
  }

  Expression take_value() {
    Expression value = take_value_itself();
    skip_blanks();
    return value;
  }

  // With or without quotes.
  std::string take_part_name() {
    std::string name = rest_.starts_with('"') || rest_.starts_with('\'') ? take_text() : std::string(take_name());
    skip_blanks();
    return name;
  }

  // includeZero=true
  bool take_option(std::string_view option) {
    // Matches literally, so "as |" needs exactly one blank before the bar.
    if (!rest_.starts_with(option)) return false;
    rest_.remove_prefix(option.size());
    skip_blanks();
    return true;
  }

  // as |value key|
  std::vector<std::string> take_block_names() {
    std::vector<std::string> names;
    if (!take_option("as |")) return names;
    // If the closing bar is missing, take_name() throws at the end of the tag, which also ends
    // this loop.
    while (!take_option("|")) {
      names.emplace_back(take_name());
      skip_blanks();
    }
    return names;
  }

  void finish() const {
    // Catches what the grammar left over, such as the "b" in {{#if a b}}, where just one value is
    // read.
    if (!at_end()) throw Error("'{}' is not expected", rest_);
  }

 private:
  std::string_view take_name() {
    // Names are limited by these signs and not by a list of letters, so "my-name", "$a" and
    // characters beyond ASCII are names.
    std::size_t size = std::min(rest_.find_first_of(" \t\r\n!\"#%&'()*+,./;<=>@[\\]^`{|}~"), rest_.size());
    if (size == 0) throw Error("a name is missing at '{}'", rest_);
    std::string_view name = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return name;
  }

  void skip_blanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }

  bool skip(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }

  bool is_name_start() const { return !at_end() && !std::string_view("\"'(@.[-0123456789").contains(rest_[0]); }

  // Each argument is a single value, so a call within a call needs parentheses: "eq (len a) 2" has
  // the arguments "(len a)" and "2". A closing parenthesis is left for the caller to check.
  Expression call(std::string function) {
    std::vector<Expression> arguments;
    while (!at_end() && rest_[0] != ')') arguments.push_back(take_value());
    // "lookup" is no function at run time but a member access whose key is an expression, where
    // "a.b" has a constant one.
    if (function != "lookup") return Call{std::move(function), std::move(arguments)};
    if (arguments.size() != 2) throw Error("'lookup' takes a value and a key");
    return Member{std::move(arguments)};
  }

  Expression take_value_itself() {
    if (at_end()) throw Error("a value is missing");
    if (skip("(")) {
      skip_blanks();
      // Within parentheses the first word is a function even if nothing follows: "(a)" is a call
      // without arguments, though {{a}} is a path.
      std::string function(take_word());
      Expression value = call(std::move(function));
      if (!skip(")")) throw Error("')' is missing");
      return value;
    }
    if (rest_[0] == '"' || rest_[0] == '\'') return Constant{take_text()};
    if (rest_[0] == '-' || (rest_[0] >= '0' && rest_[0] <= '9')) return Constant{take_number()};
    return take_path();
  }

  std::string take_text() {
    char quote = rest_[0];
    std::string text;
    for (std::size_t i = 1; i < rest_.size(); ++i) {
      if (rest_[i] == quote) {
        rest_.remove_prefix(i + 1);
        return text;
      }
      // A backslash disappears only before the quote that surrounds the text; elsewhere it stays
      // as written.
      if (rest_[i] == '\\' && i + 1 < rest_.size() && rest_[i + 1] == quote) ++i;
      text += rest_[i];
    }
    throw Error("a text without an end");
  }

  JsonValue take_number() {
    std::string_view number = rest_.substr(0, rest_.find_first_not_of("-0123456789."));
    rest_.remove_prefix(number.size());
    // Whole numbers are tried first, so that 3 and -3 stay integers and only the rest, such as
    // 1.5, goes through parse_number().
    if (auto integer = text::to_unsigned(number)) return *integer;
    if (auto integer = text::to_integer(number)) return *integer;
    return text::parse_number(number);
  }

  // name, a.b, a/b, a.[any key], ../name, this, @index, @root.name
  Expression take_path() {
    // The sign comes before the steps upwards: "@../index" is the index of the loop one further
    // out, Loop{1}.
    bool is_fact = skip("@");
    std::size_t above = 0;
    while (skip("..")) {
      ++above;
      // Without a slash the path ends here: "../.." is the context two levels up.
      if (!skip("/")) return Context{above};
    }
    if (is_fact) {
      std::string_view fact = take_name();
      return take_members(fact == "root" ? Expression(kRoot) : member(Loop{above}, fact));
    }
    Expression start = Context{above};
    // Goes straight to the member, past block names and words such as "true": "./true" is a member
    // with that name.
    if (skip("./")) return take_members(member(start, take_key()));
    if (skip(".")) return start;
    std::string_view first = take_key();
    if (above > 0) return take_members(member(start, first));
    if (first == "this") return take_members(start);
    if (first == "true" || first == "false") return Constant{first == "true"};
    if (first == "null" || first == "undefined") return Constant{};
    return take_members(named_value(first));
  }

  std::string_view take_key() {
    // Brackets allow blanks, dots and other signs in a key, up to the first "]".
    if (!skip("[")) return take_name();
    std::size_t end = rest_.find(']');
    if (end == rest_.npos) throw Error("']' is missing");
    std::string_view key = rest_.substr(0, end);
    rest_.remove_prefix(end + 1);
    return key;
  }

  Expression take_members(Expression value) {
    while (skip(".") || skip("/")) value = member(std::move(value), take_key());
    return value;
  }

  // Searches from the innermost block outwards, so inner names hide outer ones. `above` counts all
  // scopes, `loops` just those of "each". In {{#each list as |v k|}}{{#with v}}, "v" becomes
  // Context{1}, but "k" becomes the key of Loop{0}, as "with" is no loop. A name that no block
  // gives is a member of the current context.
  Expression named_value(std::string_view name) const {
    std::size_t loops = 0;
    for (std::size_t above = 0; above < scopes_.size(); ++above) {
      const Scope& scope = scopes_[scopes_.size() - 1 - above];
      if (scope.names.size() > 0 && scope.names[0] == name) return Context{above};
      if (scope.names.size() > 1 && scope.names[1] == name) return member(Loop{loops}, "key");
      loops += scope.is_loop;
    }
    return member(Context{}, name);
  }

  std::string_view rest_;
  const Scopes& scopes_;
};

class PageParser {
 public:
  // Splitting happens outside the try block of run(), because errors of split_page() already name
  // their line.
  explicit PageParser(std::string_view page) : pieces_(split_page(page)) {}

  Block run() {
    try {
      Block block = take_block();
      // At the top level take_block() stops early only at a closing or "else" tag that belongs to
      // no open block.
      if (next_ < pieces_.size()) throw Error("'{}' ends or goes on with no block", pieces_[next_].content);
      return block;
    } catch (const Error& error) {
      if (pieces_.empty()) throw;
      // At the end of the page next_ is past the last piece, so the line of that last one is
      // named.
      throw Error("line {}: {}", pieces_[std::min(next_, pieces_.size() - 1)].line, error.message());
    }
  }

 private:
  // Up to a tag that ends the block or begins its other half.
  Block take_block() {
    Block block;
    // Nested blocks move next_ too and leave it on their closing tag, which the increment here
    // then steps over.
    for (; next_ < pieces_.size(); ++next_) {
      const Piece& piece = pieces_[next_];
      TagReader tag(piece.content, scopes_);
      switch (piece.kind) {
        case Piece::text:
          block.push_back(Text{piece.content});
          break;
        case Piece::output:
        case Piece::unescaped:
          block.push_back(Output{tag.take_call(), piece.kind == Piece::output});
          tag.finish();
          break;
        case Piece::part:
          block.push_back(take_part(tag));
          break;
        case Piece::open:
          if (piece.content.starts_with('*')) {
            define_part(piece.content.substr(1));
          } else {
            std::string name(tag.take_word());
            // The statement reads the tag again from its start, since {{else if b}} reaches the
            // same method without a reader of its own.
            block.push_back(take_statement(piece.content));
            // Checked here and not in take_statement(), because a chain of "else if" has one
            // closing tag, named after the first block.
            expect_end(name);
          }
          break;
        default:
          return block;
      }
    }
    return block;
  }

  void expect_end(std::string_view name) const {
    if (next_ == pieces_.size() || pieces_[next_].kind != Piece::close || pieces_[next_].content != name)
      throw Error("the end of '{}' is missing", name);
  }

  // From its first tag to before its last one, which is shared by {{#if a}}…{{else if b}}…{{/if}}.
  Statement take_statement(std::string_view text) {
    TagReader tag(text, scopes_);
    std::string name(tag.take_word());
    bool is_choice = name == "if" || name == "unless";
    if (!is_choice && name != "each" && name != "with") throw Error("there is no block '{}'", name);
    Expression value = tag.take_value();
    bool with_zero = name == "with" || (is_choice && tag.take_option("includeZero=true"));
    auto names = is_choice ? std::vector<std::string>() : tag.take_block_names();
    tag.finish();
    // Steps into the body; the tag has to be read completely before.
    ++next_;

    // "if" and "unless" leave the context as it is, so they add no scope; one would shift the
    // counts in named_value(). The scope is gone again before the "else" half, which works on the
    // outer context.
    if (!is_choice) scopes_.push_back({name == "each", std::move(names)});
    Block body = take_block();
    if (!is_choice) scopes_.pop_back();
    Block otherwise = take_otherwise();

    if (name == "each") return Each{std::move(value), std::move(body), std::move(otherwise)};
    Expression condition = value;
    // A 0 is false by itself, so the condition becomes "or value (eq value 0)". "with" does this
    // without being asked.
    if (with_zero) condition = Call{"or", {value, Call{"eq", {value, Constant{0}}}}};
    // "with" becomes an If around a With, so that a false value, such as null or an empty list,
    // leads to the "else" half. `condition` holds its own copy, which is why the value can be
    // moved.
    if (name == "with") body = {With{std::move(value), std::make_shared<Block>(std::move(body))}};
    if (name == "unless") std::swap(body, otherwise);
    return If{std::move(condition), std::move(body), std::move(otherwise)};
  }

  Block take_otherwise() {
    if (next_ == pieces_.size() || pieces_[next_].kind != Piece::otherwise) return {};
    // {{else if b}} has the content "if b" and becomes a statement nested in the "else" half.
    if (!pieces_[next_].content.empty()) return {take_statement(pieces_[next_].content)};
    ++next_;
    // A second "else" stops this block as well and then fails in expect_end().
    return take_block();
  }

  // {{#*inline "name"}}…{{/inline}}
  void define_part(std::string_view text) {
    TagReader tag(text, scopes_);
    if (tag.take_word() != "inline") throw Error("only 'inline' defines a part");
    std::string name = tag.take_part_name();
    tag.finish();
    ++next_;
    // The body may be put anywhere, so names of the blocks around its definition must not be
    // resolved in it.
    Scopes outside = std::exchange(scopes_, {});
    auto body = std::make_shared<Block>(take_block());
    scopes_ = std::move(outside);
    expect_end("inline");
    // Stored after the body is read, so the part is still unknown there. Defining a name again
    // affects later uses; earlier ones keep the body they share.
    parts_[name] = std::move(body);
  }

  // {{> name}} or {{> name value}}; a part knows only those before it, so none can contain itself.
  Statement take_part(TagReader& tag) {
    std::string name = tag.take_part_name();
    Expression value = tag.at_end() ? Expression(Context{}) : tag.take_value();
    tag.finish();
    auto part = parts_.find(name);
    if (part == parts_.end()) throw Error("there is no part '{}'", name);
    return With{std::move(value), part->second};
  }

  std::vector<Piece> pieces_;
  std::size_t next_ = 0;
  Scopes scopes_;
  std::map<std::string, std::shared_ptr<const Block>> parts_;
};

}  // namespace

Template parse_page(std::string_view page) { return {kPages, PageParser(page).run()}; }

}  // namespace templates
