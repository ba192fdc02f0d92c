/*
 * Gathers the resources of configured remotes for one query, from the cache or from the remotes
 * themselves. A ResourcePlan settles which remotes count, using the configuration, the caller's
 * scope and the search. For one remote, known answers from the cache, fetch asks the remote, and
 * narrow cuts an entry down to what the query and scope admit. Requests for a remote with the same
 * configuration share one Fetch through a process-wide Fetches, whose mutex guards both the
 * fetches under way and the set of silent remotes. In known and fetch, a remote's failure becomes
 * an error in its entry.
 */
#include "server/resources/gather.hpp"

#include <set>

#include "dqz-client/dqz_client.hpp"
#include "server/connections.hpp"
#include "server/namespaced_cache.hpp"
#include "server/parallel_fetcher.hpp"
#include "server/resources/convert.hpp"
#include "server/resources/scope.hpp"
#include "server/resources/search.hpp"
#include "vxq-client/vxq_client.hpp"

using namespace schema;

namespace server {

struct CachedResources {
  std::vector<zek::Resource> resources;
  std::int64_t timestamp;

  static constexpr auto fields() { return Fields{members<&CachedResources::resources, &CachedResources::timestamp>}; }
};

namespace {

using zek::Resource;
using zek_config::Remote;

constexpr const char* kCacheKey = "resources";
// How long the answers of all others wait for one remote, and for one that was silent the last time.
constexpr std::chrono::seconds kPatience(10), kShortPatience(1);

// The id and the entries move into the job, which then owns them. Entries that convert to nothing
// are dropped, so the list may be shorter than what was reserved.
Async<std::vector<Resource>> fetch_cluster(std::string id, vxq::VxqClient cluster) {
  auto entries = co_await cluster.list_cluster_resources();
  co_return co_await async::computing([id = std::move(id), entries = std::move(entries)]() mutable {
    std::vector<Resource> resources;
    resources.reserve(entries.size());
    for (auto& entry : entries)
      if (auto resource = convert_cluster_resource(id, std::move(entry))) resources.push_back(std::move(*resource));
    return resources;
  });
}

// Asks three things in turn, and a failure of one fails the whole fetch. The list follows the
// usage answer: a store with usage but no configuration is still shown, one with only a
// configuration is not.
Async<std::vector<Resource>> fetch_backup_server(std::string id, dqz::DqzClient server) {
  std::vector<Resource> resources;
  resources.push_back(dqz_node_resource(id, co_await server.get_dqz_node_status()));
  std::map<std::string, dqz::DataStoreConfig> configs;
  for (auto& config : co_await server.list_dqz_datastores()) configs.insert_or_assign(config.name, std::move(config));
  for (auto& usage : co_await server.get_dqz_datastore_usage()) {
    // Looked up before usage is moved away below, since the name is part of it.
    auto config = configs.find(usage.store);
    resources.push_back(
        dqz_datastore_resource(id, std::move(usage), config == configs.end() ? nullptr : &config->second));
  }
  co_return resources;
}

// Whatever is not of type vxq is treated as a backup server.
Async<std::vector<Resource>> fetch_remote_resources(Remote remote) {
  auto requester = co_await async::blocking([remote] { return connect_to_remote(remote); });
  if (remote.type == zek::RemoteType::vxq)
    co_return co_await fetch_cluster(remote.id, vxq::VxqClient(std::move(requester)));
  co_return co_await fetch_backup_server(remote.id, dqz::DqzClient(std::move(requester)));
}

Async<CachedResources> fetch_for_cache(Remote remote) {
  co_return CachedResources{co_await fetch_remote_resources(std::move(remote)), 0};
}

// A fetch that may have several waiting for it. It runs to its end even when all of them have gone.
struct Fetch {
  async::Latch ended;
  std::chrono::steady_clock::time_point deadline;  // nobody waits longer
  // Raised by join under the mutex of Fetches, lowered by take under this one's own. The two don't
  // meet, because run removes the fetch from the table before it sets ended, and take is called
  // only after that.
  std::size_t waiting = 0;
  std::expected<std::vector<Resource>, std::exception_ptr> result;
  std::mutex mutex;  // guards the end

