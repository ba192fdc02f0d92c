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

struct CachedResources {
  std::vector<zek::Resource> resources;
  std::int64_t timestamp;

  static constexpr auto fields() { return Fields{members<&CachedResources::resources, &CachedResources::timestamp>}; }
};

namespace {

using zek::Resource;
using zek_config::Remote;

constexpr const char* kCacheKey = "resources";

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

Async<std::vector<Resource>> fetch_backup_server(std::string id, dqz::DqzClient server) {
  std::vector<Resource> resources;
  resources.push_back(dqz_node_resource(id, co_await server(dqz::get_dqz_node_status)));
  std::map<std::string, dqz::DataStoreConfig> configs;
  for (auto& config : co_await server(dqz::list_dqz_datastores))
    configs.insert_or_assign(config.name, std::move(config));
  for (auto& usage : co_await server(dqz::get_dqz_datastore_usage)) {
    auto config = configs.find(usage.store);
    resources.push_back(
        dqz_datastore_resource(id, std::move(usage), config == configs.end() ? nullptr : &config->second));
  }
  co_return resources;
}

Async<std::vector<Resource>> fetch_remote_resources(Remote remote) {
  auto requester = co_await async::blocking([remote] { return connect_to_remote(remote); });
  if (remote.type == zek::RemoteType::vxq)
    co_return co_await fetch_cluster(remote.id, vxq::VxqClient(std::move(requester)));
  co_return co_await fetch_backup_server(remote.id, dqz::DqzClient(std::move(requester)));
}

Async<CachedResources> fetch_for_cache(Remote remote) {
  co_return CachedResources{co_await fetch_remote_resources(std::move(remote)), 0};
}

// A fetch that several lists may wait for. It runs to its end even when all of them have gone.
struct Fetch {
  std::shared_ptr<async::Run<std::vector<Resource>>> run;
  std::size_t waiting = 0;
  std::mutex mutex = {};  // guards the end

  // The last of those who wait gets the list itself.
  std::vector<Resource> take() {
    std::lock_guard lock(mutex);
    auto& resources = run->value();
    return --waiting == 0 ? std::move(resources) : resources;
  }
};

// The answer to it ends the fetch.
Parts last_call(const Remote& remote) {
  const bool is_cluster = remote.type == zek::RemoteType::vxq;
  return parts_of(remote.id, is_cluster ? "cluster/resources" : "status/datastore-usage");
}

class Fetches {
 public:
  Async<std::vector<Resource>> join(Remote remote, Patience patience, Patience::Place place) {
    const auto connection = co_await async::blocking([remote] { return connect_to_remote(remote); });
    std::shared_ptr<Fetch> fetch;
    co_await patience.wait(last_call(remote), std::move(place), connection, [&] {
      fetch = find_or_begin(remote);
      return fetch->run->ended;
    });
    co_return fetch->take();
  }

 private:
  // The one that goes on for a remote with just this configuration, or a new one.
  std::shared_ptr<Fetch> find_or_begin(const Remote& remote) {
    std::string key = schema::write_json(remote);
    std::lock_guard lock(mutex_);
    auto known = under_way_.find(key);
    if (known == under_way_.end()) {
      auto work = async::start(async::next_loop(), run(key, remote));
      known = under_way_.emplace(std::move(key), new Fetch{std::move(work)}).first;
    }
    ++known->second->waiting;
    return known->second;
  }

  Async<std::vector<Resource>> run(std::string key, Remote remote) {
    struct End {
      Fetches& all;
      const std::string& key;
      ~End() {
        std::lock_guard lock(all.mutex_);
        all.under_way_.erase(key);
      }
    } end{*this, key};
    const auto start = Clock::now();
    try {
      co_return (co_await cached_or_fetched(remote_cache(remote), kCacheKey, "", 0, fetch_for_cache(remote))).resources;
    } catch (const std::exception&) {
      if (Clock::now() - start > kTurn) note_silence(last_call(remote));  // the next lists don't wait for it
      throw;
    }
  }

  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Fetch>> under_way_;
};

// Why there are no resources: the error that is being handled.
std::string failure() {
  std::string message = message_of(std::current_exception());
  logging::debug("failed to get resources from remote - {}", message);
  return message;
}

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

std::vector<Resource> last_known_resources(const std::string& remote) {
  try {
    return get_cached_resources(remote, INT64_MAX).value_or(std::vector<Resource>());
  } catch (const std::exception&) {
    return {};
  }
}

ResourcePlan::ResourcePlan(ResourceQuery query, const std::optional<router::RpcEnvironment>& caller)
    : query_(std::move(query)), search_(parse_search(query_.search)) {
  if (caller) {
    scope_ = Scope(*caller, query_.view);
    scope_.require_any_resource();
    if (auto view = search_view_name(search_)) {
      Scope named(*caller, view);
      if (!query_.view) scope_ = std::move(named);
    }
  }
  only_remotes_ = search_concerns_only_remotes(search_);
  remotes_ = visible_remotes(scope_);
  std::erase_if(remotes_, [&](const Remote& remote) {
    auto admits = [&](const SearchTerm& term) { return remote_type_admits_term(remote.type, term); };
    return !search_.matches(admits) || (only_remotes_ && !matches_remote(search_, remote, RemoteState::unknown));
  });
}

Async<std::shared_ptr<const ResourcePlan>> plan_resources(ResourceQuery query,
                                                          std::optional<router::RpcEnvironment> caller) {
  return async::blocking([query = std::move(query), caller = std::move(caller)] {
    return std::make_shared<const ResourcePlan>(query, caller);
  });
}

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

Async<RemoteResourcesEntry> ResourcePlan::fetch(Remote remote, Patience patience, Patience::Place place) const {
  RemoteResourcesEntry entry{remote, {}, {}};
  try {
    static Fetches fetches;
    entry.resources = co_await fetches.join(remote, patience, std::move(place));
    co_return entry;
  } catch (const std::exception&) {
    entry.error = failure();
  }
  if (query_.max_age > 0)
    entry.resources = co_await async::blocking([id = remote.id] { return last_known_resources(id); });
  co_return entry;
}

bool ResourcePlan::narrow(RemoteResourcesEntry& entry) const {
  const std::string& id = entry.config.id;
  if (only_remotes_) entry.resources.clear();
  if (query_.type || !search_.empty())
    std::erase_if(entry.resources, [&](const Resource& one) { return !resource_kept(one, id, query_.type, search_); });
  if (entry.resources.empty() &&
      !matches_remote(search_, entry.config, entry.error ? RemoteState::offline : RemoteState::online))
    return false;
  if (!scope_.is_view()) return true;
  std::erase_if(entry.resources, [&](const Resource& one) { return !scope_.includes_resource(id, one); });
  return !entry.resources.empty() || ((entry.error || only_remotes_) && scope_.selects_remote(id));
}

}  // namespace server
