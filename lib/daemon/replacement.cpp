#include "daemon/replacement.hpp"

#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <sys/socket.h>
#include <sys/wait.h>
#include <syslog.h>
#include <systemd/sd-journal.h>
#include <vector>

#include "daemon/notify.hpp"
#include "daemon/pid_file.hpp"
#include "logging/log.hpp"
#include "sys/fd.hpp"
#include "text/system_error.hpp"

namespace daemons {
namespace {

constexpr int kListener = 3;  // what the new program knows the listening socket as

std::vector<char*> pointers(std::vector<std::string>& texts) {
  std::vector<char*> all;
  for (auto& text : texts) all.push_back(text.data());
  all.push_back(nullptr);
  return all;
}

std::vector<std::string> own_arguments() {
  std::ifstream file("/proc/self/cmdline");
  std::vector<std::string> arguments;
  for (std::string argument; std::getline(file, argument, '\0');) arguments.push_back(argument);
  return arguments;
}

std::vector<std::string> environment_with(const std::string& name, const std::string& value) {
  std::vector<std::string> variables{name + "=" + value};
  for (char** variable = environ; *variable; ++variable)
    if (!std::string_view(*variable).starts_with(name + "=")) variables.emplace_back(*variable);
  return variables;
}

sys::Fd open_journal_stream(const std::string& program, int priority, const char* stream) {
  auto identifier = program.substr(program.rfind('/') + 1);
  int journal = sd_journal_stream_fd(identifier.c_str(), priority, true);
  if (journal < 0) logging::error("failed to update {} journal redirection ({})", stream, text::system_error(-journal));
  return sys::Fd(journal);
}

// What the new process needs, complete before the fork: until it executes the program it may only make system calls.
struct Replacement {
  const char* program;
  char** arguments;
  char** environment;
  int listener;
  int output, errors;  // journal streams, or -1
  int parent;          // the connection to the process that it replaces
};

[[noreturn]] void give_up(const char* what, int error) {
  const char* reason = error ? strerrordesc_np(error) : "connection closed";
  for (const char* part : {"<3>", what, ": ", reason, "\n"})
    if (write(STDERR_FILENO, part, std::strlen(part)) < 0) break;
  _exit(255);
}

[[noreturn]] void take_over(const Replacement& plan) {
  // The handlers of the old process must not count here. A reload or a stop that is asked for now waits until the new
  // program catches signals: it may have read its configuration by then.
  sigset_t requests;
  sigemptyset(&requests);
  sigaddset(&requests, SIGHUP);
  sigaddset(&requests, SIGINT);
  sigprocmask(SIG_BLOCK, &requests, nullptr);
  std::signal(SIGHUP, SIG_DFL);
  std::signal(SIGINT, SIG_DFL);

  pid_t self = getpid();
  if (send(plan.parent, &self, sizeof self, MSG_NOSIGNAL) != sizeof self)
    give_up("failed to send new server PID to parent", errno);
  char released = 0;
  auto length = read(plan.parent, &released, 1);
  if (length != 1) give_up("parent vanished before notifying systemd", length < 0 ? errno : 0);
  if (released != 1) give_up("reload handshake should have sent a 1 byte", EPROTO);

  if (plan.output >= 0 && dup2(plan.output, STDOUT_FILENO) < 0) give_up("do_reexec failed", errno);
  if (plan.errors >= 0 && dup2(plan.errors, STDERR_FILENO) < 0) give_up("do_reexec failed", errno);
  // The new program has these and the listening socket, and holds no connection of the old one open.
  if (dup2(plan.listener, kListener) < 0 || fcntl(kListener, F_SETFD, 0) < 0) give_up("do_reexec failed", errno);
  closefrom(kListener + 1);
  if (setsid() < 0) give_up("do_reexec failed", errno);
  execve(plan.program, plan.arguments, plan.environment);
  give_up("do_reexec failed", errno);
}

}  // namespace

pid_t start_replacement(const std::string& program, int listener, const std::string& pid_file) {
  auto arguments = own_arguments();
  auto environment = environment_with(kListenVariable, std::to_string(kListener));
  auto argument_pointers = pointers(arguments);
  auto environment_pointers = pointers(environment);
  sys::Fd output = open_journal_stream(program, LOG_INFO, "STDOUT");
  sys::Fd errors = open_journal_stream(program, LOG_ERR, "STDERR");
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) < 0) throw SystemError();
  sys::Fd child(ends[0]), parent(ends[1]);
  const Replacement plan{
      program.c_str(), argument_pointers.data(), environment_pointers.data(), listener, output.get(), errors.get(),
      parent.get()};

  // Forked twice, so that the new process is no child of this one, which may go on for hours.
  pid_t first = _Fork();
  if (first < 0) throw Error("fork() failed, restart delayed: {}", text::system_error(errno));
  if (first == 0) {
    close(child.get());
    pid_t second = _Fork();
    if (second == 0) take_over(plan);
    if (second < 0) give_up("fork() failed, restart delayed", errno);
    _exit(0);
  }
  parent.reset();
  waitpid(first, nullptr, 0);

  pid_t process = 0;
  auto length = recv(child.get(), &process, sizeof process, MSG_WAITALL);
  if (length != sizeof process)
    throw Error("failed to receive pid of double-forked child process: {}",
                length < 0 ? text::system_error(errno) : "connection closed");
  write_pid_file(pid_file, process);
  // The service manager must know the new main process before it hears of its readiness.
  notify_main_pid(process);
  const char release = 1;
  if (send(child.get(), &release, 1, MSG_NOSIGNAL) != 1)
    throw Error("child vanished during reload: {}", text::system_error(errno));
  return process;
}

}  // namespace daemons
