/*
 * Starts a program with its input in a memory file and its two outputs on pipes, and gathers what
 * it writes until it has ended. The process and both reading ends sit in one epoll set, whose
 * descriptor the caller waits on; `goes_on` then takes what is there without blocking. Once that
 * returns false, `result` reaps the process and hands the outputs over. `execute` is the blocking
 * loop around these steps, and `run_command` adds the checks of exit status and text.
 */
#include "sys/command.hpp"

#include <algorithm>
#include <fcntl.h>
#include <fmt/chrono.h>
#include <poll.h>
#include <sys/epoll.h>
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

// Both ends are close-on-exec from the start: a program started by another thread in between would
// otherwise inherit a writing end and hold back the end of the output.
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
  // The program shares this file offset, which is at the end after writing; without the step back
  // it would read nothing.
  lseek(file.get(), 0, SEEK_SET);
  return file;
}

// Takes what has arrived; closes the descriptor at its end.
void take(Fd& from, std::string& into) {
  char piece[16384];
  ssize_t count = read(from.get(), piece, sizeof piece);
  if (count > 0) {
    into.append(piece, static_cast<std::size_t>(count));
  } else if (count == 0 || errno != EINTR) {
    // Closing also takes the descriptor out of the epoll set, which would report its end again and
    // again. An interrupted read leaves it open for the next round.
    from.reset();
  }
}

// Takes the finished lines off an output, and an unfinished one at its end.
void hand_over_lines(const Command& command, std::string& output, bool is_error, bool is_end = false) {
  if (!command.each_line) return;
  std::size_t done = 0;
  for (std::size_t end; (end = output.find('\n', done)) != output.npos; done = end + 1) {
    // A carriage return before the newline goes too. An empty line has no character of its own to
    // look at, hence `end > done`: "a\r\n\n" gives lengths 1 and 0.
    const std::size_t length = end - done - (end > done && output[end - 1] == '\r' ? 1 : 0);
    command.each_line(std::string_view(output).substr(done, length), is_error);
  }
  output.erase(0, done);
  // The exchange leaves the output empty, and the temporary string lives until the call returns.
  if (is_end && !output.empty()) command.each_line(std::exchange(output, {}), is_error);
}

// The order of the calls gives the numbers: 0, 1, 2, and 3 for the passed one. The program leads
// its own process group, which `end_now` relies on.
pid_t start(const Command& command, const Fd& output, const Fd& errors) {
  const Fd input = input_file(command.input);
  FirstFiles files;
  files.pass(input.get());
  files.pass(output.get());
  files.pass(errors.get());
  if (command.passed) files.pass(command.passed->get());
  return spawn(command.arguments, command.environment, files, Leads::kGroup);
}

}  // namespace

// Delegating first makes the object count as constructed, so if a later step throws, the
// destructor still runs and ends a program that has already started.
RunningCommand::RunningCommand(Command command) : RunningCommand() {
  command_ = std::move(command);
  about_to_block("running", command_.arguments[0]);
  // The writing ends close when this constructor returns. If this process kept them, the outputs
  // would never come to an end.
  Pipe output, errors;
  process_ = start(command_, output.write, errors.write);
  if (command_.passed) command_.passed->reset();
  output_ = std::move(output.read);
  errors_ = std::move(errors.read);
  // This descriptor becomes readable when the process ends, so one epoll set can tell of the end
  // as well as of output. If it can't be opened, `news_` stays empty and the check below covers
  // both failures.
  running_ = Fd(static_cast<int>(syscall(SYS_pidfd_open, process_, 0)));
  if (running_) news_ = Fd(epoll_create1(EPOLL_CLOEXEC));
  if (!news_) throw SystemError();
  for (Fd* source : {&running_, &output_, &errors_}) {
    // The event carries the member's address, by which `goes_on` recognises it; the object must
    // therefore stay where it is.
    epoll_event event{.events = EPOLLIN, .data = {.ptr = source}};
    if (epoll_ctl(news_.get(), EPOLL_CTL_ADD, source->get(), &event) != 0) throw SystemError();
  }
}

RunningCommand::~RunningCommand() {
  // Zero means not started or already reaped. Signalling it would hit this process's own group.
  if (process_ == 0) return;
  end_now();
  wait();
}

