// What exists on all remotes, and how it is doing.
#include "http/records.hpp"
#include "server/api/root.hpp"
#include "server/metric_collection/top_entities.hpp"
#include "server/remotes/location_cache.hpp"
#include "server/remotes/resources/count.hpp"
#include "server/remotes/resources/gather.hpp"
#include "server/remotes/subscriptions.hpp"
#include "zek-api-types/resource_answers.hpp"
#include "zek-config/views.hpp"

using namespace router;
using namespace schema;
using namespace zek;

namespace api {
namespace {

// The default of 30 is repeated as the initial value of the `max_age` members that use this
// schema. Change them together, or the described default and the member's own value drift apart.
constexpr IntegerSchema kMaxAge{.default_value = 30, .minimum = 0};
constexpr auto& kView = zek_config::ViewConfig::kId;

struct ListResources {
  std::uint64_t max_age = 30;
  std::optional<ResourceType> resource_type;
  std::string search;
  std::optional<std::string> view;

  static constexpr auto fields() {
    return Fields{
        field<&ListResources::max_age>("Maximum age (in seconds) of cached remote resources.", kMaxAge).defaulted(),
        field<&ListResources::resource_type>("Type of a ZEK resource."),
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
                      .defaulted(),
                  field<&GetResourcesStatus::view>(kView)};
  }
};

// Takes the entry by value so that its error and resources can be moved into the answer. The error
// travels in the same object as the resources, so a remote that failed can still be reported
// within the list.
std::string write(server::RemoteResourcesEntry entry) {
  return schema::write_json(RemoteResources{entry.config.id, std::move(entry.error), std::move(entry.resources)});
}

// One may be 60 MB long and stays in memory until its client has read it.
const async::Semaphore lists({.permits = 64, .reserve = 3});

// The first remotes are on their way to the client while the others are still read.
Async<Written<std::vector<RemoteResources>>> list_resources(ListResources parameters, RpcEnvironment env) {
  // Planning is awaited before the response object is made, so an error thrown by it still fails
  // the request as a whole, not a body that is already half sent. The producer below captures the
  // plan by value because this function has returned by the time the body is written.
  auto plan = co_await server::plan_resources(
      {parameters.max_age, parameters.search, parameters.view, parameters.resource_type}, env);
  co_return Written<std::vector<RemoteResources>>{http::produced([plan](http::Sink sink) -> Async<void> {
    // Held in a local until the closing bracket has been written, so a list occupies its permit
    // for as long as its client takes to read it.
    const auto turn = co_await lists.acquire();
    // Doubles as the opening bracket and as the mark of whether anything was written. For two
    // remotes A and B, the first exchange yields "[" and leaves ",", so the client gets `[A`, then
    // `,B`, then `]`.
    std::string separator = "[";
    co_await server::show_resources(plan, write, [&](std::string remote) -> Async<void> {
      co_await sink.write(std::exchange(separator, ",") + remote);
    });
    // If no remote was shown, the separator is still "[" and nothing has been sent yet, so the
    // whole empty array goes out here.
    co_await sink.write(separator == "[" ? "[]" : "]");
  })};
}

// Plans without search terms or a type, so the counts cover what the view and the caller's rights
// let through. Unlike the list, it gathers the entries first, since the counts need them together.
Async<ResourcesStatus> get_resources_status(GetResourcesStatus parameters, RpcEnvironment env) {
  auto plan = co_await server::plan_resources({.max_age = parameters.max_age, .view = parameters.view}, env);
  std::vector<server::RemoteResourcesEntry> entries;
  co_await server::show_resources(
      plan, [](server::RemoteResourcesEntry entry) { return entry; },
      [&](server::RemoteResourcesEntry entry) -> Async<void> {
        entries.push_back(std::move(entry));
        co_return;
      });
  // The entries are moved into the job, which then owns them while it counts outside this
  // coroutine.
  co_return co_await async::computing([entries = std::move(entries)] { return server::count_resources(entries); });
}

struct GetLocationInfo {
  // One day: 24 * 60 * 60 = 86400 seconds. The same number is the default in the schema below and
  // has to stay equal to it.
  std::uint64_t max_age = 86400;
  std::optional<std::string> view;

