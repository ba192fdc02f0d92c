#include "text/quote.hpp"

#include <algorithm>
#include <fmt/format.h>

#include "text/utf8.hpp"

namespace text {

namespace {

// Appends the first character of `text` and takes it off; what can't be printed becomes an escape sequence.
void take_printable(std::string& out, std::string_view& text) {
  std::string_view rest = text;
  char32_t c = take_character(rest);
  constexpr std::u32string_view named(U"\t\r\n\0", 4);
  if (std::size_t known = named.find(c); known != named.npos) {
    out += {'\\', "trn0"[known]};
  } else if (c < 0x20 || (c >= 0x7F && c < 0xA0) || (c > 0x20 && is_white_space(c))) {
    out += fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(c));
  } else {
    out += text.substr(0, text.size() - rest.size());
  }
  text = rest;
}

// The same, but only what a terminal would obey becomes an escape sequence.
void take_harmless(std::string& out, std::string_view& text) {
  const std::string_view before = text;
  const char32_t c = take_character(text);
  const std::string_view character = before.substr(0, before.size() - text.size());
  if (c != '\n' && c != '\t' && has_control_character(character)) {
    out += fmt::format("\\u{:04x}", static_cast<std::uint32_t>(c));
  } else {
    out += character;
  }
}

// Most text is visible ASCII, and is taken as it stands.
std::string rewritten(std::string_view text, void (*take)(std::string&, std::string_view&)) {
  std::string out;
  while (!text.empty()) {
    const auto plain = std::ranges::find_if(text, [](char c) { return c < 0x20 || c >= 0x7F; }) - text.begin();
    out += text.substr(0, plain);
    text.remove_prefix(plain);
    if (!text.empty()) take(out, text);
  }
  return out;
}

}  // namespace

std::string quoted(std::string_view text) {
  std::string out = "\"";
  while (!text.empty()) {
    if (text[0] == '"' || text[0] == '\\') out += '\\';
    take_printable(out, text);
  }
  return out + '"';
}

std::string on_one_line(std::string_view text) { return rewritten(text, take_printable); }
std::string for_terminal(std::string_view text) { return rewritten(text, take_harmless); }

std::string one_of(std::span<const std::string_view> names) {
  if (names.empty()) return {};
  if (names.size() == 1) return fmt::format("`{}`", names[0]);
  if (names.size() == 2) return fmt::format("`{}` or `{}`", names[0], names[1]);
  return fmt::format("one of `{}`", fmt::join(names, "`, `"));
}

}  // namespace text
