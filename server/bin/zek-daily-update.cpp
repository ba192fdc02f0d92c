// Started once a day: refreshes the package database, and has the certificate renewed that an authority has signed.
#include <csignal>

#include "daemon/worker_task.hpp"
#include "server/commands/calls.hpp"
#include "server/host/certificate_tasks.hpp"
#include "server/start/startup.hpp"

namespace {

// For whoever starts it by hand. What is to be done doesn't depend on a reader.
void announce(const char* step) {
  std::puts(step);
  std::fflush(stdout);
}

// How the tasks end is told by their own logs.
Async<void> update_packages(router::RpcEnvironment env) {
  try {
    const JsonValue task = co_await router::call_method(commands::api_method_at("POST nodes/{node}/apt/update"),
                                                        {{"node", "localhost"}, {"notify", true}}, std::move(env));
    co_await daemons::wait_for_end(task.get<std::string>());
  } catch (const std::exception& error) {
    logging::error("Error triggering apt database update - {}", error.what());
  }
}

Async<void> renew_certificate(router::RpcEnvironment env) {
  try {
    const auto task = co_await async::blocking([=] { return server::renew_certificate_if_due(env.auth_id().value()); });
    if (task) co_await daemons::wait_for_end(*task);
  } catch (const std::exception& error) {
    logging::error("error checking certificates: {}", error.what());
  }
}

Async<void> run() {
  co_await async::blocking(server::start_tasks_of_tool);
  announce("updating apt package database");
  co_await update_packages(server::environment_of_tool());
  announce("check if any ACME-managed certificate requires renewal");
  co_await renew_certificate(server::environment_of_tool());
}

}  // namespace

int main() {
  server::prepare_process("ZEK_LOG", logging::Output::kJournal);
  std::signal(SIGPIPE, SIG_IGN);  // who reads the output may go away
  try {
    async::run(run());
    return 0;
  } catch (const std::exception&) {
    logging::error("error during update: {}", chain(std::current_exception()));
    return 1;
  }
}