  static constexpr auto fields() {
    return Fields{field<&GetLocationInfo::max_age>(
                      "Maximum age (in seconds) of cached remote resources. If remote is not reachable or returns an "
                      "error for the location, the last value from the cache will be returned in any case",
                      IntegerSchema{.default_value = 86400, .minimum = 0})
                      .defaulted(),
                  field<&GetLocationInfo::view>(kView)};
  }
};

// Asks the remotes in the scope, then cuts their answers down to the nodes that the caller may
// see. A remote without a usable answer is left out without an error, unlike in
// `get_subscription_status`.
Async<std::map<std::string, server::CachedLocationInfo>> get_location_info(GetLocationInfo parameters,
                                                                           RpcEnvironment env) {
  const auto scope = co_await async::blocking([=] { return server::fleet_scope(env, parameters.view); });
  auto remotes = co_await async::blocking([=] { return server::visible_remotes(scope); });
  const server::Patience patience;
  // The lambda can capture by reference because `ask_all` is awaited right here, which keeps
  // `parameters` and `patience` alive for as long as it runs.
  auto found = co_await server::ask_all(std::move(remotes), [&](const zek_config::Remote& remote) {
    return server::get_remote_location_info(remote, static_cast<std::int64_t>(parameters.max_age), patience);
  });
  std::map<std::string, server::CachedLocationInfo> answer;
  for (auto& [remote, locations] : found) {
    // The first test catches a remote whose query failed, the second one that answered but has no
    // location info.
    if (!locations || !*locations) continue;
    auto& nodes = (*locations)->node_locations;
    // A visible remote may still have nodes outside the scope, so they are filtered one by one.
    std::erase_if(nodes, [&](const auto& node) { return !scope.includes_node(remote.id, node.first); });
    // `nodes` refers into the object that is moved here, so it must not be used after this line. A
    // remote with no node left does not appear in the answer.
    if (!nodes.empty()) answer.emplace(remote.id, std::move(**locations));
  }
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
  // The scope is built and checked in the blocking job. If the caller has no resource at all, the
  // check throws there and the request ends before any entity is ranked.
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
            .defaulted(),
        field<&GetSubscriptionStatus::verbose>(
            "If true, includes subscription information per node (with enough privileges)",
            BooleanSchema{.default_value = false})
            .defaulted(),
        field<&GetSubscriptionStatus::view>(kView)};
  }
};

// Works like `get_location_info`, but a remote that failed can appear with its error message in
// place of a state.
Async<std::vector<RemoteSubscriptions>> get_subscription_status(GetSubscriptionStatus parameters, RpcEnvironment env) {
  const auto scope = co_await async::blocking([=] { return server::fleet_scope(env, parameters.view); });
  auto remotes = co_await async::blocking([=] { return server::visible_remotes(scope); });
  const server::Patience patience;
  auto found = co_await server::ask_all(std::move(remotes), [&](const zek_config::Remote& remote) {
    return server::get_subscription_states(remote, parameters.max_age, patience);
  });
  std::vector<RemoteSubscriptions> answer;
  for (auto& [remote, nodes] : found) {
    if (!nodes) {
      // Without a node list there is nothing to filter by node, so the error is shown only if the
      // scope selects the remote itself. Otherwise the remote is passed over silently.
      if (scope.selects_remote(remote.id)) answer.push_back({.remote = remote.id, .error = message_of(nodes.error())});
      continue;
    }
    std::erase_if(*nodes, [&](const auto& node) { return !scope.includes_node(remote.id, node.first); });
    // When the scope includes none of the nodes, the remote is left out rather than shown with a
    // state drawn from nothing.
    if (nodes->empty()) continue;
    RemoteSubscriptions& shown = answer.emplace_back(RemoteSubscriptions{.remote = remote.id});
    // The state is summed up after the filter, so it reflects only nodes that the caller may see.
    // It also has to come before the next line, which moves the nodes away.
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

static constexpr auto kBranches = branches({{"list", &on_get<kList>},
                                            {"location-info", &on_get<kLocations>},
                                            {"status", &on_get<kStatus>},
                                            {"subscription", &on_get<kSubscriptions>},
                                            {"top-entities", &on_get<kTopEntities>}});

constinit const Router resources = index_of<kBranches>;

}  // namespace api
