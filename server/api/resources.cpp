// What exists on all remotes, and how it is doing.
#include "server/api/resources.hpp"

#include <cmath>
#include <set>

#include "http/records.hpp"
#include "server/metric_collection/top_entities.hpp"
#include "server/remotes/location_cache.hpp"
#include "server/remotes/questions.hpp"
#include "server/remotes/resources/gather.hpp"
#include "server/remotes/subscriptions.hpp"
#include "zek-api-types/resource_answers.hpp"
#include "zek-config/views.hpp"

using namespace router;
using namespace schema;
using namespace zek;

namespace api {
namespace {

constexpr IntegerSchema kMaxAge{.default_value = 30, .minimum = 0};
constexpr auto& kView = zek_config::ViewConfig::kId;

struct ListResources {
  std::uint64_t max_age = 30;
  std::optional<ResourceType> resource_type;
  std::string search;
  std::optional<std::string> view;

  static constexpr auto fields() {
    return Fields{
        field<&ListResources::max_age>("Maximum age (in seconds) of cached remote resources.", kMaxAge)
            .named("max-age")
            .defaulted(),
        field<&ListResources::resource_type>("Type of a ZEK resource.").named("resource-type"),
        field<&ListResources::search>(
            "Only list what all terms fit, and of those with a plus one: 'web status:run +type:qemu +type:lxc'. A term "
            "looks at names and ids unless it names one of: type, network-type, name, id, status, template, remote, "
            "remote-type, property, view.")
            .defaulted(),
        field<&ListResources::view>(kView)};
  }
};
struct GetResourcesStatus {
  std::uint64_t max_age = 30;
  std::optional<std::string> view;

  static constexpr auto fields() {
    return Fields{field<&GetResourcesStatus::max_age>("Maximum age (in seconds) of cached remote resources.", kMaxAge)
                      .named("max-age")
                      .defaulted(),
                  field<&GetResourcesStatus::view>(kView)};
  }
};

std::string write(server::RemoteResourcesEntry entry) {
  return schema::write_json(RemoteResources{entry.config.id, std::move(entry.error), std::move(entry.resources)});
}

// A list may be 60 MB long and stays in memory until its client has read it: each user gets only so many at once, on
// each event loop.
async::Semaphore lists_of(const std::string& user) {
  constexpr std::size_t kAtOnce = 4;
  static thread_local std::map<std::string, async::Semaphore> lists;
  return lists.try_emplace(user, kAtOnce).first->second;
}

// The first remotes are on their way to the client while the others are still read.
Async<Written<std::vector<RemoteResources>>> list_resources(ListResources parameters, RpcEnvironment env) {
  auto plan = co_await server::plan_resources(
      {parameters.max_age, parameters.search, parameters.view, parameters.resource_type}, env);
  const std::string user = env.auth_id().value_or("");
  co_return Written<std::vector<RemoteResources>>{http::produced([plan, user](http::Sink sink) -> Async<void> {
    const auto turn = co_await lists_of(user).acquire();
    std::string separator = "[";
    co_await server::show_resources(plan, write, [&](std::string remote) -> Async<void> {
      co_await sink.write(std::exchange(separator, ",") + remote);
    });
    co_await sink.write(separator == "[" ? "[]" : "]");
  })};
}

// Sums stay numbers, whatever one remote claims.
void add(double& sum, double value) {
  if (std::isfinite(sum + value)) sum += value;
}
void add(std::uint64_t& sum, std::uint64_t value) { sum += std::min(value, UINT64_MAX - sum); }
void add(CpuStatistics& statistics, const auto& node) {
  add(statistics.used, node.cpu * node.maxcpu);
  add(statistics.max, node.maxcpu);
}
void add(UsageStatistics& statistics, std::uint64_t total, std::uint64_t used) {
  add(statistics.total, total);
  add(statistics.used, used);
}
void count(std::optional<std::uint64_t>& counter) { counter = counter.value_or(0) + 1; }

// Counts the resources of one remote.
class Counter {
 public:
  Counter(ResourcesStatus& status, const server::RemoteResourcesEntry& entry)
      : status_(status), remote_{entry.config.id, entry.config.type, {}, RemoteHealth::good} {
    if (!entry.error) {
      ++status.remotes;
      return;
    }
    ++status.failed_remotes;
    status.failed_remotes_list.push_back({remote_.name, *entry.error, remote_.ty});
    remote_.messages.push_back(*entry.error);
    remote_.status = RemoteHealth::error;
  }

  RemoteStatusEntry finish() { return std::move(remote_); }

  void operator()(const VxqQemuResource& guest) { add_guest(status_.qemu, guest); }
  void operator()(const VxqLxcResource& guest) { add_guest(status_.lxc, guest); }

