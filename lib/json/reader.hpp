// One way to read values, whatever they come from: JSON text, a value tree, a text described by a schema.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "json/memory.hpp"
#include "json/value.hpp"
#include "text/error.hpp"

namespace json {

// A scalar, or the start of an array or object. A text lives until the next value is taken.
struct Token {
  enum Kind : std::uint8_t { null, boolean, unsigned_integer, signed_integer, floating, string, array, object };

  Kind kind = null;
  union {
    bool flag;
    std::uint64_t unsigned_value;
    std::int64_t signed_value;  // always negative
    double number;
    std::uint64_t bits = 0;
  };
  std::string_view text;

  static Token start(Kind kind) { return {.kind = kind}; }
  static Token of(bool value) { return {.kind = boolean, .flag = value}; }
  static Token of(std::uint64_t value) { return {.kind = unsigned_integer, .unsigned_value = value}; }
  static Token of(std::int64_t value) {
    if (value >= 0) return of(static_cast<std::uint64_t>(value));
    return {.kind = signed_integer, .signed_value = value};
  }
  static Token of(double value) { return {.kind = floating, .number = value}; }
  static Token of(std::string_view text) { return {.kind = string, .text = text}; }
};

// "boolean `true`", "integer `5`", "string \"x\"", "null", "sequence", "map"
std::string describe(const Token& token);

// A text that isn't JSON, or a value of it that doesn't fit what is read.
struct Misfit : Error {
  using Error::Error;
};

// What is known of all that is read.
struct Origin {
  // Whether another system wrote the text: members are then lenient unless they say otherwise, whole numbers may come
  // as 5.0 or 1e+12, texts as numbers, and too large counters are capped. An entry of a list that still doesn't fit is
  // left out, unless none would be left.
  bool foreign = false;
  // Whether all texts were checked by their schemas before: structured ones are then read without a second check.
  bool verified = false;
  // Where what is built of the text is counted, if anywhere.
  Memory* memory = nullptr;
};

class Reader {
 public:
  const Origin origin;
  // In which form the member that is being read may come; its record says so.
  struct Form {
    bool lenient = false;   // numbers and flags may also come as texts
    bool optional = false;  // the value may be missing; where values are texts, an empty one then stands for null
  } form;
  std::string_view member;  // begun last: errors about foreign texts name it
  // Entries of lists that didn't fit, and what was wrong with the first.
  struct {
    std::size_t count = 0;
    std::string reason;
  } left_out;

  explicit Reader(const Origin& from = {}) : origin(from) {}
  virtual ~Reader() = default;

  void use_memory(std::size_t bytes) {
    if (origin.memory) origin.memory->use(bytes);
  }

  // Takes the next scalar, or enters the next array or object.
  virtual Token take() = 0;
  // The next member's name (alive until its value is taken), or false behind the last member, which leaves the object.
  virtual bool next_member(std::string_view& name) = 0;
  virtual bool next_element() = 0;
  // For readers of a fixed number of elements: leaves the array, or refuses what is left in it.
  virtual void leave_array(std::size_t taken) = 0;
  // A second reader at the same position, to look ahead.
  virtual std::unique_ptr<Reader> clone() const = 0;
  // How many bytes of text are still to be read; 0 where there is no text.
  virtual std::size_t rest() const { return 0; }
  // An error about what was taken last, with its position where there is one.
  virtual Misfit error(std::string message) const { return Misfit(std::move(message)); }
  // The same where the message quotes what was taken. Of what another system wrote nothing is quoted, as it may be a
  // secret in the wrong place.
  Misfit quoting_error(std::string message) const {
    return error(origin.foreign ? "invalid value" : std::move(message));
  }

  // The text that was taken. Others write one of digits as a number.
  std::string_view text_of(const Token& token, std::string_view expected) {
    return token.kind == Token::string ? token.text : text_of_number(token, expected);
  }

  // Where the next value stands, and the way back to it. Only for what others wrote, which is always text.
  struct Place {
    const char* position = nullptr;
    int levels_left = 0;
  };
  virtual Place here() const { return {}; }
  virtual void go_back(const Place&) {}

  void skip() { skip(take()); }
  void skip(const Token& token);  // the rest of what `token` began

  [[noreturn]] void refuse_type(const Token& found, std::string_view expected) const;
  [[noreturn]] void refuse_value(const Token& found, std::string_view expected) const;
  [[noreturn]] virtual void refuse_members(const Token& found) const;  // where there must be exactly one

 private:
  std::string_view text_of_number(const Token& token, std::string_view expected);

  std::string number_;
};

// At most 127 arrays and objects may be open at once. The text must outlive the reader.
class TextReader final : public Reader {
 public:
  explicit TextReader(std::string_view text, const Origin& from = {});  // refuses what is not UTF-8

  Token take() override;
  bool next_member(std::string_view& name) override;
  bool next_element() override;
  void leave_array(std::size_t taken) override;
  std::unique_ptr<Reader> clone() const override { return std::make_unique<TextReader>(*this); }
  std::size_t rest() const override { return static_cast<std::size_t>(end_ - position_); }
  Misfit error(std::string message) const override;
  Place here() const override { return {position_, levels_left_}; }
  void go_back(const Place& place) override;
  std::string place() const;  // "line 3 column 12"
  [[noreturn]] void refuse_members(const Token& found) const override;

  void finish();  // refuses anything but blanks behind the value

 private:
  [[noreturn]] void fail(const char* message) const;
  char peek(const char* at_end);
  std::string_view take_string();
  std::string_view take_escaped_string(const char* start);
  char32_t take_numbered_character();
  char32_t take_hex();
  Token take_number();
  Token take_word(std::string_view word, Token token);
  Token enter(Token::Kind kind);
  bool next(char close, const char* at_end, const char* expected);

  const char *begin_, *end_, *position_;
  int levels_left_ = 128;
  bool first_ = false;  // just entered: no comma before the next member or element
  std::string scratch_;
};

// The value must outlive the reader.
class ValueReader final : public Reader {
 public:
  explicit ValueReader(const JsonValue& value) : next_(&value) {}

  Token take() override;
  bool next_member(std::string_view& name) override;
  bool next_element() override;
  void leave_array(std::size_t taken) override;
  std::unique_ptr<Reader> clone() const override { return std::make_unique<ValueReader>(*this); }

 private:
  struct Open {
    JsonValue::const_iterator position, end;
  };
  const JsonValue* next_;
  std::vector<Open> open_;
};

JsonValue scalar_value(const Token& token);
JsonValue read_value(Reader& in, const Token& token);
JsonValue parse(std::string_view text);

}  // namespace json
