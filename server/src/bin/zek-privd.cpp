// The privileged daemon: runs the protected methods of the API for the API daemon, which reaches it over a local
// socket.
#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include "auth-api/request_auth.hpp"
#include "daemon/server.hpp"
#include "daemon/state.hpp"
#include "logging/log.hpp"
#include "rest-server/rest.hpp"
#include "server/src/pages.hpp"
#include "server/src/setup.hpp"
#include "server/src/startup.hpp"
#include "sys/directory.hpp"
#include "text/system_error.hpp"

namespace {

constexpr const char* kSocket = "/run/quorvex-fleet-console/priv.sock";

int listen_on_socket() {
  // A socket file left by an earlier run would make bind fail, so it goes first; that there is
  // none is no error.
  if (unlink(kSocket) != 0 && errno != ENOENT) throw SystemError();
  sys::Fd listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  // Copies at most one byte less than the array holds, and the rest is zeroed, so the path stays
  // terminated.
  std::string_view(kSocket).copy(address.sun_path, sizeof address.sun_path - 1);
  // Its file begins with this mode: nobody else connects before it has its group.
  if (!listener || fchmod(listener.get(), 0600) != 0 ||
      bind(listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener.get(), 1024) != 0)
    throw SystemError();
  // Until here a throw closes the descriptor; from now on the caller owns it.
  return listener.release();
}

// Root and the API user's group may connect.
void admit_api_daemon() {
  if (chmod(kSocket, 0660) != 0)
    throw Error("unable to set mode for api socket '{}' - {}", kSocket, text::system_error(errno));
  // A user id of -1 leaves the owner as it is and changes only the group.
  if (lchown(kSocket, static_cast<uid_t>(-1), sys::lookup_api_user().gid) != 0)
    throw Error("unable to set ownership for api socket '{}' - {}", kSocket, text::system_error(errno));
}

// The web interface brings this page; without it the API daemon would not start.
void keep_index_page_present(const std::filesystem::path& directory) {
  try {
    sys::create_path(directory);
  } catch (const Error&) {
    throw with_context("failed to create javascript directory");
  }
  // Without O_TRUNC an existing page keeps its content, and a missing one is created empty. The
  // temporary closes the descriptor at once.
  sys::Fd(open((directory / "index.hbs").c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
}

// Not a coroutine: the socket is opened to the group as soon as this is called, before the
// returned task is awaited, and an error there is thrown straight from the call.
Async<void> serve(int listener, http::Service service) {
  admit_api_daemon();
  return http::serve_plain(listener, std::move(service), {}, daemons::shutdown_latch());
}

Async<void> run() {
  auth_api::init_auth(true);
  daemons::CommandSocket commands(sys::lookup_api_user().gid);
  keep_index_page_present(server::kWebDirectory);
  // The configuration registers with the command socket, so it has to be made before that socket
  // is moved into start_control.
  auto config = server::make_api_config(router::RpcEnvironmentType::privileged_daemon, commands);
  config->trust_forwarded = true;
  server::start_control(std::move(commands), server::kPrivilegedPidFile);

  http::Service service = rest_server::api_service(config);
  // The service is captured by value, so the callback holds its own copy for each time it is
  // called.
  co_await daemons::run_service({.listen = listen_on_socket,
                                 .serve = [service](int listener) { return serve(listener, service); },
                                 .pid_file = server::kPrivilegedPidFile,
                                 .greeting = "created socket, notifying readiness to systemd and starting API server"});
}

}  // namespace

// The directories are made first, for setup as well as for the daemon. An unknown argument is
// reported and skipped: "foo setup" complains about foo and then runs setup, while "foo" alone
// complains and starts the daemon. Exit codes are 1 if the directories fail, 0 after setup and 255
// if setup fails.
int main(int argc, char** argv) {
  server::prepare_process();
  try {
    server::create_directories();
  } catch (const std::exception&) {
    fmt::print(stderr, "Error: {}\n", chain(std::current_exception()));
    return 1;
  }
  for (std::string_view argument : std::span(argv, static_cast<std::size_t>(argc)).subspan(1)) {
    if (argument != "setup") {
      fmt::print(stderr, "did not understand argument {}\n", argument);
      continue;
    }
    try {
      server::run_setup_command();
      return 0;
    } catch (const std::exception& error) {
      fmt::print(stderr, "got error on setup - {}\n", error.what());
      return 255;
    }
  }
  return server::run_program(run);
}
