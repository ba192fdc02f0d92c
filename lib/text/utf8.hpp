// UTF-8 text: the check at every entrance, counting, trimming and cutting.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace text {

bool is_utf8(std::string_view bytes);
std::string to_utf8(std::string_view bytes);  // every wrong sequence becomes U+FFFD

std::size_t count_characters(std::string_view utf8);
void append_character(std::string& out, char32_t character);

// Takes the first character off the front; the text must not be empty.
char32_t take_character(std::string_view& utf8);

std::string_view trim(std::string_view utf8);  // Unicode White_Space at both ends
std::string_view trim_start(std::string_view utf8);
std::string_view trim_end(std::string_view utf8);
bool is_white_space(char32_t character);
bool has_control_character(std::string_view utf8);  // C0, DEL and C1

std::string to_lower(std::string_view text);  // the ASCII letters
std::string to_lower_unicode(std::string_view utf8);
bool equals_ignoring_case(std::string_view a, std::string_view b);

inline constexpr std::string_view kBlanks = " \t\n\f\r";  // what most formats of files mean by white space

std::string_view trim(std::string_view text, std::string_view blanks);
std::string_view take_word(std::string_view& text, std::string_view blanks = kBlanks);  // empty behind the last
std::vector<std::string_view> split_words(std::string_view text, std::string_view blanks = kBlanks);
std::vector<std::string_view> split(std::string_view text, char separator);
std::vector<std::string_view> split_lines(std::string_view text);  // ends LF and CR LF; no line after the last end

}  // namespace text
