// Completes command lines for bash, which runs the program with the word "bashcomplete" whenever Tab is pressed:
//   complete -C 'zek-admin bashcomplete' zek-admin
#pragma once
#include "command-line/command.hpp"

namespace command_line {

// What the last word of the line may become. The first one is the program's name.
std::vector<std::string> complete_command_line(const CliCommandNode& tree, std::string_view line);

// The line and the cursor's place in it, in characters, are in COMP_LINE and COMP_POINT.
void print_bash_completions(const CliCommandNode& tree);

}  // namespace command_line
