#include "command-line/shell_words.hpp"

#include <utility>

namespace command_line {

// All characters that mean something are ASCII, so that the bytes of others pass like letters.
ShellWords split_shell_words(std::string_view line) {
  ShellWords out;
  char quote = 0;
  bool escaped = false;
  for (const char c : line) {
    if (!escaped && !quote && (c == ' ' || c == '\t' || c == '\n')) {
      if (out.unfinished) out.complete.push_back(*std::exchange(out.unfinished, std::nullopt));
      continue;
    }
    std::string& word = out.unfinished ? *out.unfinished : out.unfinished.emplace();
    if (std::exchange(escaped, false)) {
      if (quote && !std::string_view("\"$'\\\n").contains(c)) word += '\\';
      word += c;
    } else if (c == '\\' && quote != '\'') {
      escaped = true;
    } else if (quote ? c == quote : c == '"' || c == '\'') {
      quote = quote ? 0 : c;
    } else {
      word += c;
    }
  }
  return out;
}

}  // namespace command_line
