/*
 * Keeps what is known about the hosts of each remote in a JSON file, with a copy in memory for
 * each process. Readers compare a generation number with that of their copy and read the file
 * again only when it differs; each edit changes the file first and raises the number after that.
 * `follow` fits the mappings to the configuration, and `learn` then decides from the hosts'
 * answers which cluster the remote is and which hosts are astray. Names of nodes lead to a host
 * only while that host isn't astray.
 */
#include "server/remotes/node_mapping.hpp"

#include "logging/log.hpp"
#include "sys/blocking.hpp"
#include "zek-config/config_version_cache.hpp"

using namespace schema;

namespace server {

static constexpr Fields kHostInfo{field<&HostInfo::hostname>(), field<&HostInfo::node_name>().null_when_unset(),
                                  field<&HostInfo::reachable>()};
// With `constinit` a record that needed code to run at start-up wouldn't compile, so other static
// objects can use these whatever the order of initialisation.
constinit const RecordOf<HostInfo> HostInfo::record{kHostInfo};
constinit const RecordOf<ClusterIdentity> ClusterIdentity::record{
    members<&ClusterIdentity::name, &ClusterIdentity::nodes>};
static constexpr Fields kMapping{members<&RemoteMapping::ty, &RemoteMapping::hosts, &RemoteMapping::node_to_host>,
                                 field<&RemoteMapping::cluster>(),
                                 field<&RemoteMapping::astray>().defaulted().unless_empty(),
                                 field<&RemoteMapping::ill>().defaulted().unless_empty()};
constinit const RecordOf<RemoteMapping> RemoteMapping::record{kMapping};
constinit const RecordOf<RemoteMappingCache> RemoteMappingCache::record{members<&RemoteMappingCache::remotes>};

namespace {

// Nothing in it is lost for long, so a broken file counts as an empty one.
RemoteMappingCache discard(const Error& error) {
  logging::error("corrupted remote-mapping-cache.json file, discarding - {}", chain(error));
  return {};
}

RemoteMappingCache parse(std::string_view, std::string_view text) {
  // Empty text is an empty cache and not a corrupted one, so no error is logged.
  if (text.empty()) return {};
  try {
    return schema::read_json<RemoteMappingCache>(text);
  } catch (const Error& error) {
    return discard(error);
  }
}

std::string write(std::string_view, const RemoteMappingCache& cache) {
  return schema::write_json(cache, json::Writer::Order::declared);
}

constexpr config::ConfigFile<RemoteMappingCache> kFile{
    .path = "/var/cache/quorvex-fleet-console/remote-mapping-cache.json",
    .lock_path = "/var/cache/quorvex-fleet-console/.remote-mapping-cache.json.lock",
    .codec = {parse, write}};

// The copy of this process. The mutex guards both other members, and `generation` is the number
// that was current just before `cache` was read.
struct Known {
  std::mutex mutex;
  std::shared_ptr<const RemoteMappingCache> cache;
  std::uint64_t generation = 0;
};
Known known;

// In clusters by different names, nodes that are called alike are still not the same.
std::size_t nodes_in_common(const ClusterIdentity& one, const ClusterIdentity& other) {
  // A missing name on either side rules nothing out, so that a node which has just founded or left
  // a cluster can still be matched by its nodes: z with {6} and a nameless {6} have 1 in common, x
  // with {3,6} and y with {3,6} have 0.
  if (one.name && other.name && one.name != other.name) return 0;
  return std::ranges::count_if(one.nodes, [&](const std::string& node) { return other.nodes.contains(node); });
}

}  // namespace

const HostInfo* RemoteMappingCache::lookup_host(const std::string& remote, const std::string& host) const {
  const auto mapping = remotes.find(remote);
  if (mapping == remotes.end()) return nullptr;
  const auto info = mapping->second.hosts.find(host);
  return info == mapping->second.hosts.end() ? nullptr : &info->second;
}

const HostInfo* RemoteMappingCache::lookup_node(const std::string& remote, const std::string& node) const {
  const auto mapping = remotes.find(remote);
  if (mapping == remotes.end()) return nullptr;
  const auto host = mapping->second.node_to_host.find(node);
  return host == mapping->second.node_to_host.end() ? nullptr : lookup_host(remote, host->second);
}

void RemoteMapping::set_node_name(const std::string& host, const std::optional<std::string>& name) {
  const auto info = hosts.find(host);
  if (info == hosts.end()) return;
  if (const auto& old = info->second.node_name) {
    const auto named = node_to_host.find(*old);
    // The name may lead to another host by now. If a was node3, b has taken that name over and a
    // becomes node4, then node3 must go on leading to b.
    if (named != node_to_host.end() && named->second == host) node_to_host.erase(named);
  }
  if (name) node_to_host[*name] = host;
  info->second.node_name = name;
}

void RemoteMapping::learn(const std::vector<HostAnswer>& answers) {
  std::size_t most = 0;
  // A copy, because the loop overwrites `cluster` and all answers have to be measured against the
  // same one.
  const std::optional<ClusterIdentity> before = cluster;
  for (const HostAnswer& answer : answers) {
    if (astray.contains(answer.host)) continue;  // until it agrees with the others
    // Without an earlier cluster each answer counts 1, and as only a greater number wins, the
    // first one decides. Later, if the remote was x with {6,7}, a nameless {7} scores 1 and x with
    // {6,7} scores 2 and wins. Where all score 0, the cluster stays as it was.
    const std::size_t common = before ? nodes_in_common(answer.cluster, *before) : 1;
    if (common > most) cluster = answer.cluster;
    most = std::max(most, common);
  }
  for (const HostAnswer& answer : answers) {
    if (!hosts.contains(answer.host)) continue;
    // Stricter than the choice above: the names must be equal, and a missing one equals only
    // another missing one. The shared node is needed too, since two nodes that stand alone, {6}
    // and {7}, both have no name and still don't belong together.
    if (cluster && answer.cluster.name == cluster->name && nodes_in_common(answer.cluster, *cluster) > 0) {
      astray.erase(answer.host);
      set_node_name(answer.host, answer.node_name);
    } else {
      astray.insert(answer.host);
      set_node_name(answer.host, std::nullopt);
    }
  }
}

std::set<std::string> RemoteMappingCache::astray(const std::string& remote) const {
  const auto mapping = remotes.find(remote);
  return mapping == remotes.end() ? std::set<std::string>() : mapping->second.astray;
}

void RemoteMappingCache::follow(const zek_config::Remotes& configured) {
  std::erase_if(remotes, [&](const auto& remote) { return !configured.find(remote.first); });
  for (const auto& [id, remote] : configured) {
    RemoteMapping& mapping = remotes[id];
    // A new entry gets its type here, and one whose type has changed loses all that was learned
    // under the old one.
    if (mapping.ty != remote.type) mapping = {.ty = remote.type};
    if (remote.type != zek::RemoteType::vxq) continue;

    std::set<std::string> hosts;
    for (const auto& node : remote.nodes) hosts.insert(node.hostname);
    // The number matters below: without a removal, a mapping in which no host has a name yet must
    // keep its cluster and its astray hosts.
    const std::size_t removed =
        std::erase_if(mapping.hosts, [&](const auto& host) { return !hosts.contains(host.first); });
    std::erase_if(mapping.node_to_host, [&](const auto& node) { return !hosts.contains(node.second); });
    std::erase_if(mapping.astray, [&](const std::string& host) { return !hosts.contains(host); });
    // Who the remote is, is told by those of its hosts that stay; without any, it is learned anew.
    if (removed > 0 && mapping.node_to_host.empty()) mapping = {.ty = remote.type};
    // Comes last, since the mapping may just have been emptied. Hosts that are already there keep
    // their name and whether they were reachable.
    for (const auto& host : hosts) mapping.hosts.try_emplace(host, HostInfo{.hostname = host});
  }
}

std::shared_ptr<const RemoteMappingCache> remote_mapping_cache() {
  const auto* versions = zek_config::open_config_version_cache();
  std::lock_guard lock(known.mutex);
  // Taken before the file is read. If somebody changes the file in between, the copy carries the
  // older number and the next call reads again; the other way round, old contents could pass for
  // the new ones. Without the version cache the file is read at each call.
  const std::uint64_t generation = versions ? versions->remote_mapping_generation() : 0;
  if (known.cache && versions && known.generation == generation) return known.cache;
  const sys::MayBlock once_for_each_change;
  try {
    known.cache = std::make_shared<const RemoteMappingCache>(kFile.read().value);
  } catch (const Error& error) {
    known.cache = std::make_shared<const RemoteMappingCache>(discard(error));
  }
  known.generation = generation;
  return known.cache;
}

void edit_remote_mapping_cache(const std::function<void(RemoteMappingCache&)>& change) {
  kFile.edit({}, change);
  // Only after the file is changed, or a reader could keep the old contents under the new number.
  if (const auto* versions = zek_config::open_config_version_cache()) versions->increase_remote_mapping_generation();
}

void forget_node_mapping(const std::string& remote) {
  if (remote_mapping_cache()->remotes.contains(remote))
    edit_remote_mapping_cache([&](RemoteMappingCache& cache) { cache.remotes.erase(remote); });
}

void set_reachable(const std::string& remote, const std::string& host, const std::optional<std::string>& failure) {
  // Holds the snapshot that `before` points into, even if another thread replaces the shared copy
  // meanwhile.
  const auto cache = remote_mapping_cache();
  const HostInfo* before = cache->lookup_host(remote, host);
  if (!before || before->reachable == !failure) return;
  bool is_news = false;  // several may learn it at once
  edit_remote_mapping_cache([&](RemoteMappingCache& latest) {
    // Asked again on the latest state, as the snapshot may be outdated. If two find a host down at
    // once, the first exchanges true for false and logs it; the second gets false back and stays
    // silent. A host that is gone by now is no news either.
    if (HostInfo* info = latest.lookup_host(remote, host))
      is_news = std::exchange(info->reachable, !failure) != !failure;
  });
  if (!is_news) return;
  if (failure)
    logging::error("node {} of remote '{}' can't be reached: {}", host, remote, *failure);
  else
    logging::info("node {} of remote '{}' can be reached again", host, remote);
}

}  // namespace server
