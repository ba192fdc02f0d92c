// Runs programs: arguments as a list, never through a shell.
#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>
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

// A program under way, for those who don't block until its end. Whoever drops it ends it, with all that it started.
//   while (program.goes_on()) co_await async::readable(program.news());
class RunningCommand {
 public:
  explicit RunningCommand(Command command);  // its time limit and `is_given_up` are the caller's
  RunningCommand(const RunningCommand&) = delete;
  ~RunningCommand();

  int news() const { return news_.get(); }  // readable when something has arrived, or the program has ended
  bool goes_on();                           // takes what has arrived; false after the end
  CommandOutput result();                   // after the end

  void ask_to_end() const;
  void end_now() const;

 private:
  RunningCommand() = default;
  std::optional<int> wait();

  Command command_;
  CommandOutput result_;
  pid_t process_ = 0;
  Fd running_, output_, errors_;
  Fd news_;  // of these three
};

// Blocks until the program has ended; both outputs are read meanwhile. Throws if it can't be started, or after ending
// it because of a limit, together with all that it started.
CommandOutput execute(const Command& command);

// Throws what the program said, unless it ended well.
void check_command_output(const CommandOutput& output, const std::function<bool(int)>& accepts = {});

// Both together: the standard output of a program that ended well, as text.
std::string run_command(const Command& command);

}  // namespace sys
