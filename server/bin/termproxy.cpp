// Runs a command on a terminal for one client, who comes over a socket that this program inherits:
//   termproxy --path PATH --perm PRIVILEGE --auth-socket SOCKET --port-as-fd NUMBER -- COMMAND… <TICKET
#include <csignal>
#include <fcntl.h>

#include "http/websocket.hpp"
#include "sys/read.hpp"
#include "terminal/door.hpp"
#include "terminal/terminal.hpp"
#include "text/complain.hpp"
#include "text/number.hpp"

namespace {

struct Options {
  terminal::Door door;
  std::vector<std::string> command;
};

Options parse_options(std::span<char*> arguments) {
  Options options{.door = {.listener = -1, .ticket = sys::read_file("/dev/stdin")}};
  for (; !arguments.empty() && std::string_view(arguments[0]) != "--"; arguments = arguments.subspan(2)) {
    const std::string_view name = arguments[0];
    if (arguments.size() < 2) throw Error("'{}' needs a value", name);
    if (name == "--path") {
      options.door.path = arguments[1];
    } else if (name == "--perm") {
      options.door.privilege = arguments[1];
    } else if (name == "--auth-socket") {
      options.door.auth_socket = arguments[1];
    } else if (name == "--port-as-fd") {
      options.door.listener = static_cast<int>(text::parse_unsigned(arguments[1], INT_MAX));
    } else {
      throw Error("unknown option '{}'", name);
    }
  }
  if (arguments.size() < 2) throw Error("there is no command to run");
  options.command = {arguments.begin() + 1, arguments.end()};
  // Neither the command nor a client's haste may hold up the next client.
  if (::fcntl(options.door.listener, F_SETFD, FD_CLOEXEC) != 0 ||
      ::fcntl(options.door.listener, F_SETFL, O_NONBLOCK) != 0)
    throw Error("--port-as-fd names no open socket");
  return options;
}

// Closing at once would destroy the end of the output where keys are still on their way.
Async<void> wait_for_last_keys(std::shared_ptr<http::Stream> client) {
  while (!(co_await client->read()).empty()) {
  }
}

Async<void> run(Options options) {
  const auto client = co_await terminal::admit_client(std::move(options.door));
  auto terminal = std::make_shared<terminal::Terminal>(std::move(options.command));
  try {
    co_await http::relay(client, std::move(terminal));
    co_await async::with_time_limit(std::chrono::seconds(5), wait_for_last_keys(client));
  } catch (const std::exception&) {
    // The client has gone: nobody is left to tell.
  }
}

// Asked to end, it ends the command first.
Async<void> run_until_told(Options options) {
  const async::Latch told;
  const auto tell = [told] { told.set(); };
  co_await async::race(run(std::move(options)), async::race(async::each_signal(SIGTERM, tell), told.wait()));
}

}  // namespace

int main(int argc, char** argv) {
  try {
    async::run(run_until_told(parse_options({argv + 1, static_cast<std::size_t>(argc - 1)})));
    return 0;
  } catch (const std::exception& error) {
    text::complain("{}", error.what());
    return 1;
  }
}
