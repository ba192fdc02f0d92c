#include "server/remotes/connections.hpp"

#include "config/cached_file.hpp"
#include "server/remotes/node_mapping.hpp"
#include "server/remotes/silence.hpp"
#include "server/remotes/told_secrets.hpp"
#include "vxq-client/nodes.hpp"

namespace server {
namespace {

using client::ApiClient;
using zek_config::NodeUrl, zek_config::Remote;
using namespace std::chrono_literals;

constexpr auto kUnused = 2min;  // longer than the node mapping waits between two questions

client::NodeAddress address_of(const NodeUrl& node) {
  client::NodeAddress address{.host = node.hostname};
  if (node.fingerprint) address.fingerprint = http::Fingerprint::parse(*node.fingerprint);
  return address;
}

http::Headers authentication_of(const Remote& remote) {
  return client::token_authentication(kind_of(remote), remote.authid.to_string(), zek_config::remote_token(remote));
}

// What is known about one remote: the mapping cache tells of its hosts.
class MappedHosts : public client::Reachability {
 public:
  explicit MappedHosts(std::string remote) : remote_(std::move(remote)) {}

  std::set<std::string> unreachable() override {
    std::set<std::string> hosts;
    const auto cache = remote_mapping_cache();
    if (const auto mapping = cache->remotes.find(remote_); mapping != cache->remotes.end())
      for (const auto& [host, info] : mapping->second.hosts)
        if (!info.reachable) hosts.insert(host);
    return hosts;
  }

  void set_reachable(const std::string& host, const std::optional<std::string>& failure) override {
    server::set_reachable(remote_, host, failure);
  }

  void note_outcome(const std::string& path, Clock::time_point start, const std::exception_ptr& error) override {
    server::note_outcome(parts_of(remote_, path), start, error);
  }

 private:
  const std::string remote_;
};

// What a connection depends on.
struct Configuration {
  explicit Configuration(const Remote& of)
      : remote(of),
        secrets(config::FileVersion::of(zek_config::shadow_file.path)),
        astray(remote_mapping_cache()->astray(of.id)) {}
  bool operator==(const Configuration&) const = default;

