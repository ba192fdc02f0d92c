/*
 * Lets processes send each other commands over an abstract unix socket whose name follows from the
 * process id. On the serving side, CommandSocket collects handlers and spawn() moves them into a
 * Server, which the accept loop and the conversations share until the `end` latch stops them. Each
 * conversation reads a line, runs its command and writes one line back before it reads the next.
 * On the asking side, a waiting and a blocking client both connect, check whose socket they have
 * reached, send one request and turn the reply into a value or an error.
 */
#include "daemon/command_socket.hpp"

#include <algorithm>
#include <cstring>
#include <sys/socket.h>

#include "async/connect.hpp"
#include "json/reader.hpp"
#include "json/writer.hpp"
#include "logging/log.hpp"
#include "sys/fd.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

using namespace std::chrono_literals;

namespace daemons {
namespace {

// Abstract: the name begins with a NUL byte, no file exists and nothing is left behind.
std::string path_of(pid_t process) { return fmt::format("/run/quorvex-backup/control-{}.sock", process); }
// Server and clients both get the address here, so they agree on it: process 42 has a NUL byte
// followed by "/run/quorvex-backup/control-42.sock".
sys::Address address_of(pid_t process) { return sys::Address::of_path('\0' + path_of(process)); }

// The kernel recorded these credentials: for an accepted socket those of the process that called
// connect(), for a connected one those of the process that called listen().
ucred peer_of(const sys::Fd& socket) {
  ucred peer;
  socklen_t length = sizeof peer;
  if (getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &length) < 0) throw SystemError();
  return peer;
}

// Splits a non-blocking stream into lines. What arrives beyond a line feed stays in input_ for the
// next read_line().
class Connection {
 public:
  explicit Connection(sys::Fd socket) : socket_(std::move(socket)) {}
  int descriptor() const { return socket_.get(); }

  // With its line feed, which only the last line may lack; empty at the end.
  Async<std::string> read_line() {
    while (true) {
      // The bytes before searched_ are known to hold no line feed, so a long line that comes in
      // many blocks isn't searched from its start each time.
      if (auto end = input_.find('\n', searched_); end != input_.npos) co_return take(end + 1);
      searched_ = input_.size();
      char block[8192];
      auto length = recv(socket_.get(), block, sizeof block, 0);
      if (length > 0) input_.append(block, length);
      // The peer sends no more. What is left becomes the last line, or the empty string that tells
      // the caller to stop.
      if (length == 0) co_return take(input_.size());
      if (length < 0) co_await wait_or_throw(async::readable);
    }
  }

  // The text is taken by value, because it must live in the coroutine while that waits for a slow
  // reader. send() may accept just a part, and `left` is what remains.
  Async<void> write(std::string text) {
    for (std::string_view left = text; !left.empty();) {
      // Without MSG_NOSIGNAL a peer that has gone would raise SIGPIPE, which by default ends the
      // process. With it the call fails and wait_or_throw() throws.
      auto length = send(socket_.get(), left.data(), left.size(), MSG_NOSIGNAL);
      if (length >= 0) {
        left.remove_prefix(length);
      } else {
        co_await wait_or_throw(async::writable);
      }
    }
  }

 private:
  std::string take(std::size_t length) {
    // The rest may hold further complete lines, so the search starts over.
    searched_ = 0;
    std::string line = input_.substr(0, length);
    input_.erase(0, length);
    return line;
  }
  // A plain function and no coroutine: errno is looked at during the call, right after the failed
  // recv() or send(), before other code can change it.
  Async<void> wait_or_throw(Async<void> (*ready)(int)) {
    if (errno != EAGAIN && errno != EINTR) throw SystemError();
    return ready(socket_.get());
  }

  sys::Fd socket_;
  std::string input_;
  std::size_t searched_ = 0;
};

// Constant and held by shared pointers, so it lasts until the last conversation has let go of it.
struct Server {
  std::string name;
  std::map<std::string, CommandSocket::WaitingHandler> commands;
  gid_t allowed_group;
  async::Latch end;

