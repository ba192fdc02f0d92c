/*
 * Gives the subscription of the nodes of a remote, from the cache where that is complete and
 * otherwise from the nodes themselves. get_subscription_states reads the cached entry; where a
 * node in it has no answer yet, fetch_and_store has fetch fill the gaps and writes the merged map
 * back. A map entry without a value stands for a node that has yet to answer, and that decides who
 * is asked.
 */
#include "server/remotes/subscriptions.hpp"

#include "dqz-client/packages.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/remote_cache.hpp"
#include "server/remotes/short_text.hpp"
#include "vxq-client/nodes.hpp"
#include "vxq-client/packages.hpp"

namespace server {
namespace {

using zek::CachedSubscriptionState, zek::NodeSubscriptionInfo, zek::NodeSubscriptions;
using zek::SubscriptionLevel, zek::SubscriptionStatus;
using zek_config::Remote;

constexpr const char* kKey = "subscription-state";

Async<NodeSubscriptionInfo> ask_cluster_node(vxq::VxqClient cluster, std::string node) {
  auto answer = co_await cluster(vxq::get_node_subscription, node);
  // The subscription answer may lack the sockets, so the node's status is asked too. If that
  // fails, the count stays empty and the rest of the answer is still used.
  if (!answer.sockets) {
    try {
      answer.sockets = (co_await cluster(vxq::get_node_status, node)).cpuinfo.sockets;
    } catch (const Error&) {  // then nobody knows
    }
  }
  // A status name that isn't recognised becomes notfound, and such a level becomes unknown, so
  // that one odd word doesn't cost the whole answer.
  co_return NodeSubscriptionInfo{
      .status = schema::from_name<SubscriptionStatus>(answer.status.view()).value_or(SubscriptionStatus::notfound),
      .sockets = answer.sockets,
      .key = answer.key.transform(short_text),
      .level = schema::from_name<SubscriptionLevel>(answer.level.value_or("")).value_or(SubscriptionLevel::unknown),
      .check_time = answer.checktime,
      .next_due_date = answer.nextduedate.transform(short_text)};
}

Async<NodeSubscriptionInfo> ask_backup_server(dqz::DqzClient server) {
  auto answer = co_await server(dqz::get_dqz_node_subscription);
  co_return NodeSubscriptionInfo{.status = answer.status,
                                 .key = answer.key.transform(short_text),
                                 .level = zek::subscription_level_from_key(answer.key.value_or("")),
                                 .check_time = answer.checktime,
                                 .next_due_date = answer.nextduedate.transform(short_text)};
}

// Asks the nodes that `known` has no record of; all of them where it is empty.
Async<NodeSubscriptions> fetch(Remote remote, NodeSubscriptions known, Patience patience) {
  const auto connection = patience.connect(remote);
  const bool is_cluster = remote.type == zek::RemoteType::vxq;
  // Indexing creates an entry without a value, which marks the node as one to ask.
  if (known.empty() && !is_cluster) known["localhost"];
  if (known.empty())
    for (const auto& node : co_await list_cluster_nodes(vxq::VxqClient(connection))) known[node];

  // A call writes to its own entry alone. The outcomes aren't looked at: a node whose call failed
  // keeps its empty entry, and the answers of the others still count.
  co_await async::on_all(known, [&](auto& entry) -> Async<void> {
    auto& [node, info] = entry;
    if (info) co_return;
    info = co_await (is_cluster ? ask_cluster_node(vxq::VxqClient(connection), node)
                                : ask_backup_server(dqz::DqzClient(connection)));
  });
  co_return known;
}

Async<NodeSubscriptions> fetch_and_store(Remote remote, NamespacedCache cache,
                                         std::optional<CacheEntry<CachedSubscriptionState>> known, Patience patience) {
  // An entry from second 100 whose gap is filled at second 160 is stored with 100 again, so the
  // older answers in it don't outlive max_age.
  const auto nodes = co_await fetch(std::move(remote), known ? known->value.node_info : NodeSubscriptions(), patience);
  // The answers are as old as the oldest of them.
  const std::int64_t timestamp = known ? known->timestamp : sys::epoch_i64();
  co_return co_await async::blocking(
      [=] { return cache.set_if_newer(kKey, CachedSubscriptionState{nodes}, timestamp).node_info; });
}

}  // namespace

Async<NodeSubscriptions> get_subscription_states(Remote remote, std::int64_t max_age, Patience patience) {
  const NamespacedCache cache = remote_cache(remote);
  const auto known =
      co_await async::blocking([=] { return cache.get_if_readable<CachedSubscriptionState>(kKey, kKey, max_age); });
  const auto has_answered = [](const auto& node) { return node.second.has_value(); };
  if (known && std::ranges::all_of(known->value.node_info, has_answered)) co_return known->value.node_info;
  co_return co_await async::to_its_end(fetch_and_store(std::move(remote), cache, known, patience));
}

}  // namespace server
