#include "terminal/terminal.hpp"

#include <array>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include "sys/blocking.hpp"
#include "sys/read.hpp"
#include "sys/spawn.hpp"
#include "text/number.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace terminal {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kTimeToEnd = 2s;
constexpr winsize kFirstSize{.ws_row = 24, .ws_col = 80, .ws_xpixel = 0, .ws_ypixel = 0};

sys::Fd open_terminal(std::string& name) {
  sys::Fd terminal(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK));
  std::array<char, 64> path{};
  if (!terminal || ::grantpt(terminal.get()) != 0 || ::unlockpt(terminal.get()) != 0 ||
      ::ptsname_r(terminal.get(), path.data(), path.size()) != 0 ||
      ::ioctl(terminal.get(), TIOCSWINSZ, &kFirstSize) != 0)
    throw SystemError();
  name = path.data();
  return terminal;
}

// The first terminal that the leader of a session opens becomes the session's own.
pid_t start(const std::vector<std::string>& command, const std::string& terminal) {
  sys::FirstFiles files;
  files.open(terminal, O_RDWR);
  files.pass(STDIN_FILENO);
  files.pass(STDIN_FILENO);
  return sys::spawn(command, {"TERM=xterm-256color"}, files, sys::Leads::kSession);
}

sys::Fd open_process(pid_t process) { return sys::Fd(static_cast<int>(::syscall(SYS_pidfd_open, process, 0))); }

// A login waits for the user's shell, and so does a script. A shell leads a process group of its own, unlike the other
// programs of a script.
std::vector<sys::Fd> shells_below(pid_t command) {
  const sys::MayBlock small_file;
  std::vector<sys::Fd> shells;
  std::string children;
  try {
    children = sys::read_file(fmt::format("/proc/{0}/task/{0}/children", command));
  } catch (const Error&) {
    // Some kernels don't tell.
  }
  for (const std::string_view child : text::split(children, ' '))
    if (const auto process = static_cast<pid_t>(text::to_unsigned(child).value_or(0)); process != 0)
      if (::getpgid(process) == process) shells.push_back(open_process(process));
  return shells;
}

void end(const sys::Fd& process, Clock::time_point patience) {
  const auto wait_until = [&](Clock::time_point time) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(time - Clock::now()).count();
    pollfd ended{.fd = process.get(), .events = POLLIN, .revents = 0};
    return ::poll(&ended, 1, std::max(0, static_cast<int>(left))) == 1;
  };
  if (wait_until(patience)) return;
  ::syscall(SYS_pidfd_send_signal, process.get(), SIGKILL, nullptr, 0);
  wait_until(Clock::now() + kTimeToEnd);
}

unsigned short read_number(std::string_view bytes) {
  return static_cast<unsigned short>(static_cast<unsigned char>(bytes[0]) << 8 | static_cast<unsigned char>(bytes[1]));
}

}  // namespace

Terminal::Terminal(const std::vector<std::string>& command) {
  std::string name;
  output_ = open_terminal(name);
  input_ = sys::Fd(::fcntl(output_.get(), F_DUPFD_CLOEXEC, 0));
  process_ = start(command, name);
  ended_ = open_process(process_);
  if (!input_ || !ended_) throw SystemError();
}

Terminal::~Terminal() {
  std::vector<sys::Fd> shells = shells_below(process_);
  shells.push_back(std::move(ended_));
  input_.reset();
  output_.reset();  // the system tells the session that its terminal has gone
  ::kill(process_, SIGHUP);
  const auto patience = Clock::now() + kTimeToEnd;
  for (const sys::Fd& shell : shells) end(shell, patience);
  ::waitpid(process_, nullptr, 0);
}

// What the command has left in the background may keep the terminal open; its own end counts.
Async<std::string> Terminal::read() {
  std::string piece(16384, '\0');
  for (bool ended = false;;) {
    const auto size = ::read(output_.get(), piece.data(), piece.size());
    if (size <= 0 && (ended || (errno != EAGAIN && errno != EINTR))) co_return std::string();
    if (size > 0) {
      piece.resize(static_cast<std::size_t>(size));
      co_return piece;
    }
    const auto first = co_await async::race(async::readable(output_.get()), async::readable(ended_.get()));
    ended = first.index() == 1;
  }
}

Async<void> Terminal::write(std::string data) {
  constexpr std::size_t kHeader = 3;
  messages_ += data;
  std::string keys;
  while (messages_.size() >= kHeader) {
    const std::size_t size = read_number(std::string_view(messages_).substr(1));
    if (messages_.size() < kHeader + size) break;
    const std::string message = messages_.substr(kHeader, size);
    if (messages_[0] == 0) keys += message;
    if (messages_[0] == 1 && size == 4) resize(message);
    messages_.erase(0, kHeader + size);
  }
  co_await type(std::move(keys));
}

Async<void> Terminal::type(std::string keys) {
  for (std::string_view left = keys; !left.empty();) {
    const auto size = ::write(input_.get(), left.data(), left.size());
    if (size > 0) left.remove_prefix(static_cast<std::size_t>(size));
    if (size < 0 && errno != EAGAIN && errno != EINTR) throw SystemError();
    if (size < 0 && errno == EAGAIN) co_await async::writable(input_.get());
  }
}

void Terminal::resize(std::string_view size) {
  const winsize window{
      .ws_row = read_number(size.substr(2)), .ws_col = read_number(size), .ws_xpixel = 0, .ws_ypixel = 0};
  ::ioctl(input_.get(), TIOCSWINSZ, &window);
}

}  // namespace terminal
