#include "text/quote.hpp"

#include <fmt/format.h>

#include "text/utf8.hpp"

namespace text {

std::string quoted(std::string_view text) {
  std::string out = "\"";
  while (!text.empty()) {
    std::string_view rest = text;
    char32_t c = take_character(rest);
    switch (c) {
      case '"':
        out += "\\\"";
        break;
      case '\\':
        out += "\\\\";
        break;
      case '\t':
        out += "\\t";
        break;
      case '\r':
        out += "\\r";
        break;
      case '\n':
        out += "\\n";
        break;
      case 0:
        out += "\\0";
        break;
      default:
        if (c < 0x20 || (c >= 0x7F && c < 0xA0) || (c > 0x20 && is_white_space(c))) {
          out += fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(c));
        } else {
          out += text.substr(0, text.size() - rest.size());
        }
    }
    text = rest;
  }
  return out + '"';
}

std::string one_of(std::span<const std::string_view> names) {
  if (names.empty()) return {};
  if (names.size() == 1) return fmt::format("`{}`", names[0]);
  if (names.size() == 2) return fmt::format("`{}` or `{}`", names[0], names[1]);
  return fmt::format("one of `{}`", fmt::join(names, "`, `"));
}

}  // namespace text