  Remote remote;
  config::FileVersion secrets;
  std::set<std::string> astray;  // hosts that lead to another cluster
};

// The clients of one remote.
struct Connection {
  Configuration configuration;
  std::vector<std::pair<std::string, std::shared_ptr<ApiClient>>> nodes;
  std::shared_ptr<client::StreamRequester> whole;  // null where all nodes are astray
  Clock::time_point last_used = Clock::now();
};
std::mutex mutex;
std::map<std::string, std::shared_ptr<Connection>> connections;

std::shared_ptr<Connection> make_connection(const Remote& remote, Configuration configuration) {
  if (remote.nodes.empty()) throw Error("no nodes configured for remote");
  auto connection = std::make_shared<Connection>(std::move(configuration));
  const http::Headers authentication = authentication_of(remote);
  std::vector<client::MultiClient::Node> nodes;
  for (const NodeUrl& node : remote.nodes) {
    auto client = std::make_shared<ApiClient>(kind_of(remote), address_of(node), authentication, ApiClient::kTimeLimit,
                                              secrets_told_to(remote));
    connection->nodes.emplace_back(node.hostname, client);
    if (!connection->configuration.astray.contains(node.hostname)) nodes.push_back({node.hostname, std::move(client)});
  }
  if (nodes.empty()) return connection;
  connection->whole = std::make_shared<client::MultiClient>(std::move(nodes), std::make_shared<MappedHosts>(remote.id));
  return connection;
}

std::shared_ptr<Connection> find_connection(const std::string& id, const Configuration& configuration) {
  std::lock_guard lock(mutex);
  const auto found = connections.find(id);
  if (found == connections.end() || found->second->configuration != configuration) return nullptr;
  found->second->last_used = Clock::now();
  return found->second;
}

void keep_connection(const std::string& id, std::shared_ptr<Connection> connection) {
  std::lock_guard lock(mutex);
  connections[id] = std::move(connection);
}

void drop_unused_connections() {
  std::lock_guard lock(mutex);
  std::erase_if(connections, [](const auto& each) { return each.second->last_used < Clock::now() - kUnused; });
}

std::shared_ptr<Connection> connect(const Remote& remote) {
  Configuration configuration(remote);
  auto connection = find_connection(remote.id, configuration);
  if (connection) return connection;
  drop_unused_connections();
  connection = make_connection(remote, std::move(configuration));
  keep_connection(remote.id, connection);
  return connection;
}

}  // namespace

const client::RemoteKind& kind_of(const Remote& remote) {
  return remote.type == zek_config::RemoteType::vxq ? client::kVxq : client::kDqz;
}

std::shared_ptr<client::StreamRequester> connect_to_remote(const Remote& remote) {
  if (auto whole = connect(remote)->whole) return whole;
  throw Error("remote '{}' is another cluster than before; if that is right, remove it and add it again", remote.id);
}

std::shared_ptr<ApiClient> connect_to_endpoint(const Remote& remote, const std::optional<std::string>& endpoint) {
  const auto connection = connect(remote);
  if (!endpoint) return connection->nodes.front().second;
  for (const auto& [host, client] : connection->nodes)
    if (host == *endpoint) return client;
  throw Error("{} not configured for remote", *endpoint);
}

Async<std::shared_ptr<ApiClient>> login_remote(Remote remote) {
  if (remote.nodes.empty()) throw Error("no nodes configured for remote");
  auto node = address_of(remote.nodes.front());
  if (remote.authid.is_token())
    co_return std::make_shared<ApiClient>(kind_of(remote), std::move(node), authentication_of(remote));
  co_return co_await client::log_in(kind_of(remote), std::move(node), remote.authid.to_string(), remote.token);
}

Remote configured_remote(std::string_view id, zek_config::RemoteType type) {
  const auto remotes = zek_config::cached_remotes_config();
  const Remote* found = remotes->find(id);
  if (!found) throw Error::http(404, "no such {} '{}'", type == zek_config::RemoteType::vxq ? "remote" : "node", id);
  if (found->type != type) throw Error("remote {} is not a {} remote", id, schema::name_of(type));
  return *found;
}

vxq::VxqClient connect_to_cluster(std::string_view id) {
  return vxq::VxqClient(connect_to_remote(configured_remote(id, zek_config::RemoteType::vxq)));
}

vxq::VxqClient connect_to_cluster_endpoint(std::string_view id, const std::optional<std::string>& endpoint) {
  if (!endpoint) return connect_to_cluster(id);
  const Remote remote = configured_remote(id, zek_config::RemoteType::vxq);
  if (remote_mapping_cache()->astray(remote.id).contains(*endpoint))
    throw Error("{} leads to another cluster than remote '{}'", *endpoint, remote.id);
  return vxq::VxqClient(connect_to_endpoint(remote, endpoint));
}

Async<std::vector<vxq::ClusterNodeIndexResponse>> list_cluster_node_entries(vxq::VxqClient cluster) {
  auto nodes = co_await cluster(vxq::list_nodes);
  if (nodes.size() > kMostNodes) throw Error("the cluster claims to have {} nodes", nodes.size());
  std::erase_if(nodes, [](const auto& node) { return node.node.size() > kLongestNodeName; });
  co_return nodes;
}

Async<std::vector<std::string>> list_cluster_nodes(vxq::VxqClient cluster, Nodes which) {
  std::vector<std::string> names;
  for (auto& node : co_await list_cluster_node_entries(std::move(cluster)))
    if (which == Nodes::all || node.status != "offline") names.push_back(std::move(node.node));
  co_return names;
}

Async<std::vector<std::string>> list_nodes(zek_config::RemoteType type, std::shared_ptr<client::ApiRequester> remote) {
  if (type == zek_config::RemoteType::dqz) co_return std::vector<std::string>{"localhost"};
  co_return co_await list_cluster_nodes(vxq::VxqClient(std::move(remote)));
}

std::shared_ptr<client::StreamRequester> connect_to_backup_server(std::string_view id) {
  return connect_to_remote(configured_remote(id, zek_config::RemoteType::dqz));
}

}  // namespace server
