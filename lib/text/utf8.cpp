/*
 * Checks, repairs, measures and cuts UTF-8 text. One decoder judges what a valid sequence is, and
 * checking, repairing, trimming white space and taking characters rest on it; it needs at least
 * one byte, so the loops test for the end first. ASCII takes shortcuts around it. The functions
 * that trim or split return views into the caller's text, which must outlive them, while repairing
 * and lowering build new strings.
 */
#include "text/utf8.hpp"

#include <algorithm>
#include <cstring>
#include <cwctype>
#include <locale.h>

namespace text {
namespace {

constexpr char32_t kWrong = 0xFFFFFFFF;

// The first character and its length, or kWrong and the length of what can't be read.
struct Decoded {
  char32_t character;
  std::size_t length;
};

Decoded decode(std::string_view bytes) {
  auto byte = [&](std::size_t i) { return static_cast<unsigned char>(bytes[i]); };
  unsigned char first = byte(0);
  if (first < 0x80) return {first, 1};
  std::size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
  // 80 to BF only continue a character, C0 and C1 could only start overlong forms, and F5 and
  // above would exceed U+10FFFF.
  if (first < 0xC2 || first > 0xF4) return {kWrong, 1};
  // Keeps the payload bits of the first byte: E2 82 AC has length 3 and the mask 0F, which leaves
  // 2; the loop adds 02 and 2C, six bits each, and gets 20AC, the euro sign.
  char32_t character = first & (0xFF >> (length + 1));
  for (std::size_t i = 1; i < length; ++i) {
    unsigned char low = 0x80, high = 0xBF;
    if (i == 1) {  // no overlong forms, no surrogates, nothing above U+10FFFF
      if (first == 0xE0) low = 0xA0;
      if (first == 0xED) high = 0x9F;
      if (first == 0xF0) low = 0x90;
      if (first == 0xF4) high = 0x8F;
    }
    // The length covers only the bytes that fitted, so the one that broke the sequence is read
    // anew: E2 82 41 gives kWrong with length 2, and the "A" survives.
    if (i >= bytes.size() || byte(i) < low || byte(i) > high) return {kWrong, i};
    character = (character << 6) | (byte(i) & 0x3F);
  }
  return {character, length};
}

// Most texts have nothing to trim: one look at the byte says so.
bool is_visible_ascii(char c) { return c > ' ' && c < '\x7F'; }

// Most text is ASCII: looks at 32 bytes at a time.
std::size_t ascii_prefix(std::string_view bytes) {
  std::size_t i = 0;
  for (std::uint64_t words[4]; i + sizeof words <= bytes.size(); i += sizeof words) {
    std::memcpy(words, bytes.data() + i, sizeof words);
    // A top bit in one of the 32 bytes ends the fast loop; the byte loop below then finds the
    // exact place in that block, or goes through a rest shorter than a block.
    if ((words[0] | words[1] | words[2] | words[3]) & 0x8080808080808080) break;
  }
  while (i < bytes.size() && static_cast<unsigned char>(bytes[i]) < 0x80) ++i;
  return i;
}

}  // namespace

bool is_utf8(std::string_view bytes) {
  for (bytes.remove_prefix(ascii_prefix(bytes)); !bytes.empty(); bytes.remove_prefix(ascii_prefix(bytes))) {
    Decoded next = decode(bytes);
    if (next.character == kWrong) return false;
    bytes.remove_prefix(next.length);
  }
  return true;
}

std::string to_utf8(std::string_view bytes) {
  std::string out;
  while (!bytes.empty()) {
    Decoded next = decode(bytes);
    if (next.character == kWrong) {
      // One U+FFFD for each failed decode, which can cover several bytes: a cut off E2 82 becomes
      // one, not two.
      append_character(out, 0xFFFD);
    } else {
      out.append(bytes.substr(0, next.length));
    }
    bytes.remove_prefix(next.length);
  }
  return out;
}

std::size_t count_characters(std::string_view utf8) {
  // Counts the bytes that don't continue a character, so the number is right only for valid text.
  return std::ranges::count_if(utf8, [](char c) { return (c & 0xC0) != 0x80; });
}

void append_character(std::string& out, char32_t c) {
  if (c < 0x80) {
    out += static_cast<char>(c);
  } else if (c < 0x800) {
    out += {static_cast<char>(0xC0 | c >> 6), static_cast<char>(0x80 | (c & 0x3F))};
  } else if (c < 0x10000) {
    out += {static_cast<char>(0xE0 | c >> 12), static_cast<char>(0x80 | (c >> 6 & 0x3F)),
            static_cast<char>(0x80 | (c & 0x3F))};
  } else {
    out += {static_cast<char>(0xF0 | c >> 18), static_cast<char>(0x80 | (c >> 12 & 0x3F)),
            static_cast<char>(0x80 | (c >> 6 & 0x3F)), static_cast<char>(0x80 | (c & 0x3F))};
  }
}

// At least one byte goes with each call, broken or not, so loops that run until the text is empty
// come to an end.
char32_t take_character(std::string_view& utf8) {
  if (is_visible_ascii(utf8.front())) {
    char c = utf8.front();
    utf8.remove_prefix(1);
    return static_cast<unsigned char>(c);
  }
  Decoded next = decode(utf8);
  utf8.remove_prefix(next.length);
  return next.character == kWrong ? 0xFFFD : next.character;
}

bool is_white_space(char32_t c) {
  return (c >= 0x09 && c <= 0x0D) || c == 0x20 || c == 0x85 || c == 0xA0 || c == 0x1680 ||
         (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

std::string_view trim_end(std::string_view utf8) {
  while (!utf8.empty() && !is_visible_ascii(utf8.back())) {
    // Steps back over continuation bytes to the start of the last character: two steps for U+3000,
    // which is E3 80 80.
    std::size_t start = utf8.size() - 1;
    while (start > 0 && (utf8[start] & 0xC0) == 0x80) --start;
    if (!is_white_space(decode(utf8.substr(start)).character)) break;
    utf8 = utf8.substr(0, start);
  }
  return utf8;
}

std::string_view trim_start(std::string_view utf8) {
  while (!utf8.empty() && !is_visible_ascii(utf8.front())) {
    Decoded next = decode(utf8);
    // kWrong is no white space, so trimming stops at a broken sequence.
    if (!is_white_space(next.character)) break;
    utf8.remove_prefix(next.length);
  }
  return utf8;
}

std::string_view trim(std::string_view utf8) { return trim_end(trim_start(utf8)); }

bool has_control_character(std::string_view utf8) {
  while (!utf8.empty()) {
    char32_t c = take_character(utf8);
    if (c < 0x20 || (c >= 0x7F && c < 0xA0)) return true;
  }
  return false;
}

static char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

std::string to_lower(std::string_view text) {
  std::string out(text);
  std::ranges::transform(out, out.begin(), lower);
  return out;
}

std::string to_lower_unicode(std::string_view utf8) {
  std::size_t ascii = ascii_prefix(utf8);
  std::string out = to_lower(utf8.substr(0, ascii));
  // Made once, at the first call, and kept for good. If the system can't provide this locale, the
  // characters behind the ASCII prefix keep their case.
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  for (utf8.remove_prefix(ascii); !utf8.empty();) {
    char32_t character = take_character(utf8);
    append_character(out,
                     locale ? static_cast<char32_t>(towlower_l(static_cast<wint_t>(character), locale)) : character);
  }
  return out;
}

bool equals_ignoring_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return lower(x) == lower(y); });
}