  // The last of those who wait gets the list itself.
  std::vector<Resource> take() {
    std::lock_guard lock(mutex);
    if (!result) std::rethrow_exception(result.error());
    // With three waiting, the first two calls leave 2 and 1 and copy, and the third leaves 0 and
    // moves. One that gave up still counts, so the list is never moved away while somebody may
    // need it.
    return --waiting == 0 ? std::move(*result) : *result;
  }
};

class Fetches {
  using Clock = std::chrono::steady_clock;

 public:
  // The one that goes on for a remote with just this configuration, or a new one.
  std::shared_ptr<Fetch> join(const Remote& remote) {
    // The whole configuration is the key, so a remote that was edited meanwhile gets a fetch of
    // its own instead of an answer obtained with the old settings.
    std::string key = schema::write_json(remote);
    std::lock_guard lock(mutex_);
    auto [known, is_new] = under_way_.emplace(key, nullptr);
    if (is_new) {
      known->second = std::make_shared<Fetch>();
      // The deadline belongs to the fetch and not to the caller: who joins 7 seconds into a
      // patience of 10 waits at most 3 more.
      known->second->deadline = Clock::now() + (silent_.contains(remote.id) ? kShortPatience : kPatience);
      async::spawn(run(known->second, std::move(key), remote));
    }
    ++known->second->waiting;
    return known->second;
  }

