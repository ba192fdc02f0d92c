/*
 * Undoes and applies percent encoding and reads form bodies. parse_form splits the text first and
 * decodes each piece afterwards, so that an encoded "&" or "=" stays part of its name or value.
 */
#include "text/url.hpp"

#include <algorithm>

#include "text/base64.hpp"
#include "text/utf8.hpp"

namespace text {

std::string percent_decode(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // Two characters must follow, so a "%4" at the end stays as it is. Decoded bytes aren't looked
    // at again: "%2541" gives "%41".
    auto byte = text[i] == '%' && text.size() - i > 2 ? from_hex(text.substr(i + 1, 2)) : std::nullopt;
    out += byte ? (*byte)[0] : text[i];
    if (byte) i += 2;
  }
  return out;
}

std::string percent_encode(std::string_view text, std::string_view kept) {
  std::string out;
  for (char c : text) {
    bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || kept.contains(c);
    if (plain) {
      out += c;
    } else {
      constexpr std::string_view digits = "0123456789ABCDEF";
      auto byte = static_cast<unsigned char>(c);
      out += {'%', digits[byte >> 4], digits[byte & 15]};
    }
  }
  return out;
}

std::vector<std::pair<std::string, std::string>> parse_form(std::string_view text) {
  auto decode = [](std::string_view part) {
    std::string blanks(part);
    // Before the decoding, or a real plus sent as "%2B" would become a blank.
    std::ranges::replace(blanks, '+', ' ');
    return to_utf8(percent_decode(blanks));
  };
  std::vector<std::pair<std::string, std::string>> pairs;
  for (std::string_view pair : split(text, '&')) {
    if (pair.empty()) continue;
    // Without "=" the whole pair is the name and the value is empty; "a=b=c" gives "a" and "b=c".
    std::size_t end = std::min(pair.find('='), pair.size());
    pairs.emplace_back(decode(pair.substr(0, end)), decode(pair.substr(std::min(end + 1, pair.size()))));
  }
  return pairs;
}

}  // namespace text
