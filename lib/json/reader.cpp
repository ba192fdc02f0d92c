/*
 * Turns JSON text or an existing value tree into the same sequence of tokens, and builds trees
 * from it. A caller takes a token and, where that starts an array or object, asks for the next
 * element or member until the answer is false, which also closes it; after a true, the value has
 * to be taken or skipped. TextReader moves a position through the text, while ValueReader keeps a
 * stack of iterators. read_value drives either of them recursively, and parse also makes sure that
 * nothing follows the value.
 */
#include "json/reader.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "json/scan.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace json {

static bool is_blank(char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; }

// Calls itself for what lies inside; a scalar is complete once taken. The loops have to run until
// false, as that is what closes the array or object.
void Reader::skip(const Token& token) {
  std::string_view name;
  if (token.kind == Token::array)
    while (next_element()) skip();
  if (token.kind == Token::object)
    while (next_member(name)) skip();
}

std::string_view Reader::text_of_number(const Token& token, std::string_view expected) {
  const bool is_number =
      token.kind == Token::unsigned_integer || token.kind == Token::signed_integer || token.kind == Token::floating;
  if (!origin.foreign || !is_number) refuse_type(token, expected);
  // Kept in the reader, since the token of a number has no text to point to. The view holds until
  // the next number is turned into text.
  number_ = token.kind == Token::unsigned_integer ? fmt::to_string(token.unsigned_value)
            : token.kind == Token::signed_integer ? fmt::to_string(token.signed_value)
                                                  : text::format_number(token.number);
  return number_;
}

void Reader::refuse_type(const Token& found, std::string_view expected) const {
  throw error(origin.foreign ? fmt::format("invalid type, expected {}", expected)
                             : fmt::format("invalid type: {}, expected {}", describe(found), expected));
}

void Reader::refuse_value(const Token& found, std::string_view expected) const {
  throw error(origin.foreign ? fmt::format("invalid value, expected {}", expected)
                             : fmt::format("invalid value: {}, expected {}", describe(found), expected));
}

void Reader::refuse_members(const Token& found) const { refuse_value(found, "map with a single key"); }

TextReader::TextReader(std::string_view text, const Origin& from)
    : Reader(from), begin_(text.data()), end_(text.data() + text.size()), position_(text.data()) {
  // Checked once for the whole text, so that strings can later be passed on without a look at
  // their encoding.
  if (!text::is_utf8(text)) throw Error("invalid UTF-8 in JSON text");
}

std::string TextReader::place() const {
  std::string_view before(begin_, position_);
  std::size_t line_start = before.rfind('\n') + 1;  // npos + 1 is 0
  return fmt::format("line {} column {}", std::ranges::count(before, '\n') + 1, before.size() - line_start);
}

Misfit TextReader::error(std::string message) const {
  if (origin.foreign && !member.empty()) message += fmt::format(" near `{}`", member);
  if (left_out.count > 0) return Misfit(std::move(message));  // finding the place of each would take long
  return Misfit("{} at {}", message, place());
}

// The levels have to be restored too, as reading may have stopped deep inside the value. first_
// needs no restoring: the same value is taken again, and entering an array or object sets it anew.
void TextReader::go_back(const Place& place) {
  position_ = place.position;
  levels_left_ = place.levels_left;
}

void TextReader::refuse_members(const Token&) const { fail("expected value"); }

void TextReader::fail(const char* message) const { throw error(message); }

// The next character behind blanks, or an error at the end of the text.
char TextReader::peek(const char* at_end) {
  while (position_ != end_ && is_blank(*position_)) ++position_;
  if (position_ == end_) fail(at_end);
  return *position_;
}

Token TextReader::take() {
  char c = peek("EOF while parsing a value");
  switch (c) {
    case '"':
      ++position_;
      return Token::of(take_string());
    case '{':
      return enter(Token::object);
    case '[':
      return enter(Token::array);
    case 't':
      return take_word("true", Token::of(true));
    case 'f':
      return take_word("false", Token::of(false));
    case 'n':
      return take_word("null", Token{});
    default:
      if (c == '-' || (c >= '0' && c <= '9')) return take_number();
      fail("expected value");
  }
}

Token TextReader::take_word(std::string_view word, Token token) {
  std::string_view rest(position_, end_);
  // What ends too early is told from what is wrong: "tru" could still become true, "trap" can't.
  // Letters right behind the word pass here and are refused in the next step, where a comma, a
  // bracket or the end is due.
  if (!rest.starts_with(word)) fail(word.starts_with(rest) ? "EOF while parsing a value" : "expected ident");
  position_ += word.size();
  return token;
}

