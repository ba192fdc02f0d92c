#include "server/remotes/subscriptions.hpp"

#include "dqz-client/packages.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/questions.hpp"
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

Questions questions;

Async<NodeSubscriptionInfo> ask_cluster_node(vxq::VxqClient cluster, std::string remote, std::string node,
                                             async::Semaphore places) {
  const std::string name = remote + "/" + node;
  auto answer = co_await questions.ask(name, cluster(vxq::get_node_subscription, node), places);
  if (!answer.sockets) {
    try {
      answer.sockets = (co_await questions.ask(name, cluster(vxq::get_node_status, node), places)).cpuinfo.sockets;
    } catch (const Error&) {  // then nobody knows
    }
  }
  co_return NodeSubscriptionInfo{
      .status = schema::from_name<SubscriptionStatus>(answer.status.view()).value_or(SubscriptionStatus::notfound),
      .sockets = answer.sockets,
      .key = answer.key.transform(short_text),
      .level = schema::from_name<SubscriptionLevel>(answer.level.value_or("")).value_or(SubscriptionLevel::unknown),
      .check_time = answer.checktime,
      .next_due_date = answer.nextduedate.transform(short_text)};
}

Async<NodeSubscriptionInfo> ask_backup_server(Remote remote, async::Semaphore places) {
  const dqz::DqzClient server(connect_to_remote(remote));
  auto answer = co_await questions.ask(remote.id, server(dqz::get_dqz_node_subscription), std::move(places));
  co_return NodeSubscriptionInfo{.status = answer.status,
                                 .key = answer.key.transform(short_text),
                                 .level = zek::subscription_level_from_key(answer.key.value_or("")),
                                 .check_time = answer.checktime,
                                 .next_due_date = answer.nextduedate.transform(short_text)};
}

// Asks the nodes that `known` has no record of; all of them where it is empty.
Async<NodeSubscriptions> fetch(Remote remote, NodeSubscriptions known, async::Semaphore places) {
  const bool is_cluster = remote.type == zek::RemoteType::vxq;
  const vxq::VxqClient cluster(connect_to_remote(remote));
  if (known.empty() && !is_cluster) known["localhost"];
  if (known.empty())
    for (const auto& node : co_await questions.ask(remote.id, list_cluster_nodes(cluster), places)) known[node];

  co_await async::on_all(known, [&](auto& entry) -> Async<void> {
    auto& [node, info] = entry;
    if (info) co_return;
    info =
        co_await (is_cluster ? ask_cluster_node(cluster, remote.id, node, places) : ask_backup_server(remote, places));
  });
  co_return known;
}

Async<NodeSubscriptions> fetch_and_store(Remote remote, NamespacedCache cache,
                                         std::optional<CacheEntry<CachedSubscriptionState>> known,
                                         async::Semaphore places) {
  const auto nodes =
      co_await fetch(std::move(remote), known ? known->value.node_info : NodeSubscriptions(), std::move(places));
  // The answers are as old as the oldest of them.
  const std::int64_t timestamp = known ? known->timestamp : sys::epoch_i64();
  co_return co_await async::blocking(
      [=] { return cache.set_if_newer(kKey, CachedSubscriptionState{nodes}, timestamp).node_info; });
}

}  // namespace

Async<NodeSubscriptions> get_subscription_states(Remote remote, std::int64_t max_age, async::Semaphore places) {
  const NamespacedCache cache = remote_cache(remote);
  const auto known =
      co_await async::blocking([=] { return cache.get_if_readable<CachedSubscriptionState>(kKey, kKey, max_age); });
  const auto has_answered = [](const auto& node) { return node.second.has_value(); };
  if (known && std::ranges::all_of(known->value.node_info, has_answered)) co_return known->value.node_info;
  co_return co_await async::to_its_end(fetch_and_store(std::move(remote), cache, known, std::move(places)));
}

}  // namespace server