// The first signal goes to the program alone, the second, through the negative number, to its
// whole group.
void RunningCommand::ask_to_end() const { kill(process_, SIGTERM); }
void RunningCommand::end_now() const { kill(-process_, SIGKILL); }

// Empty when the status can't be had, for instance because SIGCHLD is ignored and the kernel reaps
// children itself. The number is forgotten either way, since it may be given to another process.
std::optional<int> RunningCommand::wait() {
  int status = 0;
  pid_t ended;
  while ((ended = waitpid(process_, &status, 0)) < 0 && errno == EINTR) {
  }
  process_ = 0;
  return ended < 0 ? std::nullopt : std::optional(status);
}

// One round while the program runs. After its end the rounds go on until nothing is ready, because
// its last output may still be in the pipes.
bool RunningCommand::goes_on() {
  epoll_event ready[3];
  int count;
  do {
    count = epoll_wait(news_.get(), ready, 3, 0);
    for (int i = 0; i < count; ++i) {
      if (ready[i].data.ptr == &running_) running_.reset();
      if (ready[i].data.ptr == &output_) take(output_, result_.output);
      if (ready[i].data.ptr == &errors_) take(errors_, result_.errors);
    }
    hand_over_lines(command_, result_.output, false);
    hand_over_lines(command_, result_.errors, true);
    // With `each_line` the finished lines are gone by now, so the limit applies to a single
    // unfinished line.
    if (std::max(result_.output.size(), result_.errors.size()) > command_.size_limit)
      throw Error("command {} failed - output of more than {} bytes", printed(command_.arguments), command_.size_limit);
  } while (!running_ && count > 0);  // what it left behind in the background may keep its outputs open
  return static_cast<bool>(running_);
}

CommandOutput RunningCommand::result() {
  hand_over_lines(command_, result_.output, false, true);
  hand_over_lines(command_, result_.errors, true, true);
  const std::optional<int> status = wait();
  if (!status) throw Error("command {} failed - its end is unknown", printed(command_.arguments));
  result_.wait_status = *status;
  return std::move(result_);
}

CommandOutput execute(const Command& command) {
  RunningCommand running(command);
  const auto started = Clock::now();
  // The longest wait `poll` can take, about 24.8 days; after it the loop simply goes round again.
  constexpr std::int64_t kForever = std::numeric_limits<int>::max();
  auto milliseconds_left = [&] {
    if (!command.time_limit) return kForever;
    // Rounded up: 0.4 ms left become 1, where rounding down would give 0 and fail too early.
    auto left = std::chrono::ceil<std::chrono::milliseconds>(started + *command.time_limit - Clock::now());
    return std::clamp<std::int64_t>(left.count(), 0, kForever);
  };
  while (running.goes_on()) {
    if (milliseconds_left() == 0)
      throw Error("command {} failed - no end within {}", printed(command.arguments), *command.time_limit);
    // The loop continues until the end is reported, so giving up yields a normal result with a
    // signal in its status, not an exception.
    if (command.is_given_up && command.is_given_up()) running.end_now();
    pollfd news{running.news(), POLLIN, 0};
    // Without output nothing would wake the loop, so it wakes every 100 ms to ask `is_given_up`.
    poll(&news, 1, static_cast<int>(std::min<std::int64_t>(command.is_given_up ? 100 : kForever, milliseconds_left())));
  }
  return running.result();
}

void check_command_output(const CommandOutput& output, const std::function<bool(int)>& accepts) {
  if (output.wait_status == 0) return;
  // A signal is a failure whatever `accepts` says, and the exit code has a meaning only once this
  // is ruled out.
  if (WIFSIGNALED(output.wait_status)) throw Error("terminated by signal");
  int code = WEXITSTATUS(output.wait_status);
  if (accepts && accepts(code)) return;
  std::string_view message = output.errors.empty()           ? "no error message"
                             : !text::is_utf8(output.errors) ? "non utf8 error message (suppressed)"
                                                             : std::string_view(output.errors);
  throw Error("status code: {} - {}", code, message);
}

std::string run_command(const Command& command) {
  // Outside the `try`, since the limit errors from here already name the command.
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
