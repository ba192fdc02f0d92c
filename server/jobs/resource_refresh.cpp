#include "server/jobs/resource_refresh.hpp"

#include "server/remotes/resources/gather.hpp"

namespace server {

constexpr std::uint64_t kMaxAge = 900;  // below the job's period: each pass finds what the last one fetched outdated

Async<void> refresh_resources() {
  auto forget = [](const RemoteResourcesEntry&) { return true; };
  co_await show_resources(co_await plan_resources({.max_age = kMaxAge}), forget,
                          [](bool) -> Async<void> { co_return; });
}

}  // namespace server
