#include "sys/command.hpp"

#include <fcntl.h>
#include <fmt/ranges.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>

#include "sys/file.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

extern char** environ;

namespace sys {
namespace {

struct Pipe {
  Fd read, write;
  Pipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw SystemError();
    read = Fd(ends[0]);
    write = Fd(ends[1]);
  }
};

std::string printed(const Command& command) {
  std::vector<std::string> words;
  for (const std::string& argument : command.arguments) words.push_back(text::quoted(argument));
  return fmt::format("{}", fmt::join(words, " "));
}

std::vector<char*> pointers(const std::vector<std::string>& texts) {
  std::vector<char*> out;
  for (const std::string& text : texts) out.push_back(const_cast<char*>(text.c_str()));
  return out;
}

pid_t start(const Command& command, const Pipe& in, const Pipe& out, const Pipe& errors) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, in.read.get(), STDIN_FILENO);
  posix_spawn_file_actions_adddup2(&actions, out.write.get(), STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&actions, errors.write.get(), STDERR_FILENO);

  posix_spawnattr_t attributes;  // a daemon's blocked and ignored signals are not the program's
  posix_spawnattr_init(&attributes);
  sigset_t none, all;
  sigemptyset(&none);
  sigfillset(&all);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

  std::vector<char*> arguments = pointers(command.arguments), environment = pointers(command.environment);
  for (char** variable = environ; *variable; ++variable) environment.push_back(*variable);
  arguments.push_back(nullptr);
  environment.push_back(nullptr);
  pid_t process = 0;
  int error = posix_spawnp(&process, arguments[0], &actions, &attributes, arguments.data(), environment.data());
  posix_spawn_file_actions_destroy(&actions);
  posix_spawnattr_destroy(&attributes);
  if (error) throw Error("failed to execute {} - {}", printed(command), text::system_error(error));
  return process;
}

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

void feed(Fd& to, std::string_view& input) {
  ssize_t count = input.empty() ? 0 : write(to.get(), input.data(), input.size());
  if (count > 0) input.remove_prefix(static_cast<std::size_t>(count));
  if (input.empty() || (count < 0 && errno != EINTR && errno != EAGAIN)) to.reset();
}

}  // namespace

CommandOutput execute(const Command& command) {
  Pipe in, out, errors;
  pid_t process = start(command, in, out, errors);
  in.read.reset();
  out.write.reset();
  errors.write.reset();
  fcntl(in.write.get(), F_SETFL, O_NONBLOCK);

  CommandOutput result;
  std::string_view input = command.input;
  if (input.empty()) in.write.reset();
  while (out.read || errors.read) {
    pollfd ready[] = {{in.write.get(), POLLOUT, 0}, {out.read.get(), POLLIN, 0}, {errors.read.get(), POLLIN, 0}};
    if (poll(ready, 3, -1) < 0) continue;
    if (ready[0].revents) feed(in.write, input);
    if (ready[1].revents) take(out.read, result.output);
    if (ready[2].revents) take(errors.read, result.errors);
  }
  in.write.reset();
  while (waitpid(process, &result.wait_status, 0) < 0 && errno == EINTR) {
  }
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
    throw Error("command {} failed - {}", printed(command), error.message());
  }
  return std::move(result.output);
}

}  // namespace sys