Token TextReader::enter(Token::Kind kind) {
  ++position_;
  // Starting from 128, the 128th open bracket brings this to 0, so 127 may be open.
  if (--levels_left_ == 0) fail("recursion limit exceeded");
  first_ = true;
  return Token::start(kind);
}

// Steps over the comma to the next member or element, or over the closing bracket.
bool TextReader::next(char close, const char* at_end, const char* expected) {
  char c = peek(at_end);
  if (c == close) {
    ++position_;
    ++levels_left_;
    // Needed after an empty array or object, where the flag is still set. Otherwise the outer
    // level would take it for its own, and [[] 1] would pass without a comma.
    first_ = false;
    return false;
  }
  if (std::exchange(first_, false)) return true;
  if (c != ',') fail(expected);
  ++position_;
  if (peek("EOF while parsing a value") == close) fail("trailing comma");
  return true;
}

bool TextReader::next_member(std::string_view& name) {
  if (!next('}', "EOF while parsing an object", "expected `,` or `}`")) return false;
  // next() has stopped at a character that isn't blank, so there is one to look at.
  if (*position_ != '"') fail("key must be a string");
  ++position_;
  name = take_string();
  // A colon right behind the name is the quick case; only otherwise are blanks looked for.
  if (position_ == end_ || *position_ != ':') {
    if (peek("EOF while parsing an object") != ':') fail("expected `:`");
  }
  ++position_;
  return true;
}

bool TextReader::next_element() { return next(']', "EOF while parsing a list", "expected `,` or `]`"); }

void TextReader::leave_array(std::size_t) {
  if (next_element()) fail("trailing characters");
}

std::string_view TextReader::take_string() {
  const char* start = position_;
  position_ = find_special(position_, end_);
  // Without escapes the result is a view into the text itself and nothing is copied. The view ends
  // before the closing quote, and the position moves behind it.
  if (position_ != end_ && *position_ == '"') return {start, position_++};
  return take_escaped_string(start);
}

std::string_view TextReader::take_escaped_string(const char* start) {
  std::string out;
  while (true) {
    out.append(start, position_);
    if (position_ == end_) fail("EOF while parsing a string");
    char c = *position_++;
    if (c == '"') break;
    if (c != '\\') fail("control character in a string");
    if (position_ == end_) fail("EOF while parsing a string");
    // The two lists go together by index: n is at 5 in the first, and the line feed is at 5 in the
    // second.
    constexpr std::string_view letters = "\"\\/bfnrt", characters = "\"\\/\b\f\n\r\t";
    char letter = *position_++;
    if (letter == 'u') {
      text::append_character(out, take_numbered_character());
    } else if (std::size_t known = letters.find(letter); known != letters.npos) {
      out += characters[known];
    } else {
      fail("invalid escape");
    }
    start = position_;
    position_ = find_special(position_, end_);
  }
  scratch_ = std::move(out);
  return scratch_;
}

// Characters beyond U+FFFF come as two surrogates.
char32_t TextReader::take_numbered_character() {
  char32_t first = take_hex();
  if (first < 0xD800 || first > 0xDFFF) return first;
  if (first < 0xDC00 && std::string_view(position_, end_).starts_with("\\u")) {
    position_ += 2;
    char32_t second = take_hex();
    if (second >= 0xDC00 && second <= 0xDFFF) return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
  }
  fail("lone surrogate in a string");
}

char32_t TextReader::take_hex() {
  std::uint32_t value = 0;
  const char* last = position_ + std::min<std::ptrdiff_t>(4, end_ - position_);
  auto [stop, failure] = std::from_chars(position_, last, value, 16);
  if (failure != std::errc{} || stop != position_ + 4) fail("invalid escape");
  position_ += 4;
  return value;
}

