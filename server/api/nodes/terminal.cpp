// A terminal on the host itself. The privileged daemon starts it, and the API daemon relays the browser's websocket to
// it.
#include <arpa/inet.h>
#include <fmt/ranges.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include "access-control/privileges.hpp"
#include "auth-api/request_auth.hpp"
#include "daemon/state.hpp"
#include "daemon/worker_task.hpp"
#include "http/client.hpp"
#include "http/websocket.hpp"
#include "logging/log.hpp"
#include "schema/enumeration.hpp"
#include "schema/secret.hpp"
#include "server/api/nodes/host.hpp"
#include "server/host/daemons.hpp"
#include "server/host/terminals.hpp"
#include "sys/command.hpp"
#include "sys/read.hpp"
#include "text/fields.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

// Signed into the ticket's binding, rebuilt when the ticket comes back, and told to termproxy as
// its --path. One constant keeps the three equal; a ticket bound to another path wouldn't match.
constexpr std::string_view kPath = "/system";
// How long run_terminal waits for the program after asking it to end; then it returns anyway.
constexpr auto kTimeToEnd = std::chrono::seconds(8);

enum class TerminalCommand { login, upgrade };
// In the order of the enumerators.
constexpr auto words(TerminalCommand) { return enumeration({{"login"}, {"upgrade"}}); }

struct StartTerminal : AtHost {
  // Left out, it means login.
  std::optional<TerminalCommand> cmd;

  static constexpr auto fields() { return Fields{AtHost::fields(), field<&StartTerminal::cmd>("The command to run.")}; }
};

// The browser brings ticket and port back in OpenTerminal, as vncticket and port, to get its
// websocket.
struct NodeShellTicket {
  std::string user, ticket;
  std::uint16_t port = 0;
  identity::Upid upid;

  static constexpr RecordOptions options{.description = "Object with the user, ticket, port and upid"};
  static constexpr auto fields() {
    return members<&NodeShellTicket::user, &NodeShellTicket::ticket, &NodeShellTicket::port, &NodeShellTicket::upid>;
  }
};

struct OpenTerminal : AtHost {
  std::int64_t port = 0;
  Secret vncticket;

  static constexpr auto fields() {
    return Fields{AtHost::fields(), field<&OpenTerminal::port>("Terminal port"),
                  field<&OpenTerminal::vncticket>("Terminal ticket")};
  }
};

