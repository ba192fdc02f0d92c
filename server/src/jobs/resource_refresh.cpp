/*
 * Keeps the cached resources of the remotes fresh by gathering them periodically in the
 * background, with no caller, until shutdown.
 */
#include "server/src/jobs/resource_refresh.hpp"

#include "daemon/state.hpp"
#include "logging/log.hpp"
#include "server/src/resources/gather.hpp"

namespace server {
namespace {

// A list cached 4 seconds into one pass is 906 seconds old when the next begins, which is over
// 900.
constexpr std::chrono::seconds kMaxAge(900), kPeriod(910);  // so that each pass finds the last one's work outdated

Async<void> refresh() {
  co_await get_user_resources({.max_age = kMaxAge.count()}, {}, [](const RemoteResourcesEntry&) { return true; });
}

// A failed pass is logged by the handler; the race ends the wait between passes at shutdown.
Async<void> run_until_shutdown() {
  auto refreshing = async::every(kPeriod, async::First::kAtOnce, refresh, [](std::exception_ptr error) {
    logging::error("could not update resource cache: {}", message_of(error));
  });
  co_await async::race(std::move(refreshing), daemons::shutdown_latch().wait());
}

}  // namespace

void start_resource_refresh() { async::spawn(run_until_shutdown()); }

}  // namespace server
