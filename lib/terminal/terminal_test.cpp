#include "terminal/terminal.hpp"

#include <csignal>
#include <gmock/gmock.h>

#include "sys/process.hpp"

namespace terminal {
namespace {

using namespace std::literals;
using testing::HasSubstr;

Async<std::string> read_until(std::shared_ptr<Terminal> terminal, std::string_view wanted) {
  std::string output;
  while (!output.contains(wanted)) {
    const std::string piece = co_await async::with_time_limit(10s, terminal->read());
    if (piece.empty()) break;
    output += piece;
  }
  co_return output;
}

Async<std::string> talk(std::string command, std::vector<std::string> written) {
  auto terminal = std::make_shared<Terminal>(std::vector<std::string>{"sh", "-c", command});
  std::string output = co_await read_until(terminal, "ready");
  for (std::string& piece : written) co_await terminal->write(std::move(piece));
  co_return output + co_await read_until(terminal, "\0"s);
}

TEST(Terminal, TakesKeysAndSizesInAnyPieces) {
  const std::string messages = "\1\0\4\0\x84\0\x2b"s + "\0\0\3one"s + "\7\0\1?"s + "\0\0\5 two\n"s;
  for (const std::size_t size : {std::size_t(1), messages.size()}) {
    std::vector<std::string> pieces;
    for (std::size_t i = 0; i < messages.size(); i += size) pieces.push_back(messages.substr(i, size));
    EXPECT_THAT(async::run(talk("echo $TERM ready; read line; stty size; echo \"<$line>\"; tty", pieces)),
                testing::AllOf(HasSubstr("xterm-256color ready"), HasSubstr("43 132"), HasSubstr("<one two>"),
                               HasSubstr("/dev/pts/")));
  }
}

TEST(Terminal, EndsWithItsCommand) {
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THAT(async::run(talk("echo ready; sleep 30 & seq 200000; echo last", {})), HasSubstr("200000\r\nlast"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, 20s);
}

TEST(Terminal, HangsUp) {
  const std::string mark = testing::TempDir() + "terminal-test-" + std::to_string(getpid());
  async::run([](std::string command) -> Async<void> {
    auto terminal = std::make_shared<Terminal>(std::vector<std::string>{"sh", "-c", std::move(command)});
    co_await read_until(terminal, "ready");
  }("trap 'echo gone >" + mark + "; exit' HUP; echo ready; while :; do sleep 0.01; done"));
  for (int i = 0; i < 1000 && access(mark.c_str(), F_OK) != 0; ++i) usleep(10'000);
  EXPECT_EQ(unlink(mark.c_str()), 0);
}

bool runs(pid_t process) {
  try {
    return sys::read_proc_pid_stat(process).status != 'Z';
  } catch (const Error&) {
    return false;
  }
}

// With job control, the script's programs lead groups of their own, as a login's shell does.
TEST(Terminal, KillsADeafShellButNotWhatAScriptRuns) {
  for (const bool is_shell : {true, false}) {
    const std::string script =
        (is_shell ? "set -m; "s : ""s) + R"(sh -c 'trap "" HUP; echo $$ ready; exec sleep 60'; :)";
    const pid_t process = async::run([](std::string command) -> Async<pid_t> {
      auto terminal = std::make_shared<Terminal>(std::vector<std::string>{"sh", "-c", std::move(command)});
      co_return std::stoi(co_await read_until(terminal, "ready"));
    }(script));
    EXPECT_EQ(runs(process), !is_shell);
    if (!is_shell) kill(process, SIGKILL);
  }
}

}  // namespace
}  // namespace terminal
