/*
 * Finds out where the nodes of a remote stand and remembers it for each remote under one cache
 * key. When what is remembered isn't fresh enough, the last known answer is loaded, whatever its
 * age, and then the remote is asked. A cluster gives a location for each node, another remote just
 * one. The old answer stands in for single nodes that fail as well as for a whole remote that
 * does.
 */
#include "server/remotes/location_cache.hpp"

#include "dqz-client/node.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/remote_cache.hpp"
#include "server/remotes/short_text.hpp"
#include "vxq-client/cluster.hpp"
#include "vxq-client/nodes.hpp"

namespace server {
namespace {

using zek_config::Remote;
using Locations = std::optional<CachedLocationInfo>;

constexpr const char* kKey = "location-state";

// Nothing for a text that is none.
std::optional<Location> parse_location(const std::optional<std::string>& text) {
  if (!text) return std::nullopt;
  try {
    Location location = schema::from_value<schema::PropertyString<Location>>(*text);
    location.name = location.name.transform(short_text);
    return location;
  } catch (const Error&) {
    // An unreadable location counts as a missing one, so a node that says `latitude=95` ends up
    // where its cluster is and the other nodes keep theirs.
    return std::nullopt;
  }
}

Async<Locations> fetch(Remote remote, Locations known, Patience patience) {
  const auto connection = patience.connect(remote);
  if (remote.type == zek_config::RemoteType::vxq)
    co_return co_await fetch_node_locations(vxq::VxqClient(connection), std::move(known));
  const auto config = co_await dqz::DqzClient(connection)(dqz::get_dqz_node_config);
  if (!config.location) co_return std::nullopt;
  co_return CachedLocationInfo{{{"localhost", *config.location}}};
}

std::optional<Location> recall(const Locations& known, const std::string& node) {
  if (!known) return std::nullopt;
  const auto found = known->node_locations.find(node);
  return found == known->node_locations.end() ? std::nullopt : std::optional(found->second);
}

// What is returned here is remembered, so a remote that can't be asked is left alone for a while.
Async<Locations> fetch_or_recall(Remote remote, Patience patience) {
  // Loaded before the remote is asked, because the fetch itself needs it for single nodes that
  // fail.
  auto known =
      co_await async::blocking([id = remote.id] { return remote_cache(id).get_if_readable<Locations>(kKey, kKey); });
  std::exception_ptr failure;
  try {
    co_return co_await fetch(remote, known ? known->value : std::nullopt, patience);
  } catch (...) {
    failure = std::current_exception();
  }
  logging::debug("error getting location info for {}, falling back to cache: {}", remote.id, message_of(failure));
  // No entry is not the same as an entry that holds nothing: the first lets the failure out, the
  // second is a valid answer, that no node has a location.
  if (!known) std::rethrow_exception(failure);
  co_return std::move(known->value);
}

}  // namespace

Async<Locations> fetch_node_locations(vxq::VxqClient cluster, Locations known) {
  // A failure here or in the listing ends the whole fetch, while those of single nodes are kept in
  // `own`.
  const auto common = parse_location((co_await cluster(vxq::get_cluster_options)).location);
  const auto nodes = co_await list_cluster_nodes(cluster);
  const auto own = co_await async::on_all(nodes, [&](const std::string& node) -> Async<std::optional<Location>> {
    const vxq::NodeConfigProperty property("location");
    co_return parse_location((co_await cluster(vxq::get_node_config, node, property)).location);
  });

  CachedLocationInfo info;
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    if (!own[i]) logging::debug("could not get node config for '{}': {}", nodes[i], message_of(own[i].error()));
    // Only a failed call falls back to `known`. A node that answers without a location goes
    // straight on to `common`, so that one which was removed there doesn't live on.
    auto location = own[i] ? *own[i] : recall(known, nodes[i]);
    if (!location) location = common;
    if (location) info.node_locations[nodes[i]] = std::move(*location);
  }
  if (info.node_locations.empty()) co_return std::nullopt;
  co_return info;
}

Async<Locations> get_remote_location_info(Remote remote, std::int64_t max_age, Patience patience) {
  return cached_or_fetched<Locations>(remote_cache(remote), kKey, kKey, max_age, fetch_or_recall(remote, patience));
}

}  // namespace server
