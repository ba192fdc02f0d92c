// Started once a day: has the certificate renewed that an authority has signed, and refreshes the package database.
#include "server/commands/calls.hpp"
#include "server/host/certificate_tasks.hpp"
#include "server/start/startup.hpp"

namespace {

Async<void> renew_certificate() {
  const auto task = co_await async::blocking(
      [] { return server::renew_certificate_if_due(server::environment_of_tool().auth_id().value()); });
  if (task) co_await commands::wait_for_task(*task);
}

Async<void> update_packages() {
  return commands::run_task(commands::api_method_at("POST nodes/{node}/apt/update"),
                            {{"node", "localhost"}, {"notify", true}}, server::environment_of_tool());
}

// Whether it went well. The announcement is for whoever starts this by hand.
Async<bool> take_step(const char* announcement, Async<void> (*step)(), const char* failure) {
  std::puts(announcement);
  std::fflush(stdout);
  try {
    co_await step();
    co_return true;
  } catch (const std::exception& error) {
    logging::error("{}{}", failure, error.what());
    co_return false;
  }
}

// Every step is taken, whatever becomes of the others.
Async<bool> run() {
  co_await async::blocking(server::start_tasks_of_tool);
  bool is_good = co_await take_step("check if any ACME-managed certificate requires renewal", renew_certificate,
                                    "error checking certificates: ");
  is_good &=
      co_await take_step("updating apt package database", update_packages, "Error triggering apt database update - ");
  co_return is_good;
}

}  // namespace

int main() {
  server::prepare_process("ZEK_LOG", logging::Output::kJournal);
  try {
    return async::run(run()) ? 0 : 1;
  } catch (const std::exception&) {
    logging::error("error during update: {}", chain(std::current_exception()));
    return 1;
  }
}
