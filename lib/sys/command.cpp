#include "sys/command.hpp"

#include <algorithm>
#include <fcntl.h>
#include <fmt/chrono.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include "sys/blocking.hpp"
#include "sys/file.hpp"
#include "sys/spawn.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

using Clock = std::chrono::steady_clock;

struct Pipe {
  Fd read, write;
  Pipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw SystemError();
    read = Fd(ends[0]);
    write = Fd(ends[1]);
  }
};

// A program need not read its input, and writing to a pipe that nobody reads would end this process: so it gets a file.
Fd input_file(std::string_view input) {
  Fd file(memfd_create("input", MFD_CLOEXEC));
  if (!file) throw SystemError();
  write_all(file.get(), input);
  lseek(file.get(), 0, SEEK_SET);
  return file;
}

// A started program in a process group of its own. Whoever does not wait for its end ends it, with all that it started.
class Process {
 public:
  Process(const Command& command, const Fd& input, const Fd& output, const Fd& errors) {
    FirstFiles files;
    files.pass(input.get());
    files.pass(output.get());
    files.pass(errors.get());
    if (command.passed) files.pass(command.passed->get());
    id_ = spawn(command.arguments, command.environment, files, Leads::kGroup);
  }
  Process(const Process&) = delete;
  ~Process() {
    if (id_ == 0) return;
    end_now();
    wait();
  }

  void end_now() const { kill(-id_, SIGKILL); }

  // Readable once the program has ended.
  Fd end() const {
    Fd end(static_cast<int>(syscall(SYS_pidfd_open, id_, 0)));
    if (!end) throw SystemError();
    return end;
  }

  std::optional<int> wait() {
    int status = 0;
    pid_t ended;
    while ((ended = waitpid(id_, &status, 0)) < 0 && errno == EINTR) {
    }
    id_ = 0;
    return ended < 0 ? std::nullopt : std::optional(status);
  }

 private:
  pid_t id_ = 0;
};

// Takes what has arrived; closes the descriptor at its end.
void take(Fd& from, std::string& into) {
  char piece[16384];
  ssize_t count = read(from.get(), piece, sizeof piece);
  if (count > 0) {
    into.append(piece, static_cast<std::size_t>(count));
  } else if (count == 0 || errno != EINTR) {
    from.reset();
  }
}

// Takes the finished lines off an output, and an unfinished one at its end.
void hand_over_lines(const Command& command, std::string& output, bool is_error, bool is_end = false) {
  if (!command.each_line) return;
  std::size_t done = 0;
  for (std::size_t end; (end = output.find('\n', done)) != output.npos; done = end + 1) {
    const std::size_t length = end - done - (end > done && output[end - 1] == '\r' ? 1 : 0);
    command.each_line(std::string_view(output).substr(done, length), is_error);
  }
  output.erase(0, done);
  if (is_end && !output.empty()) command.each_line(std::exchange(output, {}), is_error);
}

}  // namespace

CommandOutput execute(const Command& command) {
  about_to_block("running", command.arguments[0]);
  Pipe output, errors;
  Process process(command, input_file(command.input), output.write, errors.write);
  output.write.reset();
  errors.write.reset();
  if (command.passed) command.passed->reset();

  CommandOutput result;
  Fd running = process.end();
  const auto started = Clock::now();
  constexpr std::int64_t kForever = std::numeric_limits<int>::max();
  auto milliseconds_left = [&] {
    if (!command.time_limit) return kForever;
    auto left = std::chrono::ceil<std::chrono::milliseconds>(started + *command.time_limit - Clock::now());
    return std::clamp<std::int64_t>(left.count(), 0, kForever);
  };
  while (running || output.read || errors.read) {
    pollfd ready[] = {{running.get(), POLLIN, 0}, {output.read.get(), POLLIN, 0}, {errors.read.get(), POLLIN, 0}};
    const std::int64_t patience =
        command.is_given_up ? std::min<std::int64_t>(100, milliseconds_left()) : milliseconds_left();
    int count = poll(ready, 3, running ? static_cast<int>(patience) : 0);
    if (count < 0) continue;
    if (count == 0 && !running) break;  // what it left behind in the background may keep its outputs open
    if (ready[0].revents) running.reset();
    if (running && milliseconds_left() == 0)
      throw Error("command {} failed - no end within {}", printed(command.arguments), *command.time_limit);
    if (running && command.is_given_up && command.is_given_up()) process.end_now();
    if (ready[1].revents) take(output.read, result.output);
    if (ready[2].revents) take(errors.read, result.errors);
    hand_over_lines(command, result.output, false);
    hand_over_lines(command, result.errors, true);
    if (std::max(result.output.size(), result.errors.size()) > command.size_limit)
      throw Error("command {} failed - output of more than {} bytes", printed(command.arguments), command.size_limit);
  }
  hand_over_lines(command, result.output, false, true);
  hand_over_lines(command, result.errors, true, true);
  std::optional<int> status = process.wait();
  if (!status) throw Error("command {} failed - its end is unknown", printed(command.arguments));
  result.wait_status = *status;
  return result;
}

void check_command_output(const CommandOutput& output, const std::function<bool(int)>& accepts) {
  if (output.wait_status == 0) return;
  if (WIFSIGNALED(output.wait_status)) throw Error("terminated by signal");
  int code = WEXITSTATUS(output.wait_status);
  if (accepts && accepts(code)) return;
  std::string_view message = output.errors.empty()           ? "no error message"
                             : !text::is_utf8(output.errors) ? "non utf8 error message (suppressed)"
                                                             : std::string_view(output.errors);
  throw Error("status code: {} - {}", code, message);
}

std::string run_command(const Command& command) {
  CommandOutput result = execute(command);
  try {
    check_command_output(result, command.accepts);
    if (!text::is_utf8(result.output)) throw Error("output is not UTF-8");
  } catch (const Error& error) {
    throw Error("command {} failed - {}", printed(command.arguments), error.message());
  }
  return std::move(result.output);
}

}  // namespace sys
