/*
 * Asks the hosts of each vxq remote for their cluster status and works the answers into the
 * mapping cache. A pass first brings the cache in line with the configuration, then spawns one
 * ask_cluster per remote and returns without waiting for them. Each of those asks its hosts side
 * by side and, once all have answered or failed, takes the semaphore that the pass shares among
 * its clusters. Under it `remember` compares the cache with what was learned and writes only a
 * difference.
 */
#include "server/jobs/node_mapping.hpp"

#include "async/semaphore.hpp"
#include "client/multi_client.hpp"
#include "logging/log.hpp"
#include "schema/verify.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/node_mapping.hpp"
#include "vxq-client/cluster.hpp"
#include "zek-api-types/schemas.hpp"

namespace server {
namespace {

using zek_config::Remote, zek_config::RemoteType;

Async<HostAnswer> ask_host(Remote remote, std::string host) {
  const auto node = connect_to_endpoint(remote, host);
  // Stays empty on a timeout. That carries the timeout out of the catch block, where the search
  // for its reason couldn't be awaited.
  std::optional<std::vector<vxq::ClusterNodeStatus>> entries;
  try {
    entries = co_await async::with_time_limit(kPatience, vxq::VxqClient(node)(vxq::get_cluster_status));
  } catch (const async::TimedOut&) {
  }
  if (!entries)
    throw(co_await client::find_failure(node, std::chrono::seconds(3)))
        .value_or(client::ClientError(client::ClientError::BadApi, "it tells only its version"));
  HostAnswer answer{.host = host};
  for (auto& entry : *entries) {
    // Names that don't fit the schema or are too long are passed over, and after kMostNodes
    // different names so is the rest, which bounds what a host can put into the cache.
    if (!schema::fits(zek::kNode, entry.name) || entry.name.size() > kLongestNodeName) continue;
    if (answer.cluster.nodes.size() == kMostNodes) continue;
    if (entry.type == "cluster") {
      answer.cluster.name = entry.name;
      answer.is_quorate = entry.quorate.value_or(true);
    }
    if (entry.type != "node") continue;
    // Copied before the line below moves the name away.
    if (entry.local.value_or(false)) answer.node_name = entry.name;
    answer.cluster.nodes.insert(std::move(entry.name));
  }
  // Without a local entry nobody knows which node is behind this host, so the answer is of no use
  // and counts as a failure.
  if (answer.node_name.empty()) throw Error("failed to connect to node {}", host);
  co_return answer;
}

using Answers = std::vector<std::expected<HostAnswer, std::exception_ptr>>;  // of all nodes in their order

// Why the host can't be reached. One that refuses the question is there.
std::optional<std::string> failure_of(const Answers::value_type& answer) {
  // A ClientError other than silence shows that something answered, so it gives no failure.
  // Silence does, and so does any other error, such as the one for an answer without a local node.
  if (answer || (find_error<client::ClientError>(answer.error()) && !is_silence(answer.error()))) return std::nullopt;
  return message_of(answer.error());
}

// Mostly everything is as it was, and nothing is written.
void remember(const Remote& remote, const Answers& answers) {
  // `before` points into what `known` holds, so `known` has to stay until the end of the function.
  const auto known = remote_mapping_cache();
  const auto before = known->remotes.find(remote.id);
  if (before == known->remotes.end()) return;
  std::vector<HostAnswer> given;
  for (const auto& answer : answers)
    if (answer) given.push_back(*answer);
  RemoteMapping after = before->second;
  after.learn(given);
  // A host is put last only if a better one exists. If one of three lacks quorum it becomes ill;
  // if all three lack it none does, as there is nothing to prefer.
  const bool any_is_well = std::ranges::any_of(
      given, [&](const HostAnswer& answer) { return answer.is_quorate && !after.astray.contains(answer.host); });
  after.ill.clear();
  for (std::size_t i = 0; i < answers.size(); ++i) {
    const std::string& host = remote.nodes[i].hostname;
    const auto failure = failure_of(answers[i]);
    set_reachable(remote.id, host, failure);
    if (failure || !any_is_well || (answers[i] && answers[i]->is_quorate)) continue;
    after.ill.insert(host);
    // Logged when it becomes ill, not again in each pass while it stays so.
    if (!before->second.ill.contains(host))
      logging::error("node {} of remote '{}' is asked last: {}", host, remote.id,
                     answers[i] ? "it has no quorum" : message_of(answers[i].error()));
  }
  if (after == before->second) return;
  for (const std::string& host : after.astray)
    if (!before->second.astray.contains(host))
      logging::error("{} leads to another cluster than remote '{}' and is left out", host, remote.id);
  // Learns once more from the answers instead of storing `after`, so that a change made to the
  // cache since the snapshot isn't lost. The remote may even be gone from it by now.
  edit_remote_mapping_cache([&](RemoteMappingCache& cache) {
    const auto latest = cache.remotes.find(remote.id);
    if (latest == cache.remotes.end()) return;
    latest->second.learn(given);
    latest->second.ill = after.ill;
  });
}

// The semaphore comes by value because update_node_mapping, where it was made, may have returned
// long before this ends.
Async<void> ask_cluster(Remote remote, async::Semaphore writing) {
  const Answers answers =
      co_await async::on_all(remote.nodes, [&](const auto& node) { return ask_host(remote, node.hostname); });
  try {
    // Taken after the hosts have been asked, so a slow cluster doesn't keep the others from
    // writing.
    const auto turn = co_await writing.acquire();
    co_await async::blocking([=] {
      const auto configured = zek_config::cached_remotes_config();
      const Remote* latest = configured->find(remote.id);
      // The configuration may have changed while the hosts were asked. `remember` matches answers
      // to nodes by position, so answers for another node list are dropped.
      if (latest && *latest == remote) remember(remote, answers);
    });
  } catch (const std::exception&) {
    logging::error("error updating node name cache - {}", message_of(std::current_exception()));
  }
}

}  // namespace

// Nobody waits for a silent cluster. Everything stays on this loop, where the connections of the last pass are.
Async<void> update_node_mapping() {
  const std::vector<Remote> clusters = co_await async::blocking([] {
    const auto configured = zek_config::cached_remotes_config();
    Contact::end_all_but(*configured);
    try {
      // Tried on a copy first, so that the cache is edited only if the configuration changes
      // something in it. An Error here is logged and the clusters are asked all the same.
      RemoteMappingCache cache = *remote_mapping_cache();
      cache.follow(*configured);
      if (cache != *remote_mapping_cache())
        edit_remote_mapping_cache([&](auto& latest) { latest.follow(*configured); });
    } catch (const Error& error) {
      logging::error("error updating remote node cache: {}", error.message());
    }
    return zek_config::configured_remotes(RemoteType::vxq);
  });
  const async::Loop loop = co_await boost::asio::this_coro::executor;
  const async::Semaphore writing(1);
  for (const Remote& remote : clusters) async::spawn(loop, ask_cluster(remote, writing));
}

}  // namespace server