// On a free port of the loopback address.
std::pair<std::shared_ptr<sys::Fd>, std::uint16_t> listen() {
  // Shared, because the command that holds it is copied into the worker's task. Close-on-exec
  // keeps other programs started meanwhile from inheriting the port; termproxy gets it expressly,
  // as the command's passed descriptor.
  auto listener = std::make_shared<sys::Fd>(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // The port stays zero, so that bind picks a free one; getsockname then writes the chosen one
  // into this same address.
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* any = reinterpret_cast<sockaddr*>(&address);
  // The order matters, and the chain stops at the first failure, so that SystemError still finds
  // the errno of that call. The leading :: is needed, since this function hides the socket call of
  // the same name. As the port listens from here on, a browser that connects before termproxy
  // accepts waits in the queue.
  if (!*listener || bind(listener->get(), any, size) != 0 || ::listen(listener->get(), 128) != 0 ||
      getsockname(listener->get(), any, &size) != 0)
    throw SystemError();
  return {std::move(listener), ntohs(address.sin_port)};
}

// Root has a session already and gets his shell without a password; others must answer the prompt
// of login.
std::vector<std::string> command_for(const identity::Userid& user, TerminalCommand command) {
  const bool is_root = user == identity::root_userid();
  if (command == TerminalCommand::login)
    return is_root ? std::vector<std::string>{"login", "-f", "root"} : std::vector<std::string>{"login"};
  // Thrown before start_terminal opens a port or signs a ticket.
  if (!is_root) throw Error("only root@pam can upgrade");
  // The semicolon lets the shell follow even when the upgrade fails, so that its output can be
  // read and dealt with.
  return {"sh", "-c", "apt full-upgrade; bash -l"};
}

// The ticket goes where nobody else on this host can read it.
sys::Command termproxy(std::shared_ptr<sys::Fd> listener, std::string ticket, const std::vector<std::string>& command) {
  // Split at each space below, so no value put in here may contain one.
  const std::string options = fmt::format("termproxy --path {} --perm Sys.Console --auth-socket {} --port-as-fd {} --",
                                          kPath, server::kPrivilegedSocket, sys::Command::kPassed);
  // The words are views into options, hence the copies into strings on the next line.
  const auto words = text::split(options, ' ');
  std::vector<std::string> arguments(words.begin(), words.end());
  // Added after the split, for "apt full-upgrade; bash -l" has spaces and must stay one argument
  // of sh.
  arguments.insert(arguments.end(), command.begin(), command.end());
  // What the program prints need not be UTF-8, so each line is converted before it is logged.
  const auto log = [](std::string_view line, bool is_error) {
    logging::log(is_error ? logging::Level::kWarn : logging::Level::kInfo, "{}", text::to_utf8(line));
  };
  return {
      .arguments = std::move(arguments), .input = std::move(ticket), .each_line = log, .passed = std::move(listener)};
}

using Program = std::shared_ptr<sys::RunningCommand>;

Program start(const sys::Command& command) {
  try {
    return std::make_shared<sys::RunningCommand>(command);
  } catch (const Error&) {
    throw with_context("error executing termproxy");
  }
}

// Being readable doesn't mean that the program has ended, so goes_on is asked again after each
// wake-up. The pointer is taken by value: the coroutine shares ownership for as long as it waits.
Async<void> wait_for_end(Program program) {
  while (program->goes_on()) co_await async::readable(program->news());
}

// Asked to end, it ends the shell first, which may take some seconds.
Async<void> run_terminal(std::shared_ptr<const daemons::WorkerTask> task, sys::Command command) {
  // Starting a process may block, so it is kept off the event loop.
  const Program program = co_await async::blocking([command = std::move(command)] { return start(command); });
  // Index 0 is the program's own end; index 1 is a request to stop, be it from the task's abort or
  // from the daemon shutting down.
  const auto first = co_await async::race(wait_for_end(program),
                                          async::race(task->abort_requested.wait(), daemons::stop_latch().wait()));
  if (first.index() == 1) {
    program->ask_to_end();
    // The exit status isn't looked at on this way out, so an aborted terminal doesn't count as a
    // failed task.
    co_await async::race(wait_for_end(program), async::sleep(kTimeToEnd));
    co_return;
  }
  // Valid here, since index 0 means that the program has ended. The signal must be tested first,
  // as WEXITSTATUS has a meaning only after a normal exit: a status of 9 is death by signal 9, one
  // of 256 is exit code 1.
  const int status = program->result().wait_status;
  if (WIFSIGNALED(status)) throw Error("termproxy exited by signal");
  if (status != 0) throw Error("termproxy exited with {}", WEXITSTATUS(status));
}

// Checks the user and the command first, then takes a port, and signs the ticket last, because the
// ticket is bound to that port. It answers while the worker task runs on.
NodeShellTicket start_terminal(StartTerminal parameters, RpcEnvironment env) {
  const identity::Userid user = server::terminal_user(env);
  if (user.realm() != "pam") throw Error("only pam users can use the console");
  const auto command = command_for(user, parameters.cmd.value_or(TerminalCommand::login));
  const auto [listener, port] = listen();
  std::string ticket =
      auth_api::new_terminal_ticket().sign(auth_api::keyring(), auth_api::terminal_binding(user, kPath, port));
  // The ticket is copied here, since the caller gets it too.
  const sys::Command shell = termproxy(listener, ticket, command);
  // The lambda's copy of the command also holds the listener, which therefore stays open after
  // this function has returned.
  identity::Upid upid = daemons::spawn_worker_task(
      {"termproxy", {}, user.to_string()},
      [shell](std::shared_ptr<const daemons::WorkerTask> task) { return run_terminal(std::move(task), shell); });
  return {std::string(user.name()), std::move(ticket), port, std::move(upid)};
}

// Whether it is root who listens at this port of the loopback address.
bool is_roots(std::uint16_t port) {
  const std::string address = fmt::format("{:08X}:{:04X}", htonl(INADDR_LOOPBACK), port);
  const std::string table = sys::read_file("/proc/net/tcp");
  for (const std::string_view line : text::split(table, '\n')) {
    // Fields are read from left to right, so the skips must follow the columns of the table. The
    // heading drops out at the comparison of the address.
    text::Fields fields(line);
    fields.skip(1);  // its number
    if (fields.next() != address) continue;
    fields.skip(1);                       // the peer
    // Connections accepted at this port have the same local address, but another state.
    if (fields.next() != "0A") continue;  // it doesn't listen
    fields.skip(3);                       // queues, timers and retries
    // The user id of the socket's owner.
    return fields.next() == "0";
  }
  return false;
}

// By its address: "localhost" may lead to another one, where anybody can listen and take the ticket. So he can at this
// one, once the terminal has ended.
Async<void> relay_to(std::uint16_t port, std::shared_ptr<http::Stream> browser) {
  // Connected first and checked afterwards: the other way round, the port could change hands in
  // between. Nothing is relayed until the check has passed.
  auto terminal = co_await http::open_stream("127.0.0.1", port);
  if (!co_await async::blocking([=] { return is_roots(port); })) throw Error("the terminal has ended");
  co_await http::relay(std::move(browser), std::move(terminal));
}

// Rebuilds the binding that start_terminal signed, from the present user and the port in the
// request, so a ticket issued to another user or for another port doesn't fit it.
Async<http::Response> open_terminal(http::Request request, OpenTerminal parameters, RpcEnvironment env) {
  const auto port = static_cast<std::uint16_t>(parameters.port);
  const identity::Userid user = server::terminal_user(env);
  co_return server::open_terminal(
      request, parameters.vncticket.reveal(), auth_api::terminal_binding(user, kPath, port), {user, "system"},
      [port](std::shared_ptr<http::Stream> browser) { return relay_to(port, std::move(browser)); });
}

constexpr Permission kMayOpenConsole = privilege("system", access_control::kSysConsole);

// Protected, so that it runs in the privileged daemon, which can start a login as root.
constexpr ApiMethod kStart = api_method<start_terminal>({.description = "Call termproxy and return shell ticket",
                                                         .access = &kMayOpenConsole,
                                                         .access_description = "Restricted to users on realm 'pam'",
                                                         .is_protected = true});
// Not protected: the API daemon holds the browser's connection and relays it. It is a GET because
// a websocket handshake is one.
constexpr ApiMethod kOpen = api_method<open_terminal>({.description = "Upgraded to websocket",
                                                       .access = &kMayOpenConsole,
                                                       .access_description = "The user needs Sys.Console on /system."});

}  // namespace

constinit const Router node_termproxy{.post = &kStart};
constinit const Router node_vncwebsocket{.get = &kOpen};

}  // namespace api
