// Runs programs: arguments as a list, never through a shell.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sys/fd.hpp"

namespace sys {

struct Command {
  std::vector<std::string> arguments;         // the program first
  std::string input = {};                     // its standard input
  std::vector<std::string> environment = {};  // NAME=value, beside what this process has
  std::function<bool(int)> accepts = {};      // exit codes other than 0 that are no failure
  std::optional<std::chrono::milliseconds> time_limit = {};
  std::size_t size_limit = 64 << 20;  // of each output, in bytes

  // Takes the lines of both outputs as they come; nothing is kept then but an unfinished line.
  std::function<void(std::string_view line, bool is_error)> each_line = {};
  // Asked ten times a second; once it says yes, the program is ended with all that it started.
  std::function<bool()> is_given_up = {};
  // The program has this descriptor too, as its number 3. Here it is closed once the program runs.
  std::shared_ptr<Fd> passed = {};
  static constexpr int kPassed = 3;
};

struct CommandOutput {
  int wait_status = 0;
  std::string output, errors;
};

// Blocks until the program has ended; both outputs are read meanwhile. Throws if it can't be started, or after ending
// it because of a limit, together with all that it started.
CommandOutput execute(const Command& command);

// Throws what the program said, unless it ended well.
void check_command_output(const CommandOutput& output, const std::function<bool(int)>& accepts = {});

// Both together: the standard output of a program that ended well, as text.
std::string run_command(const Command& command);

}  // namespace sys
