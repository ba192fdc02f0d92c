/*
 * Gets the resources of the remotes that a request concerns, from the cache or from the remotes
 * themselves. A ResourcePlan first settles the caller's scope, the parsed search and the remotes
 * to ask. For each remote, known() looks into the cache, fetch() asks where that gave nothing, and
 * narrow() then removes what the search or the view leaves out. Requests at the same time can
 * share a fetch through join_fetch. When one fails, the cached resources lose their statuses
 * before they serve as a substitute.
 */
#include "server/remotes/resources/gather.hpp"

#include "dqz-client/datastores.hpp"
#include "dqz-client/node.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/remote_cache.hpp"
#include "server/remotes/resources/convert.hpp"
#include "server/remotes/resources/scope.hpp"
#include "server/remotes/resources/search.hpp"
#include "vxq-client/cluster.hpp"

using namespace schema;

namespace server {

// What the cache holds for a remote under kCacheKey; fields() lists the members for reading and
// writing it.
struct CachedResources {
  std::vector<zek::Resource> resources;
  std::int64_t timestamp;

  static constexpr auto fields() { return Fields{members<&CachedResources::resources, &CachedResources::timestamp>}; }
};

namespace {

using zek::Resource;
using zek_config::Remote;

constexpr const char* kCacheKey = "resources";

// One request tells of the whole cluster. Its entries are moved into the conversion task, and
// those that convert to nothing drop out, so the result may be shorter than the list.
Async<std::vector<Resource>> fetch_cluster(std::string id, vxq::VxqClient cluster) {
  auto entries = co_await cluster(vxq::list_cluster_resources, {});
  co_return co_await async::computing([id = std::move(id), entries = std::move(entries)]() mutable {
    std::vector<Resource> resources;
    resources.reserve(entries.size());
    for (auto& entry : entries)
      if (auto resource = convert_cluster_resource(id, std::move(entry))) resources.push_back(std::move(*resource));
    return resources;
  });
}

// Asks everything at once, since a slow server takes seconds for each answer.
Async<std::vector<Resource>> fetch_backup_server(std::string id, dqz::DqzClient server) {
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  const auto datastores = async::start(loop, server(dqz::list_dqz_datastores));
  const auto usages = async::start(loop, server(dqz::get_dqz_datastore_usage));
  std::vector<Resource> resources;
  // The other two requests are already running while this one is awaited. Each of them must have
  // ended before its result is taken.
  resources.push_back(dqz_node_resource(id, co_await server(dqz::get_dqz_node_status)));
  co_await datastores->ended.wait();
  std::map<std::string, dqz::DataStoreConfig> configs;
  for (auto& config : datastores->take()) configs.insert_or_assign(config.name, std::move(config));
  co_await usages->ended.wait();
  for (auto& usage : usages->take()) {
    // The name is looked up before usage is moved from. A datastore that is configured but has no
    // usage doesn't appear; one with usage but no configuration gets a null pointer.
    auto config = configs.find(usage.store);
    resources.push_back(
        dqz_datastore_resource(id, std::move(usage), config == configs.end() ? nullptr : &config->second));
  }
  co_return resources;
}

Async<std::vector<Resource>> fetch_remote_resources(Remote remote) {
  // Connecting may block, so it is kept off the event loop. The lambda copies the remote, which is
  // still needed below.
  auto requester = co_await async::blocking([remote] { return connect_to_remote(remote); });
  if (remote.type == zek::RemoteType::vxq)
    co_return co_await fetch_cluster(remote.id, vxq::VxqClient(std::move(requester)));
  co_return co_await fetch_backup_server(remote.id, dqz::DqzClient(std::move(requester)));
}

Async<CachedResources> fetch_for_cache(Remote remote) {
  co_return CachedResources{co_await fetch_remote_resources(std::move(remote)), 0};
}

// Gives cached_or_fetched the same cache and key that get_cached_resources reads.
Async<std::vector<Resource>> fetch_and_store(Remote remote) {
  co_return (co_await cached_or_fetched(remote_cache(remote), kCacheKey, "", 0, fetch_for_cache(remote))).resources;
}

// Lists that come together share one fetch, which runs to its end even when all of them have gone.
Async<std::vector<Resource>> join_fetch(Remote remote, Patience patience, Patience::Place place) {
  const auto contact = Contact::with(remote);
  std::shared_ptr<async::Run<std::vector<Resource>>> fetch;
  // The callback sets fetch and returns what the wait is for, so fetch may only be used once the
  // wait is over. After a wait in vain, a running fetch is joined only if it is no older than half
  // of kPatience; otherwise the health of the remote sets the limit.
  co_await patience.wait(contact->health, kCacheKey, std::move(place), [&](bool in_vain) {
    fetch = contact->questions.join(noted(contact->health, kCacheKey, fetch_and_store(remote)), kCacheKey,
                                    in_vain ? Clock::now() - kPatience / 2 : contact->health->oldest_to_join());
    return fetch->ended;
  });
  co_return fetch->take();
}

// Of a remote that doesn't tell its resources, the last known ones stay, as old as can be: nobody knows their status.
void forget_statuses(const Remote& remote) {
  try {
    const auto cache = remote_cache(remote);
    // The allowed age is the whole time since the epoch, so what was stored since then isn't too
    // old to be found.
    auto known = cache.get<CachedResources>(kCacheKey, sys::epoch_i64());
    if (!known) return;
    std::ranges::for_each(known->value.resources, zek::forget_status);
    known->value.timestamp = 0;
    // Stored with the time 0, the entry is too old for a request with an ordinary max_age, which
    // thus asks the remote again, while last_known_resources still finds it.
    cache.set(kCacheKey, known->value, 0);
  } catch (const Error& error) {
    logging::error("could not update the resources of remote '{}': {}", remote.id, error.message());
  }
}

// Why there are no resources: the error that is being handled.
std::string failure() {
  std::string message = message_of(std::current_exception());
  logging::debug("failed to get resources from remote - {}", message);
  return message;
}

// Tests the remote itself against the search, not its resources.
bool matches_remote(const Search& search, const Remote& remote, RemoteState state) {
  return search.matches(
      [&](const SearchTerm& term) { return remote_matches_term(remote.id, remote.type, state, term); });
}

}  // namespace

std::optional<std::vector<Resource>> get_cached_resources(const std::string& remote, std::int64_t max_age) {
  auto known = remote_cache(remote).get_if_readable<CachedResources>(
      kCacheKey, fmt::format("remote resources for remote '{}'", remote), max_age);
  return known ? std::optional(std::move(known->value.resources)) : std::nullopt;
}

// Serves as a last resort after a failure, so it turns errors into an empty list instead of
// throwing.
std::vector<Resource> last_known_resources(const std::string& remote) {
  try {
    return get_cached_resources(remote, INT64_MAX).value_or(std::vector<Resource>());
  } catch (const std::exception&) {
    return {};
  }
}

// search_ is made from query_, which works because query_ is declared first. Without a caller the
// scope stays as it is by default.
ResourcePlan::ResourcePlan(ResourceQuery query, const std::optional<router::RpcEnvironment>& caller)
    : query_(std::move(query)), search_(parse_search(query_.search)) {
  if (caller) {
    scope_ = Scope(*caller, query_.view);
    scope_.require_any_resource();
    // The view named in the search gets its scope built even if the query has a view of its own,
    // which wins. If that construction throws, the request fails in both cases.
    if (auto view = search_view_name(search_)) {
      Scope named(*caller, view);
      if (!query_.view) scope_ = std::move(named);
    }
  }
  only_remotes_ = search_concerns_only_remotes(search_);
  remotes_ = visible_remotes(scope_);
  // Drops remotes that can't add to the answer, before they are asked. For a search about remotes
  // alone, the remote itself must match too, with its state still unknown: "+type:remote foo"
  // drops a remote named "cluster".
  std::erase_if(remotes_, [&](const Remote& remote) {
    auto admits = [&](const SearchTerm& term) { return remote_admits_term(remote.id, remote.type, term); };
    return !search_.matches(admits) || (only_remotes_ && !matches_remote(search_, remote, RemoteState::unknown));
  });
}

Async<std::shared_ptr<const ResourcePlan>> plan_resources(ResourceQuery query,
                                                          std::optional<router::RpcEnvironment> caller) {
  return async::blocking([query = std::move(query), caller = std::move(caller)] {
    return std::make_shared<const ResourcePlan>(query, caller);
  });
}

// Nothing means that the remote has to be asked. A cache that can't be read gives an entry with an
// error instead, and then no fetch follows.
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

// Doesn't pass on failures of the fetch: they end up in the error of the entry, beside the last
// known resources.
Async<RemoteResourcesEntry> ResourcePlan::fetch(Remote remote, Patience patience, Patience::Place place) const {
  RemoteResourcesEntry entry{remote, {}, {}};
  try {
    entry.resources = co_await join_fetch(remote, patience, std::move(place));
    co_return entry;
  } catch (const std::exception&) {
    entry.error = failure();
  }
  // This stands behind the handler because co_await isn't allowed inside one. The statuses are
  // forgotten before the resources are read, so old ones don't look current. With a max_age of 0
  // the caller accepts nothing old and the list stays empty.
  entry.resources = co_await async::blocking([remote, is_wanted = query_.max_age > 0] {
    forget_statuses(remote);
    return is_wanted ? last_known_resources(remote.id) : std::vector<Resource>();
  });
  co_return entry;
}

bool ResourcePlan::narrow(RemoteResourcesEntry& entry) const {
  const std::string& id = entry.config.id;
  // A remote with an error counts as offline, both for terms about itself and for those about its
  // resources.
  const RemoteState state = entry.error ? RemoteState::offline : RemoteState::online;
  if (only_remotes_) entry.resources.clear();
  if (query_.type || !search_.empty())
    std::erase_if(entry.resources,
                  [&](const Resource& one) { return !resource_kept(one, id, state, query_.type, search_); });
  // The resources of a failed remote may be incomplete, so an empty list doesn't prove that
  // nothing matches. The entry then stays to show its error.
  const bool may_lack_some = entry.error && search_can_find_resources(search_);
  // With no resource left, the remote is still told of if it matches the search itself.
  if (entry.resources.empty() && !may_lack_some && !matches_remote(search_, entry.config, state)) return false;
  if (!scope_.is_view()) return true;
  std::erase_if(entry.resources, [&](const Resource& one) { return !scope_.includes_resource(id, one); });
  // In a view, a remote with nothing left appears only if the view selects it and it either failed
  // or was itself what was searched for. A healthy remote without resources in the view is left
  // out.
  return !entry.resources.empty() || ((entry.error || only_remotes_) && scope_.selects_remote(id));
}

}  // namespace server