 private:
  // Runs detached from those who wait, so an exception has to be kept in the result to reach them.
  // The order at the end matters: result first, then removal from the table, then ended.
  Async<void> run(std::shared_ptr<Fetch> fetch, std::string key, Remote remote) {
    const auto start = Clock::now();
    try {
      auto fetched = co_await cached_or_fetched(remote_cache(remote.id), kCacheKey, "", 0, fetch_for_cache(remote));
      fetch->result = std::move(fetched.resources);
    } catch (...) {
      fetch->result = std::unexpected(std::current_exception());
    }
    {
      std::lock_guard lock(mutex_);
      under_way_.erase(key);
      // Only a slow failure makes a remote silent. An error after 0.2 seconds clears the mark, as
      // does a success after 8; an error after 5 seconds sets it, and the next fetch gets the
      // short patience.
      if (!fetch->result && Clock::now() > start + kShortPatience) {
        silent_.insert(remote.id);
      } else {
        silent_.erase(remote.id);
      }
    }
    fetch->ended.set();
  }

  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Fetch>> under_way_;
  std::set<std::string> silent_;
};

Async<std::vector<Resource>> join_fetch(Remote remote) {
  // One table for the process; without static, no two requests could share a fetch.
  static Fetches fetches;
  auto fetch = fetches.join(remote);
  co_await async::race(fetch->ended.wait(), async::sleep(fetch->deadline - std::chrono::steady_clock::now()));
  // The race doesn't tell which side ended it, so the latch decides. Giving up here leaves the
  // fetch running.
  if (!fetch->ended.is_set()) throw Error("the remote doesn't answer");
  co_return fetch->take();
}

// Why there are no resources: the error that is being handled.
std::string failure() {
  // Works only inside a catch block, as elsewhere there is no current exception to describe.
  std::string message = message_of(std::current_exception());
  logging::debug("failed to get resources from remote - {}", message);
  return message;
}

bool matches_remote(const Search& search, const Remote& remote, RemoteState state) {
  return search.matches(
      [&](const SearchTerm& term) { return remote_matches_term(remote.id, remote.type, state, term); });
}

}  // namespace

// No value means that the cache had no answer to give, while an empty list is an answer: the
// remote has no resources.
std::optional<std::vector<Resource>> get_cached_resources(const std::string& remote, std::int64_t max_age) {
  auto known = remote_cache(remote).get_if_readable<CachedResources>(
      kCacheKey, fmt::format("remote resources for remote '{}'", remote), max_age);
  return known ? std::optional(std::move(known->value.resources)) : std::nullopt;
}

ResourcePlan::ResourcePlan(ResourceQuery query, const std::optional<router::RpcEnvironment>& caller)
    : query_(std::move(query)), search_(parse_search(query_.search)) {
  if (caller) {
    scope_ = Scope(*caller, query_.view);
    scope_.require_any_resource();
    // A view named in the search takes effect only if the query names none itself. Its scope is
    // built in either case, so an error from building it ends the plan even then.
    if (auto view = search_view_name(search_)) {
      Scope named(*caller, view);
      if (!query_.view) scope_ = std::move(named);
    }
  }
  only_remotes_ = search_concerns_only_remotes(search_);
  // Copies each entry, so that moving the remote into the plan below leaves the configuration
  // intact.
  for (auto [id, remote] : zek_config::remotes_config().value) {
    bool is_wanted = scope_.includes_remote(id) && search_.matches([&](const SearchTerm& term) {
      return remote_type_admits_term(remote.type, term);
    });
    // When the search is about remotes alone it can be tested now, but with the state still
    // unknown. The test in narrow repeats it once the remote is known to be online or offline.
    if (is_wanted && (!only_remotes_ || matches_remote(search_, remote, RemoteState::unknown)))
      remotes_.push_back(std::move(remote));
  }
}

// The plan is shared as const: known, fetch and narrow don't change it, so several remotes can be
// handled with one plan.
Async<std::shared_ptr<const ResourcePlan>> plan_resources(ResourceQuery query,
                                                          std::optional<router::RpcEnvironment> caller) {
  return async::blocking([query = std::move(query), caller = std::move(caller)] {
    return std::make_shared<const ResourcePlan>(query, caller);
  });
}

// Three outcomes: nothing if the cache has no answer, an entry with resources, or an entry with an
// error if reading the cache threw.
std::optional<RemoteResourcesEntry> ResourcePlan::known(const Remote& remote) const {
  RemoteResourcesEntry entry{remote, {}, {}};
  try {
    auto known = get_cached_resources(remote.id, static_cast<std::int64_t>(query_.max_age));
    if (!known) return std::nullopt;
    entry.resources = std::move(*known);
  } catch (const std::exception&) {
    entry.error = failure();
  }
  return entry;
}

Async<RemoteResourcesEntry> ResourcePlan::fetch(Remote remote) const {
  // Made before the remote is moved into the fetch, as the entry needs its configuration even on
  // failure.
  RemoteResourcesEntry entry{remote, {}, {}};
  try {
    entry.resources = co_await join_fetch(std::move(remote));
  } catch (const std::exception&) {
    entry.error = failure();
  }
  co_return entry;
}

// False means that the remote is to be left out of the answer. The type and search are applied
// first, then the view.
bool ResourcePlan::narrow(RemoteResourcesEntry& entry) const {
  const std::string& id = entry.config.id;
  if (only_remotes_) entry.resources.clear();
  if (query_.type || !search_.empty())
    std::erase_if(entry.resources, [&](const Resource& one) { return !resource_kept(one, id, query_.type, search_); });
  // A remote with no resources left stays only if it matches the search itself, and a failed one
  // is tested as offline.
  if (entry.resources.empty() &&
      !matches_remote(search_, entry.config, entry.error ? RemoteState::offline : RemoteState::online))
    return false;
  if (!scope_.is_view()) return true;
  std::erase_if(entry.resources, [&](const Resource& one) { return !scope_.includes_resource(id, one); });
  // In a view, a remote with 2 of 5 resources included stays with those 2. With none included it
  // goes, unless it failed or the search is about remotes only, and the view selects the remote
  // itself.
  return !entry.resources.empty() || ((entry.error || only_remotes_) && scope_.selects_remote(id));
}

}  // namespace server
