// The API daemon: serves the REST API over HTTPS and runs the background jobs, without any special right.
#include "auth-api/request_auth.hpp"
#include "daemon/server.hpp"
#include "daemon/state.hpp"
#include "http/client.hpp"
#include "logging/log.hpp"
#include "rest-server/rest.hpp"
#include "server/api/root.hpp"
#include "server/host/api_certificate.hpp"
#include "server/host/daemons.hpp"
#include "server/jobs/jobs.hpp"
#include "server/metric_collection/store.hpp"
#include "server/start/pages.hpp"
#include "server/start/startup.hpp"
#include "sys/file.hpp"
#include "sys/users.hpp"
#include "text/complain.hpp"

namespace {

Async<http::Response> ask_privileged_daemon(http::Request request) {
  return http::send_over_unix_socket(server::kPrivilegedSocket, std::move(request));
}

void refuse_other_users() {
  // Both effective ids must match: the right user with another group is refused too.
  if (geteuid() != sys::lookup_api_user().uid || getegid() != sys::lookup_api_group())
    throw Error("api not running as api user or group (got uid {} gid {})", geteuid(), getegid());
}

// Prepares the daemon and returns what is needed to serve; the port is opened only when listen is
// called. The order matters: the user is checked before files are touched, and commands are
// registered before start_control() takes the socket object over. Background jobs start after the
// metric store is set up.
daemons::Service start() {
  refuse_other_users();
  daemons::require_unserved(server::kApiPort);  // a second daemon must not begin with the files of the first
  for (const char* own : {"/etc/quorvex-fleet-console", "/var/lib/quorvex-fleet-console",
                          "/var/cache/quorvex-fleet-console", "/run/quorvex-fleet-console/api-cache"})
    sys::remove_abandoned_files(own);
  auth_api::init_auth(false);
  server::metric_collection::init_store();
  daemons::CommandSocket commands(sys::lookup_api_user().gid);
  auto index_page = server::load_pages();
  // Takes the command socket while this function still holds it; after the move below, commands
  // must not be used here.
  auto config = server::make_api_config(api::root, router::RpcEnvironmentType::api_daemon, commands);
  config->index_page = std::move(index_page);
  config->privileged_daemon = ask_privileged_daemon;
  config->aliases = {{"qrcodejs", "/usr/share/javascript/qrcodejs"},
                     {"fontawesome", "/usr/share/fonts-font-awesome"},
                     {"xtermjs", "/usr/share/vxq-xtermjs"},
                     {"locale", "/usr/share/zek-i18n"},
                     {"docs", "/usr/share/doc/quorvex-fleet-console/html"},
                     {"geojson", "/usr/share/quorvex-geojson-data"}};

  // The reload command and serve hold the same TLS object, so a reload reaches the listener's
  // object without a restart.
  const auto tls = server::make_api_tls();
  commands.register_command("reload-certificate", [tls](const JsonValue*) {
    logging::info("reloading certificate");
    try {
      tls->reload();
    } catch (const std::exception& error) {
      logging::error("error reloading certificate: {}", error.what());
      // Logged and thrown on, so that a failed reload isn't answered with the empty result below,
      // which means success.
      throw;
    }
    return JsonValue();
  });
  server::register_job_command(commands);
  server::start_control(std::move(commands));
  server::start_background_jobs();

  // The mere presence of the variable turns debugging on, even with an empty value.
  http::AcceptorSettings settings{.debug = std::getenv("QUORVEX_DEBUG") != nullptr,
                                  .last_moment = daemons::end_of_patience_latch()};
  http::Service service = rest_server::api_service(config);
  // Captures copies, because it is called after start() has returned and its local variables are
  // gone. The listener is passed in, so serving doesn't depend on how the port was opened.
  auto serve = [=](int listener) {
    return http::serve_tls(listener, tls, service, settings, daemons::shutdown_latch());
  };
  return {.listen = [] { return daemons::listen_on_port(server::kApiPort); },
          .serve = serve,
          .pid_file = server::kApiPidFile,
          .greeting = fmt::format("service ready and listening at [::]:{}", server::kApiPort)};
}

}  // namespace

int main(int argc, char**) {
  server::prepare_process();
  // The program's own name counts as one, so this refuses even a single parameter, before start()
  // has touched any files.
  if (argc > 1) {
    text::complain("Error: unexpected command line parameters");
    return 1;
  }
  return server::run_program(start);
}
