// Splits what somebody types in a shell into words, without their quotes and escapes.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace command_line {

struct ShellWords {
  std::vector<std::string> complete;
  std::optional<std::string> unfinished;  // the last word, while nothing separates it from what may follow
};

ShellWords split_shell_words(std::string_view line);

}  // namespace command_line
