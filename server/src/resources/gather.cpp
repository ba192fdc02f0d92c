/*
 * Answers one request for the resources of remotes. get_user_resources makes a Plan from the
 * configuration, the caller's scope and the search, and has get_remote_resources run for each
 * remote in it. That function tries the remote's cache and otherwise joins a fetch, which requests
 * with the same remote configuration share through a process-wide, mutex-guarded table. The
 * results are then narrowed to what the plan admits, and a remote that failed is represented by
 * its error.
 */
#include "server/src/resources/gather.hpp"

#include "dqz-client/dqz_client.hpp"
#include "server/src/connections.hpp"
#include "server/src/namespaced_cache.hpp"
#include "server/src/parallel_fetcher.hpp"
#include "server/src/resources/convert.hpp"
#include "server/src/resources/scope.hpp"
#include "server/src/resources/search.hpp"
#include "vxq-client/vxq_client.hpp"

namespace server {

// The record read from a remote's cache under kCacheKey.
struct CachedResources {
  std::vector<zek::Resource> resources;
  std::int64_t timestamp;
};

}  // namespace server

// A specialization has to be declared in a namespace that encloses the template and before its
// first use, so the server namespace is closed and reopened around it.
template <>
struct schema::describe<server::CachedResources> {
  using CachedResources = server::CachedResources;
  static constexpr Fields fields{field<&CachedResources::resources>("resources"),
                                 field<&CachedResources::timestamp>("timestamp")};
  static constexpr Record record{"CachedResources", "", fields};
};

namespace server {
namespace {

using zek::Resource;
using zek_config::Remote;

constexpr const char* kCacheKey = "resources";
constexpr std::chrono::seconds kPatience(10);  // with one remote, while the others have answered

Async<std::vector<Resource>> fetch_cluster(std::string id, vxq::VxqClient cluster) {
  auto entries = co_await cluster.list_cluster_resources();
  // The conversion runs as a job of its own, after the answer has come. It is mutable because the
  // entries are moved out one by one.
  co_return co_await async::computing([id = std::move(id), entries = std::move(entries)]() mutable {
    std::vector<Resource> resources;
    resources.reserve(entries.size());
    for (auto& entry : entries)
      if (auto resource = convert_cluster_resource(id, std::move(entry))) resources.push_back(std::move(*resource));
    return resources;
  });
}

// The node comes first, then one resource for each usage record. A failure of any of the three
// requests loses the whole list, as nothing partial is returned.
Async<std::vector<Resource>> fetch_backup_server(std::string id, dqz::DqzClient server) {
  std::vector<Resource> resources;
  resources.push_back(dqz_node_resource(id, co_await server.get_dqz_node_status()));
  std::map<std::string, dqz::DataStoreConfig> configs;
  // If a name comes twice, the later configuration wins.
  for (auto& config : co_await server.list_dqz_datastores()) configs.insert_or_assign(config.name, std::move(config));
  for (auto& usage : co_await server.get_dqz_datastore_usage()) {
    auto config = configs.find(usage.store);
    resources.push_back(
        dqz_datastore_resource(id, std::move(usage), config == configs.end() ? nullptr : &config->second));
  }
  co_return resources;
}

Async<std::vector<Resource>> fetch_remote_resources(Remote remote) {
  // The lambda copies the remote, which is still needed below for its type and id.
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
  // The result may be read only once this is set. Before that it holds an empty list, which would
  // pass for a real answer.
  async::Latch ended;
  std::expected<std::vector<Resource>, std::exception_ptr> result;
};

// Holds an entry for just as long as its fetch runs. Those who joined keep the Fetch alive through
// their shared pointers after the entry is gone.
class Fetches {
 public:
  // The one that goes on for a remote with just this configuration, or a new one.
  std::shared_ptr<const Fetch> join(const Remote& remote) {
    std::string key = schema::write_json(remote);
    std::lock_guard lock(mutex_);
    // Finding and inserting are one step under the lock, so two simultaneous requests can't both
    // start a fetch. The key is copied here, which leaves it free to be moved below.
    auto [known, is_new] = under_way_.emplace(key, nullptr);
    if (is_new) {
      known->second = std::make_shared<Fetch>();
      async::spawn(run(known->second, std::move(key), remote));
    }
    return known->second;
  }

 private:
  Async<void> run(std::shared_ptr<Fetch> fetch, std::string key, Remote remote) {
    try {
      auto fetched = co_await cached_or_fetched(remote_cache(remote.id), kCacheKey, "", 0, fetch_for_cache(remote));
      fetch->result = std::move(fetched.resources);
    } catch (...) {
      // Nobody awaits this task itself, so its exception travels in the result and is rethrown for
      // each one waiting.
      fetch->result = std::unexpected(std::current_exception());
    }
    {
      std::lock_guard lock(mutex_);
      // Comes before ended is set, so that a request arriving after the end starts a new fetch
      // instead of joining a finished one.
      under_way_.erase(key);
    }
    fetch->ended.set();
  }

