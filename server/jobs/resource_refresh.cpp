#include "server/jobs/resource_refresh.hpp"

#include "logging/log.hpp"
#include "server/jobs/periodic.hpp"
#include "server/resources/gather.hpp"

namespace server {

constexpr std::chrono::seconds kMaxAge(900), kPeriod(910);  // each pass finds what the last one fetched outdated

static Async<void> refresh() {
  auto forget = [](const RemoteResourcesEntry&) { return true; };
  co_await show_resources(co_await plan_resources({.max_age = kMaxAge.count()}), forget,
                          [](bool) -> Async<void> { co_return; });
}

void start_resource_refresh() {
  start_periodic(kPeriod, async::First::kAtOnce, refresh, [](std::exception_ptr error) {
    logging::error("could not update resource cache: {}", message_of(error));
  });
}

}  // namespace server
