// The resources of the whole fleet, as one caller may see them and asks for them.
#pragma once
#include "server/src/parallel_fetcher.hpp"
#include "server/src/resources/scope.hpp"
#include "server/src/resources/search.hpp"

namespace server {

// What was fetched from a remote less than `max_age` seconds ago. This blocks.
std::optional<std::vector<zek::Resource>> get_cached_resources(const std::string& remote, std::int64_t max_age);

struct RemoteResourcesEntry {
  zek_config::Remote config;
  std::vector<zek::Resource> resources;
  std::optional<std::string> error;  // why there are none
};

struct ResourceQuery {
  std::uint64_t max_age = 30;  // of what was fetched before, in seconds
  std::string search = {};
  std::optional<std::string> view = {};
  std::optional<zek::ResourceType> type = {};
};

// What the configuration says about one request: which remotes to ask, and what to show of them.
class ResourcePlan {
 public:
  ResourcePlan(ResourceQuery query, const std::optional<router::RpcEnvironment>& caller);  // reads files

  const std::vector<zek_config::Remote>& remotes() const { return remotes_; }
  Async<RemoteResourcesEntry> ask(zek_config::Remote remote) const;

  // Leaves what the caller may see and looks for; false where the answer doesn't tell of the remote at all.
  bool narrow(RemoteResourcesEntry& entry) const;

 private:
  ResourceQuery query_;
  Scope scope_;
  Search search_;
  bool only_remotes_;
  std::vector<zek_config::Remote> remotes_;
};

// What `finish`, called on other threads, makes of each remote that belongs into the answer, in the order of the
// configuration. Without a caller, the system itself asks and sees everything.
template <class Finish>
auto get_user_resources(ResourceQuery query, std::optional<router::RpcEnvironment> caller, Finish finish)
    -> Async<std::vector<std::invoke_result_t<Finish, RemoteResourcesEntry>>> {
  using Result = std::invoke_result_t<Finish, RemoteResourcesEntry>;
  auto plan = co_await async::blocking([=] { return std::make_shared<const ResourcePlan>(query, caller); });
  auto finished = co_await run_on_all_remotes(
      plan->remotes(), [=](zek_config::Remote remote, std::string) -> Async<std::optional<Result>> {
        auto entry = co_await plan->ask(std::move(remote));
        co_return co_await async::computing([plan, finish, entry = std::move(entry)]() mutable {
          return plan->narrow(entry) ? std::optional(finish(std::move(entry))) : std::nullopt;
        });
      });
  std::vector<Result> results;
  for (const auto& remote : plan->remotes()) {
    auto& result = finished.at(remote.id).outcome.result;
    if (!result) std::rethrow_exception(result.error());
    if (*result) results.push_back(std::move(**result));
  }
  co_return results;
}

}  // namespace server