std::string_view trim(std::string_view text, std::string_view blanks) {
  // With nothing but blanks, this line empties the text; the next search then finds nothing, and
  // npos + 1 wraps to 0, which cuts an empty view.
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  return text.substr(0, text.find_last_not_of(blanks) + 1);
}

std::string_view take_word(std::string_view& text, std::string_view blanks) {
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  // Without another blank, npos makes substr take the whole rest. The blank behind the word stays
  // in the text, and the next call skips it.
  const std::string_view word = text.substr(0, text.find_first_of(blanks));
  text.remove_prefix(word.size());
  return word;
}

std::vector<std::string_view> split_words(std::string_view text, std::string_view blanks) {
  std::vector<std::string_view> words;
  // Runs of blanks give no empty words, so an empty one means the end.
  for (std::string_view word; !(word = take_word(text, blanks)).empty();) words.push_back(word);
  return words;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> parts;
  // Each separator adds a part, empty ones included: "a,,b" split at commas gives three, and an
  // empty text gives one empty part.
  parts.reserve(std::ranges::count(text, separator) + 1);
  for (std::size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1))
    parts.push_back(text.substr(0, end));
  parts.push_back(text);
  return parts;
}

std::vector<std::string_view> split_lines(std::string_view text) {
  if (text.empty()) return {};
  std::vector<std::string_view> lines = split(text, '\n');
  if (lines.back().empty()) lines.pop_back();
  // A CR goes only if an LF followed it. The last line may reach the end of the text without one,
  // so in "a\r\nb\r" the second line keeps its CR.
  for (auto& line : lines)
    if (line.ends_with('\r') && line.data() + line.size() != text.data() + text.size()) line.remove_suffix(1);
  return lines;
}

}  // namespace text