  void operator()(const VxqNodeResource& node) {
    if (node.status == "offline") warn("Node '{}' is offline", node.node);
    ++(node.status == "online"    ? status_.vxq_nodes.online
       : node.status == "offline" ? status_.vxq_nodes.offline
                                  : status_.vxq_nodes.unknown);
    add(status_.vxq_cpu_stats, node);
    add(status_.vxq_memory_stats, node.maxmem, node.mem);
  }

  // All nodes report a shared storage; its space counts once.
  void operator()(const VxqStorageResource& storage) {
    ++(storage.status == "available" ? status_.storages.available : status_.storages.unknown);
    bool is_new = storages_.insert(storage.storage).second;
    if (is_new || !storage.shared) add(status_.vxq_storage_stats, storage.maxdisk, storage.disk);
  }

  void operator()(const VxqNetworkResource& network) {
    auto* zone = std::get_if<NetworkZoneResource>(&network);
    if (!zone) return;
    using enum NetworkResourceStatus;
    if (zone->status == error) warn("SDN zone '{}' has an error", zone->network);
    SdnZoneCounts& zones = status_.sdn_zones;
    ++(zone->status == available ? zones.available
       : zone->status == pending ? zones.pending
       : zone->status == error   ? zones.error
                                 : zones.unknown);
  }

  void operator()(const DqzNodeResource& node) {
    ++status_.dqz_nodes.online;
    add(status_.dqz_cpu_stats, node);
    add(status_.dqz_memory_stats, node.maxmem, node.mem);
  }

  void operator()(const DqzDatastoreResource& store) {
    DatastoreCounts& stores = status_.dqz_datastores;
    if (store.maintenance) {
      count(stores.under_maintenance);
    } else {
      ++stores.online;
    }
    if (store.usage > 0.8) count(stores.high_usage);
    if (store.backing_device) count(stores.removable);
    if (store.backend_type == "s3") count(stores.s3_backend);
    if (store.backend_type == "unknown") count(stores.unknown);
    add(status_.dqz_storage_stats, store.maxdisk, store.disk);
  }

 private:
  void add_guest(GuestCounts& guests, const GuestResource& guest) {
    if (guest.is_template) {
      ++guests.templates;
    } else if (guest.status == "running") {
      ++guests.running;
      add(*status_.vxq_cpu_stats.allocated, guest.maxcpu);
    } else {
      ++(guest.status == "stopped" ? guests.stopped : guests.unknown);
    }
  }

  void warn(fmt::format_string<const std::string&> message, const std::string& name) {
    remote_.messages.push_back(fmt::format(message, name));
    if (remote_.status == RemoteHealth::good) remote_.status = RemoteHealth::warning;
  }

  ResourcesStatus& status_;
  RemoteStatusEntry remote_;
  std::set<std::string_view> storages_;
};

ResourcesStatus count_resources(const std::vector<server::RemoteResourcesEntry>& entries) {
  ResourcesStatus status;
  status.vxq_cpu_stats.allocated = 0;
  for (const auto& entry : entries) {
    Counter counter(status, entry);
    for (const Resource& resource : entry.resources) std::visit(counter, resource);
    status.remote_list.push_back(counter.finish());
  }
  for (UsageStatistics* usage :
       {&status.vxq_memory_stats, &status.dqz_memory_stats, &status.vxq_storage_stats, &status.dqz_storage_stats})
    usage->avail = usage->total - std::min(usage->total, usage->used);
  return status;
}

Async<ResourcesStatus> get_resources_status(GetResourcesStatus parameters, RpcEnvironment env) {
  auto plan = co_await server::plan_resources({.max_age = parameters.max_age, .view = parameters.view}, env);
  std::vector<server::RemoteResourcesEntry> entries;
  co_await server::show_resources(
      plan, [](server::RemoteResourcesEntry entry) { return entry; },
      [&](server::RemoteResourcesEntry entry) -> Async<void> {
        entries.push_back(std::move(entry));
        co_return;
      });
  co_return co_await async::computing([entries = std::move(entries)] { return count_resources(entries); });
}

struct GetLocationInfo {
  std::uint64_t max_age = 86400;
  std::optional<std::string> view;

