#include "server/jobs/node_mapping.hpp"

#include "logging/log.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/node_mapping.hpp"
#include "server/remotes/parallel_fetcher.hpp"
#include "vxq-client/cluster.hpp"

namespace server {
namespace {

using zek_config::Remote, zek_config::Remotes, zek_config::RemoteType;

Async<std::string> ask_for_name(Remote remote, std::string host) {
  for (const auto& node : co_await vxq::VxqClient(connect_to_endpoint(remote, host))(vxq::get_cluster_status))
    if (node.local.value_or(false)) co_return node.name;
  throw Error("failed to connect to node {}", host);
}

// Where the host didn't answer, its name stays.
void remember(const std::string& remote, const std::string& host, const std::optional<std::string>& name) {
  const auto known = remote_mapping_cache();
  const HostInfo* info = known->lookup_host(remote, host);
  if (!info || (info->reachable == name.has_value() && (!name || info->node_name == name))) return;
  edit_remote_mapping_cache([&](RemoteMappingCache& cache) {
    HostInfo* latest = cache.lookup_host(remote, host);
    if (!latest) return;
    latest->reachable = name.has_value();
    if (name) cache.remotes.at(remote).set_node_name(host, name);
  });
}

Async<void> ask_hosts(Remote remote, std::string) {
  for (const auto& node : remote.nodes) {
    std::optional<std::string> name;
    try {
      name = co_await ask_for_name(remote, node.hostname);
    } catch (const Error& error) {
      logging::error("failed to query info for remote '{}' node '{}' - {}", remote.id, node.hostname, error.message());
    }
    try {
      co_await async::blocking([id = remote.id, host = node.hostname, name] { remember(id, host, name); });
    } catch (const Error& error) {
      logging::error("error updating node name cache - {}", error.message());
      co_return;
    }
  }
}

// Asks every host once, unless it is told to stop before.
Async<void> ask_all(std::vector<Remote> clusters, async::Latch stop, async::Latch ended) {
  co_await async::race(run_on_all_remotes(std::move(clusters), ask_hosts), stop.wait());
  ended.set();
}

struct Round {
  async::Latch stop, ended;
};

struct State {
  std::optional<std::string> digest;  // of the configuration that the cache follows
  std::optional<Round> round;         // the latest one
};

}  // namespace

Async<void> update_node_mapping() {
  static State state;
  const auto [remotes, digest] = co_await async::blocking(zek_config::remotes_config);
  if (state.digest != digest) {
    if (state.round) state.round->stop.set();
    state.round.reset();
    try {
      co_await async::blocking([remotes] { edit_remote_mapping_cache([&](auto& cache) { cache.follow(remotes); }); });
      state.digest = digest;
    } catch (const Error& error) {
      logging::error("error updating remote node cache: {}", error.message());
    }
  }
  if (state.round && !state.round->ended.is_set()) co_return;
  std::vector<Remote> clusters;
  for (const auto& [_, remote] : remotes)
    if (remote.type == RemoteType::vxq) clusters.push_back(remote);
  state.round.emplace();
  async::spawn(ask_all(std::move(clusters), state.round->stop, state.round->ended));
}

}  // namespace server
