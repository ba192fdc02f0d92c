/*
 * Runs a daemon from its listening socket to its last worker task. run_service takes the socket
 * from the environment or has the service make it, writes the pid file, spawns serve() and waits
 * for a shutdown request. On a reload it starts the next process on a spare duplicate of the
 * socket. Either way it then waits for the serving coroutine and the worker tasks before it
 * rethrows what has failed. The Serving object, shared with the spawned coroutine, brings back its
 * end and its error.
 */
#include "daemon/server.hpp"

#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <limits>
#include <netinet/in.h>
#include <optional>
#include <sys/socket.h>
#include <sys/stat.h>

#include "daemon/notify.hpp"
#include "daemon/pid_file.hpp"
#include "daemon/replacement.hpp"
#include "daemon/state.hpp"
#include "logging/log.hpp"
#include "sys/address.hpp"
#include "sys/fd.hpp"
#include "text/number.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

using namespace std::chrono_literals;

namespace daemons {
namespace {

sys::Fd inherited_listener(std::string_view number) {
  if (!text::is_utf8(number)) throw Error("variable {} has invalid value", kListenVariable);
  std::int64_t descriptor;
  try {
    descriptor = text::parse_integer(number);
    // Looked for in the text, not in the parsed value, so that `-0` is refused too.
    if (number.starts_with('-')) throw Error("invalid digit found in string");
    if (descriptor > std::numeric_limits<std::uint32_t>::max()) throw Error("number too large to fit in target type");
  } catch (const Error& error) {
    throw Error("invalid file descriptor: {}", error.message());
  }
  // The fcntl also tells whether the descriptor is open at all. It puts back the close-on-exec
  // flag, which was cleared to bring the socket through execve().
  if (descriptor > std::numeric_limits<int>::max() || fcntl(int(descriptor), F_SETFD, FD_CLOEXEC) < 0)
    throw Error("invalid file descriptor: {}", text::system_error(EBADF));
  logging::debug("restoring socket from FD {}", number);
  return sys::Fd(int(descriptor));
}

// What the serving coroutine and the frame tell each other.
struct Serving {
  Service service;
  async::Latch ended;
  std::exception_ptr error;
};

Async<void> serve(std::shared_ptr<Serving> own, sys::Fd listener) {
  try {
    Async<void> service = own->service.serve(listener.get());
    logging::info("{}", own->service.greeting);
    notify_ready();
    listener.release();
    co_await std::move(service);
  } catch (...) {
    own->error = std::current_exception();
    logging::error("server error: {}", message_of(own->error));
  }
  // A service that ends by itself must wake run_service too, which waits for the shutdown latch
  // before it looks at `ended`.
  if (!is_shutdown_requested()) request_shutdown();
  own->ended.set();
}

// Without an Fd, errno says why.
template <class Address>
sys::Fd listen_on(const Address& address) {
  sys::Fd listener(
      socket(reinterpret_cast<const sockaddr&>(address).sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  int on = 1, off = 0;
  if (!listener || setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) < 0) return {};
  // Set explicitly so that the IPv6 socket takes IPv4 clients as well, whatever the system's
  // default is.
  if constexpr (std::same_as<Address, sockaddr_in6>)
    if (setsockopt(listener.get(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off) < 0) return {};
  if (bind(listener.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) < 0 ||
      ::listen(listener.get(), 1024) < 0)
    return {};
  return listener;
}

Async<void> end_patience() {
  // The time is chosen once, at the start: a stop that follows a reload doesn't shorten the
  // minute.
  co_await async::sleep(is_reload_requested() ? 60s : 10s);
  end_of_patience_latch().set();
}

}  // namespace

int listen_on_port(std::uint16_t port) {
  const sockaddr_in6 all{.sin6_family = AF_INET6, .sin6_port = htons(port), .sin6_addr = in6addr_any};
  const sockaddr_in ipv4{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_ANY)}};
  if (sys::Fd listener = listen_on(all)) return listener.release();
  // Saved before the second attempt, which may change errno.
  const int refusal = errno;
  sys::Fd listener = listen_on(ipv4);
  if (!listener) throw Error("unable to listen on port {}: {}", port, text::system_error(errno));
  // These two codes just mean a host without IPv6. Others, such as EADDRINUSE, are worth a
  // message.
  if (refusal != EAFNOSUPPORT && refusal != EADDRNOTAVAIL)
    logging::info("port {} serves IPv4 only, as it can't be had for IPv6: {}", port, text::system_error(refusal));
  return listener.release();
}

int listen_on_path(const std::string& path) {
  // bind() fails on a path that exists, even if it is a socket that nobody serves any more.
  if (unlink(path.c_str()) != 0 && errno != ENOENT) throw SystemError();
  sys::Fd listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  const auto address = sys::Address::of_path(path);
  // The mode is set before bind() creates the path, so that it never exists with a wider one.
  if (!listener || fchmod(listener.get(), 0600) != 0 || bind(listener.get(), address.get(), address.size) != 0 ||
      ::listen(listener.get(), 1024) != 0)
    throw SystemError();
  return listener.release();
}

// Has to run before listen_on_path(), which would unlink the socket of a running daemon. A
// left-over socket file refuses the connection and so passes.
void require_unserved(const std::string& path) {
  if (std::getenv(kListenVariable)) return;
  sys::Fd client(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  const auto address = sys::Address::of_path(path);
  // EAGAIN: so many wait there already.
  if (connect(client.get(), address.get(), address.size) == 0 || errno == EAGAIN)
    throw Error("another process serves '{}'", path);
}

void require_unserved(std::uint16_t port) {
  // Binding the port is the test. The temporary Fd closes the socket at the end of the statement,
  // and the port is free for the real listener.
  if (!std::getenv(kListenVariable)) sys::Fd(listen_on_port(port));
}

Async<void> run_service(Service service) {
  // Read now: at the time of a reload the file may have been replaced, and the new one is to run.
  std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const char* inherited = std::getenv(kListenVariable);
  sys::Fd listener = inherited ? inherited_listener(inherited) : sys::Fd(service.listen());
  sys::Fd spare(fcntl(listener.get(), F_DUPFD_CLOEXEC, 0));  // for the next process, whatever becomes of the first one
  if (spare.get() < 0) throw SystemError();

  // Comes after the socket: a start that can't listen leaves the pid file of a running daemon as
  // it was.
  co_await async::blocking([path = service.pid_file] { write_pid_file(path, getpid()); });

  // An idle process would hear of no signal from a reload on, though another may follow at once.
  std::optional<Busy> catches_signals(std::in_place);
  auto serving = std::make_shared<Serving>(std::move(service));
  async::spawn(co_await boost::asio::this_coro::executor, serve(serving, std::move(listener)));
  co_await shutdown_latch().wait();
  // Spawned before the reload, so that its time runs while the next process is being started.
  async::spawn(end_patience());

  std::exception_ptr failed_reload;
  // A SIGINT that came after the SIGHUP has cleared the flag by now, and no next process is
  // started.
  if (is_reload_requested()) {
    logging::info("daemon reload...");
    try {
      const pid_t next =
          co_await async::blocking([program, socket = spare.get(), pid_file = serving->service.pid_file] {
            // The READY=1 that ends this state for systemd comes from the next process, in its
            // serve().
            notify_reloading();
            return start_replacement(program, socket, pid_file);
          });
      spare.reset();  // the new process has it
      // Who asks for a stop so soon after a reload may still know this process only, and means the daemon.
      co_await async::race(stop_latch().wait(), async::sleep(1s));
      // The next process starts with SIGINT blocked until catch_signals(), so that one sent this
      // early stays pending.
      if (stop_latch().is_set()) kill(next, SIGINT);
    } catch (const std::exception& error) {
      // Kept for the end: this process still finishes its requests and worker tasks before it
      // reports the failure.
      failed_reload = std::current_exception();
      logging::error("error during reload: {}", error.what());
      notify_status("error during reload");
    }
  } else {
    logging::info("daemon shutting down...");
  }
  // Gives back the count that has kept last_worker_latch from being set; with it still held, the
  // wait for that latch below would not end.
  catches_signals.reset();
  spare.reset();  // otherwise clients would wait in the queue of a socket that nobody serves

  co_await serving->ended.wait();
  logging::info("daemon shut down.");
  logging::info("server shutting down, waiting for active workers to complete");
  co_await last_worker_latch().wait();
  logging::info("done - exit server");
  // Where both have failed, the error of the service is the one reported.
  if (serving->error) std::rethrow_exception(serving->error);
  if (failed_reload) std::rethrow_exception(failed_reload);
}

}  // namespace daemons
