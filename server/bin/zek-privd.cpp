// The privileged daemon: runs the protected methods of the API for the API daemon, which reaches it over a local
// socket.
#include <sys/stat.h>

#include "auth-api/authenticator.hpp"
#include "auth-api/keys.hpp"
#include "auth-api/request_auth.hpp"
#include "daemon/server.hpp"
#include "daemon/state.hpp"
#include "rest-server/rest.hpp"
#include "server/api/root.hpp"
#include "server/host/api_certificate.hpp"
#include "server/host/daemons.hpp"
#include "server/start/setup.hpp"
#include "server/start/startup.hpp"
#include "sys/file.hpp"
#include "sys/users.hpp"
#include "text/complain.hpp"
#include "text/system_error.hpp"

namespace {

// Root and the API user's group may connect.
void admit_api_daemon() {
  // Connecting to a Unix socket takes write permission on Linux, hence 0660 for owner and group
  // and nothing for others.
  if (chmod(server::kPrivilegedSocket, 0660) != 0)
    throw Error("unable to set mode for api socket '{}' - {}", server::kPrivilegedSocket, text::system_error(errno));
  // The user id -1 leaves the owner as it is; just the group changes.
  if (lchown(server::kPrivilegedSocket, static_cast<uid_t>(-1), sys::lookup_api_user().gid) != 0)
    throw Error("unable to set ownership for api socket '{}' - {}", server::kPrivilegedSocket,
                text::system_error(errno));
}

// Mode and group are set before the first connection is accepted; if either fails, the exception
// ends serve() and nothing is served.
Async<void> serve(int listener, http::Service service) {
  admit_api_daemon();
  return http::serve_plain(listener, std::move(service), {.last_moment = daemons::end_of_patience_latch()},
                           daemons::shutdown_latch());
}

// Listening and serving are left to the returned callbacks, so the steps here come before the
// socket is created.
daemons::Service start() {
  daemons::require_unserved(server::kPrivilegedSocket);  // `zek-privd --help` must not cut the API daemon off
  auth_api::init_auth(true);
  auth_api::keep_pam_modules();
  daemons::CommandSocket commands(sys::lookup_api_user().gid);
  server::keep_index_page_present();
  // Settles a certificate replacement that was cut short, before a request to this daemon can
  // begin another.
  server::finish_interrupted_replacement();
  for (const char* own :
       {"/etc/quorvex-fleet-console/access", "/etc/quorvex-fleet-console/acme", "/etc/quorvex-fleet-console/auth"})
    sys::remove_abandoned_files(own);
  // Takes the command socket while it is still whole: start_control() below moves it away.
  auto config = server::make_api_config(api::root, router::RpcEnvironmentType::privileged_daemon, commands);
  config->trust_forwarded = true;
  server::start_control(std::move(commands));

  http::Service service = rest_server::api_service(config);
  // The callbacks outlive this function, so the service is captured by value; serve() gets a copy
  // of it at each call.
  return {.listen = [] { return daemons::listen_on_path(server::kPrivilegedSocket); },
          .serve = [service](int listener) { return serve(listener, service); },
          .pid_file = server::kPrivilegedPidFile,
          .greeting = "created socket, notifying readiness to systemd and starting API server"};
}

}  // namespace

int main(int argc, char** argv) {
  server::prepare_process();
  try {
    auth_api::remove_foreign_keys();  // first: who mends the directories would make them root's
    server::create_directories();
  } catch (const std::exception&) {
    text::complain("Error: {}", chain(std::current_exception()));
    return 1;
  }
  // An unknown argument is reported and skipped: with `--help` alone the loop ends and the daemon
  // goes on to start. The first "setup" ends the program with 0 or 255, whatever follows it.
  for (std::string_view argument : std::span(argv, static_cast<std::size_t>(argc)).subspan(1)) {
    if (argument != "setup") {
      text::complain("did not understand argument {}", argument);
      continue;
    }
    try {
      server::run_setup_command();
      return 0;
    } catch (const std::exception& error) {
      text::complain("got error on setup - {}", error.what());
      return 255;
    }
  }
  return server::run_program(start);
}
