/*
 * Reads names, signs, numbers and quoted texts by shortening rest_, the view that the methods
 * share; the text behind it must outlive the reader. Names and signs skip blanks themselves, while
 * take_number() and take_quoted() start at the very first character, so a caller has to skip
 * blanks and look at what comes before calling them. Errors quote what is left through next().
 */
#include "templates/answer_words.hpp"

#include <algorithm>
#include <charconv>

#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace templates {

static constexpr std::string_view kDigits = "0123456789";
// Digits are here because they may follow within a name; is_name_next() rules them out at its
// start.
static constexpr std::string_view kLetters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789";

bool AnswerWords::is_digit_next() const { return !rest_.empty() && kDigits.contains(rest_[0]); }

JsonValue AnswerWords::take_number() {
  std::size_t size = std::min(rest_.find_first_not_of(kDigits), rest_.size());
  bool is_whole = true;
  // A dot belongs to the number only if a digit follows: "1.5" is taken whole, but "1.x" gives 1
  // and leaves ".x".
  if (rest_.substr(size).starts_with('.') && size + 1 < rest_.size() && kDigits.contains(rest_[size + 1])) {
    size = std::min(rest_.find_first_not_of(kDigits, size + 1), rest_.size());
    is_whole = false;
  }
  const std::string_view number = rest_.substr(0, size);
  rest_.remove_prefix(size);
  return is_whole ? JsonValue(text::parse_integer(number)) : JsonValue(text::parse_number(number));
}

std::string AnswerWords::take_quoted() {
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
void AnswerWords::take_escape(std::string& text) {
  constexpr std::string_view kSigns = "\\'\"abfnrtv", kMeanings = "\\'\"\a\b\f\n\r\t\v";
  constexpr std::pair<char, std::size_t> kNumbers[] = {{'x', 2}, {'u', 4}, {'U', 8}};
  // take_quoted() then finds nothing left and reports the missing end.
  if (rest_.empty()) return;
  const char sign = rest_[0];
  // One to three octal digits: of "1018" the first three are taken, 0101 is 65 and gives "A", and
  // the 8 stays as text.
  if (sign >= '0' && sign <= '7') {
    const std::size_t size = std::min(rest_.find_first_not_of("01234567"), rest_.size());
    return take_character(text, std::min<std::size_t>(size, 3), 8);
  }
  // Where char is signed, bytes beyond ASCII are negative. The check comes before the sign is
  // removed, so that next() still shows it.
  if (sign == 'N' || sign < 0) throw Error("there is no '\\{}'", next());
  rest_.remove_prefix(1);
  if (const std::size_t known = kSigns.find(sign); known != kSigns.npos) {
    text += kMeanings[known];
  } else if (const auto number = std::ranges::find(kNumbers, sign, &std::pair<char, std::size_t>::first);
             number != std::end(kNumbers)) {
    take_character(text, number->second, 16);
  } else if (sign != '\n') {
    // A line break after the backslash doesn't get here, so both disappear and the text goes on in
    // the next line.
    text.append({'\\', sign});
  }
}

// By its number.
void AnswerWords::take_character(std::string& text, std::size_t digits, int base) {
  const std::string_view number = rest_.substr(0, digits);
  std::uint32_t character = 0;
  const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), character, base);
  const bool is_half = character >= 0xD800 && character < 0xE000;  // of a pair in UTF-16
  // from_chars() stops quietly at the first wrong digit, so `end` has to be compared too; the size
  // shows a text that ends too early.
  if (number.size() < digits || error != std::errc() || end != number.end() || character > 0x10FFFF || is_half)
    throw Error("there is no character '{}'", text::to_utf8(number));
  text::append_character(text, character);
  rest_.remove_prefix(digits);
}

void AnswerWords::skip_blanks() { rest_ = text::trim_start(rest_); }

bool AnswerWords::is_name_next() {
  skip_blanks();
  return !rest_.empty() && kLetters.contains(rest_[0]) && !kDigits.contains(rest_[0]);
}

std::string_view AnswerWords::take_name() {
  if (!is_name_next()) throw Error("a name is missing before '{}'", next());
  const std::string_view name = rest_.substr(0, rest_.find_first_not_of(kLetters));
  rest_.remove_prefix(name.size());
  return name;
}

bool AnswerWords::skip_word(std::string_view word) {
  // Restored on a mismatch, with the blanks. As a whole name is compared, "in" doesn't match the
  // start of "index".
  const std::string_view before = rest_;
  if (is_name_next() && take_name() == word) return true;
  rest_ = before;
  return false;
}

// Compares just the beginning: "<" also matches "<=", so longer signs have to be tried first. The
// blanks stay skipped even if the sign isn't there.
bool AnswerWords::skip(std::string_view sign) {
  skip_blanks();
  if (!rest_.starts_with(sign)) return false;
  rest_.remove_prefix(sign.size());
  return true;
}

void AnswerWords::expect(std::string_view sign) {
  if (!skip(sign)) throw Error("'{}' is missing before '{}'", sign, next());
}

std::string AnswerWords::next() const {
  return text::to_utf8(rest_.substr(0, rest_.find_first_of("\r\n")).substr(0, 20));
}

}  // namespace templates