  static constexpr auto fields() {
    return Fields{field<&GetLocationInfo::max_age>(
                      "Maximum age (in seconds) of cached remote resources. If remote is not reachable or returns an "
                      "error for the location, the last value from the cache will be returned in any case",
                      IntegerSchema{.default_value = 86400, .minimum = 0})
                      .named("max-age")
                      .defaulted(),
                  field<&GetLocationInfo::view>(kView)};
  }
};

Async<std::map<std::string, server::CachedLocationInfo>> get_location_info(GetLocationInfo parameters,
                                                                           RpcEnvironment env) {
  auto remotes =
      co_await async::blocking([=] { return server::visible_remotes(server::fleet_scope(env, parameters.view)); });
  auto found = co_await server::ask_all(
      std::move(remotes), [max_age = parameters.max_age](zek_config::Remote remote, async::Semaphore places) {
        return server::get_remote_location_info(std::move(remote), static_cast<std::int64_t>(max_age), places);
      });
  std::map<std::string, server::CachedLocationInfo> answer;
  for (auto& [remote, locations] : found)
    if (locations && *locations) answer.emplace(remote.id, std::move(**locations));
  co_return answer;
}

struct ListTopEntities {
  server::metric_collection::RrdTimeframe timeframe = server::metric_collection::RrdTimeframe::day;
  std::optional<std::string> view;

  static constexpr auto fields() {
    return Fields{field<&ListTopEntities::timeframe>("RRD time frame").defaulted(),
                  field<&ListTopEntities::view>(kView)};
  }
};

Async<TopEntities> list_top_entities(ListTopEntities parameters, RpcEnvironment env) {
  auto scope = co_await async::blocking([=] {
    server::Scope checked(env, parameters.view);
    checked.require_any_resource();
    return checked;
  });
  co_return co_await server::metric_collection::get_top_entities(std::move(scope), parameters.timeframe);
}

struct GetSubscriptionStatus {
  std::int64_t max_age = 86400;
  bool verbose = false;
  std::optional<std::string> view;

  static constexpr auto fields() {
    return Fields{
        field<&GetSubscriptionStatus::max_age>("Maximum age (in seconds) of cached remote subscription state.",
                                               IntegerSchema{.default_value = 86400, .minimum = 0})
            .named("max-age")
            .defaulted(),
        field<&GetSubscriptionStatus::verbose>(
            "If true, includes subscription information per node (with enough privileges)",
            BooleanSchema{.default_value = false})
            .defaulted(),
        field<&GetSubscriptionStatus::view>(kView)};
  }
};

Async<std::vector<RemoteSubscriptions>> get_subscription_status(GetSubscriptionStatus parameters, RpcEnvironment env) {
  const auto scope = co_await async::blocking([=] { return server::fleet_scope(env, parameters.view); });
  auto remotes = co_await async::blocking([=] { return server::visible_remotes(scope); });
  auto found = co_await server::ask_all(
      std::move(remotes), [max_age = parameters.max_age](zek_config::Remote remote, async::Semaphore places) {
        return server::get_subscription_states(std::move(remote), max_age, places);
      });
  std::vector<RemoteSubscriptions> answer;
  for (auto& [remote, nodes] : found) {
    if (!nodes) {
      if (scope.selects_remote(remote.id)) answer.push_back({.remote = remote.id, .error = message_of(nodes.error())});
      continue;
    }
    std::erase_if(*nodes, [&](const auto& node) { return !scope.includes_node(remote.id, node.first); });
    if (nodes->empty()) continue;
    RemoteSubscriptions& shown = answer.emplace_back(RemoteSubscriptions{.remote = remote.id});
    shown.state = summarize_subscription_state(*nodes);
    if (parameters.verbose) shown.node_status = std::move(*nodes);
  }
  co_return answer;
}

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_resources>({.description = "List all resources from remote nodes.", .access = &anybody});
static constexpr ApiMethod kStatus = api_method<get_resources_status>(
    {.description = "Return the amount of configured/seen resources by type", .access = &anybody});

static constexpr ApiMethod kLocations = api_method<get_location_info>(
    {.description = "Get the location info of the selected view (or all remotes)", .access = &anybody});

static constexpr ApiMethod kTopEntities = api_method<list_top_entities>(
    {.description = "Returns the top X entities regarding the chosen type",
     .access = &anybody,
     .access_description =
         "The user needs to have at least `Resource.Audit` on one resources under `/resource`.\nOnly resources for "
         "which the user has `Resource.Audit` on `/resource/{remote_name}` will be\nconsidered when calculating the "
         "top entities."});
static constexpr ApiMethod kSubscriptions = api_method<get_subscription_status>(
    {.description = "Returns the subscription status of the remotes", .access = &anybody});

static constexpr auto kDirectories = subdirectories({{"list", &on_get<kList>},
                                                     {"location-info", &on_get<kLocations>},
                                                     {"status", &on_get<kStatus>},
                                                     {"subscription", &on_get<kSubscriptions>},
                                                     {"top-entities", &on_get<kTopEntities>}});

constinit const Router resources = directory<kDirectories>;

}  // namespace api