  // The checks throw straight from the call, which answer() makes inside its try block. The
  // arguments are copied out of the request, as that is gone when this function returns and the
  // handler may still be at work.
  Async<JsonValue> run(const std::string& line) const {
    auto request = json::parse(line);
    if (!request.is_object()) throw Error("unable to parse parameters (expected json object)");
    auto command = request.find("command");
    if (command == request.end()) throw Error("no command");
    if (!command->is_string()) throw Error("unable to parse command");
    auto handler = commands.find(command->get<std::string>());
    if (handler == commands.end()) throw Error("got unknown command '{}'", command->get<std::string>());
    auto args = request.find("args");
    return handler->second(args == request.end() ? std::nullopt : std::optional(*args));
  }

  Async<std::string> answer(std::string line) const {
    std::string text;
    try {
      text = "OK: " + json::to_text(co_await run(line));
    } catch (...) {
      text = "ERROR: " + message_of(std::current_exception());
      // A reply is one line, so a message "no\nluck" goes out as "ERROR: no luck".
      std::ranges::replace(text, '\n', ' ');
    }
    co_return text + '\n';
  }

  void check_peer(const sys::Fd& socket) const {
    ucred peer;
    try {
      peer = peer_of(socket);
    } catch (const std::exception& error) {
      throw Error("no permissions - unable to read peer credential - {}", error.what());
    }
    // One match is enough. The peer's credentials carry a single group, so a supplementary
    // membership in the allowed group doesn't count.
    if (peer.uid != 0 && peer.gid != getgid() && peer.gid != allowed_group)
      throw Error("no permissions for process {}, user {}, group {}", peer.pid, peer.uid, peer.gid);
  }
};

Async<void> converse(std::shared_ptr<const Server> server, sys::Fd socket) {
  Connection connection(std::move(socket));
  // Names the operation under way for the log message below.
  const char* step = "read";
  try {
    while (true) {
      step = "read";
      std::string line = co_await connection.read_line();
      // The end of the input. A blank line still has its line feed, so it goes on to answer() and
      // gets an error.
      if (line.empty()) co_return;
      // Thrown outside answer(), so the client gets no reply and the connection closes.
      if (!text::is_utf8(line)) throw Error("stream did not contain valid UTF-8");
      auto answer = co_await server->answer(std::move(line));
      step = "write response";
      co_await connection.write(std::move(answer));
    }
  } catch (const std::exception& error) {
    // Errors that come up while the socket is being shut down are not reported.
    if (!server->end.is_set()) logging::error("control socket {} {} error: {}", server->name, step, error.what());
  }
}

// Without the race an idle client would keep its conversation open after the end.
Async<void> converse_until_end(std::shared_ptr<const Server> server, sys::Fd socket) {
  co_await async::race(converse(server, std::move(socket)), server->end.wait());
}

// The listener is borrowed from serve(), which awaits this loop and so outlives it.
Async<void> accept_connections(std::shared_ptr<const Server> server, const sys::Fd& listener) {
  while (true) {
    co_await async::readable(listener.get());
    // Non-blocking, since Connection relies on EAGAIN to know when it has to wait.
    sys::Fd socket(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (socket.get() < 0) {
      if (errno == EAGAIN) continue;
      logging::error("failed to accept on control socket {}: {}", server->name, text::system_error(errno));
      co_await async::sleep(100ms);  // without a free descriptor the next try would fail at once
      continue;
    }
    try {
      server->check_peer(socket);
      // Runs on its own, so a slow client doesn't keep others from being accepted. A peer that
      // check_peer() refuses is logged, and its socket closes without a reply.
      async::spawn(converse_until_end(server, std::move(socket)));
    } catch (const Error& error) {
      logging::error("{}", error.message());
    }
  }
}

// Owns the listener: when `end` wins the race, the socket closes with this coroutine and later
// connects are refused.
Async<void> serve(std::shared_ptr<const Server> server, sys::Fd listener) {
  co_await async::race(accept_connections(server, listener), server->end.wait());
}

}  // namespace

void CommandSocket::register_command(std::string name, Handler handler) {
  register_waiting_command(std::move(name), [handler = std::move(handler)](std::optional<JsonValue> args) {
    // The work owns copies of handler and arguments. The pointer therefore stays valid while the
    // handler runs, and the handler can serve several requests.
    return async::blocking([handler, args = std::move(args)] { return handler(args ? &*args : nullptr); });
  });
}

void CommandSocket::register_waiting_command(std::string name, WaitingHandler handler) {
  // The first registration stays in place when a name is taken. The name is copied into the map,
  // so the message can still use it.
  if (!commands_.try_emplace(name, std::move(handler)).second) throw Error("command '{}' already exists!", name);
}

void CommandSocket::spawn(async::Latch end) && {
  const sys::Address address = address_of(getpid());
  sys::Fd listener(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  // Listening begins before spawn() returns, so from then on a client can connect. It fails if the
  // name is already bound.
  if (!listener || bind(listener.get(), address.get(), address.size) < 0 || listen(listener.get(), SOMAXCONN) < 0)
    throw SystemError();
  auto name = fmt::format("\"\\0{}\"", path_of(getpid()));
  async::spawn(
      serve(std::make_shared<Server>(std::move(name), std::move(commands_), allowed_group_, end), std::move(listener)));
}

static std::string request_line(std::string command, std::optional<JsonValue> args) {
  JsonValue request{{"command", std::move(command)}};
  // The key is left out when there are no arguments, which the handler can tell from a null.
  if (args) request["args"] = std::move(*args);
  return json::to_text(request) + '\n';
}

// Anybody may take the name of a process that has ended.
static void require_peer(const sys::Fd& socket, pid_t process) {
  // Called before the request is sent, so a foreign process never sees the command.
  if (peer_of(socket).pid != process)
    throw Error("control socket connect failed - not the socket of process {}", process);
}

static JsonValue parse_reply(const std::string& reply) {
  if (reply.empty()) throw Unanswered("no response");
  // The 7 characters of the prefix are cut off, but the line feed stays: "ERROR: no luck\n"
  // becomes an Error with "no luck\n".
  if (reply.starts_with("ERROR: ")) throw Error(reply.substr(7));
  if (!reply.starts_with("OK: ")) throw Error("unable to parse response: {}", reply);
  try {
    return json::parse(std::string_view(reply).substr(4));
  } catch (const std::exception& error) {
    throw Error("unable to parse json response - {}", error.what());
  }
}

static Async<JsonValue> ask(pid_t process, std::string request) {
  sys::Fd socket;
  try {
    socket = co_await async::connect(address_of(process));
  } catch (const SystemError& error) {
    throw Unanswered("control socket connect failed - {}", error.message());
  }
  // Outside both try blocks: reaching a stranger is an ordinary Error, not Unanswered, which
  // stands for a failed connection or transfer.
  require_peer(socket, process);
  Connection connection(std::move(socket));
  std::string reply;
  try {
    co_await connection.write(std::move(request));
    // Tells the server that no other line follows, so its conversation ends after this answer.
    shutdown(connection.descriptor(), SHUT_WR);
    reply = co_await connection.read_line();
  } catch (const SystemError& error) {
    throw Unanswered(error.message());
  }
  co_return parse_reply(reply);
}

Async<JsonValue> send_control_command(pid_t process, std::string command, std::optional<JsonValue> args) {
  // The limit covers connecting, sending and waiting for the reply together.
  return async::with_time_limit(30s, ask(process, request_line(std::move(command), std::move(args))));
}

JsonValue ask_control_socket(pid_t process, const std::string& command, JsonValue args) {
  const sys::Address address = address_of(process);
  const sys::Fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const timeval patience{.tv_sec = 5, .tv_usec = 0};  // for each direction
  // The arguments are always sent here, so a JSON null reaches the handler as a null value and not
  // as a missing one.
  const std::string request = request_line(command, std::move(args));
  if (!socket || setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience) < 0 ||
      setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience) < 0 ||
      connect(socket.get(), address.get(), address.size) < 0)
    throw Unanswered("control socket connect failed - {}", text::system_error(errno));
  require_peer(socket, process);
  if (send(socket.get(), request.data(), request.size(), MSG_NOSIGNAL) < 0) throw Unanswered("no response");
  std::string reply;
  char block[4096];
  // One request gets one line, so the line feed marks the end of the reply. A timeout or a closed
  // socket ends the loop as well, and an empty reply then becomes Unanswered.
  for (ssize_t size; !reply.ends_with('\n') && (size = recv(socket.get(), block, sizeof block, 0)) > 0;)
    reply.append(block, static_cast<std::size_t>(size));
  return parse_reply(reply);
}

}  // namespace daemons