Token TextReader::take_number() {
  auto is_digit = [&] { return position_ != end_ && *position_ >= '0' && *position_ <= '9'; };
  auto skip_digits = [&] {
    if (!is_digit()) fail("invalid number");
    while (is_digit()) ++position_;
  };
  const char* start = position_;
  bool negative = *position_ == '-';
  if (negative) ++position_;

  // May wrap around with 20 digits or more, which is harmless for an unsigned type: the value is
  // used as it stands only up to 19 digits.
  std::uint64_t value = 0;
  const char* digits = position_;
  while (is_digit()) value = value * 10 + static_cast<std::uint64_t>(*position_++ - '0');
  std::ptrdiff_t count = position_ - digits;
  if (count == 0 || (count > 1 && *digits == '0')) fail("invalid number");

  bool integral = true;
  if (position_ != end_ && *position_ == '.') {
    integral = false;
    ++position_;
    skip_digits();
  }
  if (position_ != end_ && (*position_ == 'e' || *position_ == 'E')) {
    integral = false;
    ++position_;
    if (position_ != end_ && (*position_ == '+' || *position_ == '-')) ++position_;
    skip_digits();
  }
  if (integral && count <= 19) {  // fits 64 bits without a sign
    if (!negative) return Token::of(value);
    // The limit lets -9223372036854775808 through, whose magnitude is one more than the largest
    // positive value. -0 is left to the floating branch, since an integer would lose its sign.
    if (value != 0 && value <= std::uint64_t{1} << 63) return Token::of(static_cast<std::int64_t>(0 - value));
  } else if (integral && !negative) {
    // Converted again, this time with a check for overflow: 18446744073709551615 still fits, and
    // one more goes on as a floating number.
    if (std::from_chars(digits, position_, value).ec == std::errc{}) return Token::of(value);
  }
  double number = 0;
  // from_chars reports both directions alike and leaves the number untouched. strtod gives about 0
  // for 1e-999, which is accepted, and infinity for 1e999, which is refused below.
  if (std::from_chars(start, position_, number).ec == std::errc::result_out_of_range)
    number = std::strtod(std::string(start, position_).c_str(), nullptr);  // tells too small from too large
  if (std::isinf(number)) fail("number out of range");
  return Token::of(number);
}

void TextReader::finish() {
  while (position_ != end_ && is_blank(*position_)) ++position_;
  if (position_ != end_) fail("trailing characters");
}

Token ValueReader::take() {
  const JsonValue& value = *next_;
  switch (value.type()) {
    case JsonValue::value_t::boolean:
      return Token::of(value.get<bool>());
    case JsonValue::value_t::number_unsigned:
      return Token::of(value.get<std::uint64_t>());
    case JsonValue::value_t::number_integer:
      return Token::of(value.get<std::int64_t>());
    case JsonValue::value_t::number_float:
      return Token::of(value.get<double>());
    case JsonValue::value_t::string:
      return Token::of(std::string_view(value.get_ref<const std::string&>()));
    case JsonValue::value_t::array:
      open_.push_back({value.begin(), value.end()});
      return Token::start(Token::array);
    case JsonValue::value_t::object:
      open_.push_back({value.begin(), value.end()});
      return Token::start(Token::object);
    default:
      return {};
  }
}

bool ValueReader::next_member(std::string_view& name) {
  Open& open = open_.back();
  // The name has to be read before next_element() moves the iterator on, and there is none at the
  // end.
  if (open.position != open.end) name = open.position.key();
  return next_element();
}

bool ValueReader::next_element() {
  Open& open = open_.back();
  if (open.position == open.end) {
    open_.pop_back();
    return false;
  }
  // The iterator is already past this value when it is entered, so once the inner level is popped
  // the outer one goes on with the value after it.
  next_ = &*open.position++;
  return true;
}

void ValueReader::leave_array(std::size_t taken) {
  // Counts to the end, so that the message can give the true length: 3 where two were taken of
  // three.
  std::size_t length = taken;
  while (next_element()) ++length;
  if (length != taken) throw Error("invalid length {}, expected fewer elements in array", length);
}

JsonValue scalar_value(const Token& token) {
  switch (token.kind) {
    case Token::boolean:
      return token.flag;
    case Token::unsigned_integer:
      return token.unsigned_value;
    case Token::signed_integer:
      return token.signed_value;
    case Token::floating:
      return token.number;
    case Token::string:
      return std::string(token.text);
    default:
      return nullptr;
  }
}

JsonValue read_value(Reader& in, const Token& token) {
  // Counted before anything is built, so that a text that is too large fails before the memory is
  // used.
  in.use_memory(2 * sizeof(JsonValue) + token.text.size());
  if (token.kind != Token::array && token.kind != Token::object) return scalar_value(token);
  in.use_memory(Memory::kPiece);
  if (token.kind == Token::array) {
    JsonValue list = JsonValue::array();
    while (in.next_element()) list.push_back(read_value(in, in.take()));
    return list;
  }
  JsonValue object = JsonValue::object();
  std::string_view next;
  while (in.next_member(next)) {
    in.use_memory(Memory::kPiece + next.size());
    // Copied because taking the value may overwrite the name it points to. A name that comes twice
    // keeps its last value, as the assignment replaces the earlier one.
    std::string name(next);
    object[std::move(name)] = read_value(in, in.take());
  }
  return object;
}

JsonValue parse(std::string_view text) {
  TextReader reader(text);
  JsonValue value = read_value(reader, reader.take());
  reader.finish();
  return value;
}

}  // namespace json
