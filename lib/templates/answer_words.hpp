// The words and signs of installers' answers, taken off the front of a text one by one; only for the sources of this
// folder.
#pragma once
#include "json/value.hpp"

namespace templates {

class AnswerWords {
 protected:
  explicit AnswerWords(std::string_view text) : rest_(text) {}

  // Blanks before them don't count.
  void skip_blanks();
  bool is_name_next();
  std::string_view take_name();
  bool skip_word(std::string_view word);
  bool skip(std::string_view sign);
  void expect(std::string_view sign);

  bool is_digit_next() const;
  JsonValue take_number();
  std::string take_quoted();

  std::string next() const;  // what comes, for messages

  std::string_view rest_;

 private:
  void take_escape(std::string& text);
  void take_character(std::string& text, std::size_t digits, int base);
};

}  // namespace templates