  std::mutex mutex_;
  std::map<std::string, std::shared_ptr<Fetch>> under_way_;
};

// The cache is asked first, with the caller's age limit; only without an answer there is a fetch
// joined.
Async<std::vector<Resource>> get_remote_resources(Remote remote, std::int64_t max_age) {
  static Fetches fetches;
  // Capturing by reference works because this coroutine waits for the job, and its frame keeps the
  // remote and the age alive meanwhile.
  auto known = co_await async::blocking([&] {
    return remote_cache(remote.id).get_if_readable<CachedResources>(
        kCacheKey, fmt::format("remote resources for remote '{}'", remote.id), max_age);
  });
  if (known) co_return std::move(known->value.resources);
  auto fetch = fetches.join(remote);
  // The limit is for this caller's wait, counted from here: one that joins 6 seconds into a fetch
  // still has 10 of its own. The fetch itself was spawned and is not bound to it.
  co_await async::with_time_limit(kPatience, fetch->ended.wait());
  if (!fetch->result) std::rethrow_exception(fetch->result.error());
  // A copy, since others may be waiting for the same list.
  co_return *fetch->result;
}

// What the files say about one request, before anything is asked of a remote.
struct Plan {
  Scope scope;
  Search search;
  bool only_remotes;
  std::vector<Remote> remotes;
};

bool matches_remote(const Search& search, const Remote& remote, RemoteState state) {
  return search.matches(
      [&](const SearchTerm& term) { return remote_matches_term(remote.id, remote.type, state, term); });
}

// Decides which remotes are worth asking, so that those outside the scope or of a type the search
// can't match are never contacted.
Plan make_plan(const ResourceQuery& query, const std::optional<router::RpcEnvironment>& caller) {
  Plan plan;
  if (caller) {
    plan.scope = Scope(*caller, query.view);
    plan.scope.require_any_resource();
  }
  auto configured = zek_config::remotes_config().value;
  plan.search = parse_search(query.search);
  // The query's own view has precedence over one named in the search, whose scope is then built
  // and dropped.
  if (auto view = search_view_name(plan.search); view && caller) {
    Scope named(*caller, view);
    if (!query.view) plan.scope = std::move(named);
  }
  plan.only_remotes = search_concerns_only_remotes(plan.search);
  for (auto [id, remote] : configured) {
    bool is_wanted = plan.scope.includes_remote(id) && plan.search.matches([&](const SearchTerm& term) {
      return remote_type_admits_term(remote.type, term);
    });
    // No remote has answered yet, so its state counts as unknown here; narrow tests again with the
    // real one.
    if (is_wanted && (!plan.only_remotes || matches_remote(plan.search, remote, RemoteState::unknown)))
      plan.remotes.push_back(std::move(remote));
  }
  return plan;
}

// Leaves what the caller may see and looks for; false where the answer doesn't tell of the remote at all.
bool narrow(RemoteResourcesEntry& entry, const Plan& plan, std::optional<zek::ResourceType> type) {
  const std::string& id = entry.config.id;
  // The search is about remotes alone, so their resources have no place in the answer.
  if (plan.only_remotes) entry.resources.clear();
  if (type || !plan.search.empty())
    std::erase_if(entry.resources, [&](const Resource& one) { return !resource_kept(one, id, type, plan.search); });
  // Reached with nothing left, for example when a search for a guest's name hit none here. The
  // remote then stays only if the search matches it, as offline if it has an error.
  if (entry.resources.empty() &&
      !matches_remote(plan.search, entry.config, entry.error ? RemoteState::offline : RemoteState::online))
    return false;
  if (!plan.scope.is_view()) return true;
  std::erase_if(entry.resources, [&](const Resource& one) { return !plan.scope.includes_resource(id, one); });
  // If the view includes none of the resources, a remote that answered is dropped. One with an
  // error, or in a search for remotes only, stays if the view selects the remote itself.
  return !entry.resources.empty() || ((entry.error || plan.only_remotes) && plan.scope.selects_remote(id));
}

}  // namespace

// The plan is held by a shared pointer because the last job needs it too, for the remotes, the
// scope and the search.
Async<std::vector<RemoteResourcesEntry>> get_user_resources(ResourceQuery query,
                                                            std::optional<router::RpcEnvironment> caller) {
  auto plan = co_await async::blocking([=] { return std::make_shared<const Plan>(make_plan(query, caller)); });
  auto fetched = co_await run_on_all_remotes(plan->remotes, [max_age = query.max_age](Remote remote, std::string) {
    return get_remote_resources(std::move(remote), static_cast<std::int64_t>(max_age));
  });
  co_return co_await async::computing([plan, type = query.type, fetched = std::move(fetched)]() mutable {
    std::vector<RemoteResourcesEntry> entries;
    // Walking the plan instead of the results gives the entries in the order of the configuration,
    // whichever remote answered first.
    for (const Remote& remote : plan->remotes) {
      auto& result = fetched.at(remote.id).outcome.result;
      RemoteResourcesEntry entry{remote, {}, {}};
      if (result) {
        entry.resources = std::move(*result);
      } else {
        // A failure becomes part of this remote's entry, and the others are still returned.
        entry.error = message_of(result.error());
        logging::debug("failed to get resources from remote - {}", *entry.error);
      }
      if (narrow(entry, *plan, type)) entries.push_back(std::move(entry));
    }
    return entries;
  });
}

}  // namespace server
