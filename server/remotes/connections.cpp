/*
 * Turns entries of the configuration into clients that callers share. An id is looked up with
 * configured_remote(), Contact::with() finds or makes the Contact for exactly that entry, and its
 * clients() gives one client for each node and one for the remote as a whole. These are built anew
 * once the file of secrets or the set of nodes that lead elsewhere has changed. Only
 * login_remote() goes around this, for remotes that aren't configured yet.
 */
#include "server/remotes/connections.hpp"

#include "client/multi_client.hpp"
#include "server/remotes/node_mapping.hpp"
#include "server/remotes/told_secrets.hpp"
#include "vxq-client/nodes.hpp"

namespace server {
namespace {

using client::ApiClient;
using zek_config::NodeUrl, zek_config::Remote;

client::NodeAddress address_of(const NodeUrl& node) {
  client::NodeAddress address{.host = node.hostname};
  if (node.fingerprint) address.fingerprint = http::Fingerprint::parse(*node.fingerprint);
  return address;
}

http::Headers authentication_of(const Remote& remote) {
  return client::token_authentication(kind_of(remote), remote.authid.to_string(), zek_config::remote_token(remote));
}

// Guards only the map below; the clients within a Contact have their own mutex_.
std::mutex mutex;
std::multimap<std::string, std::shared_ptr<Contact>> contacts;  // some callers still know an older entry

}  // namespace

const client::RemoteKind& kind_of(const Remote& remote) {
  return remote.type == zek_config::RemoteType::vxq ? client::kVxq : client::kDqz;
}

std::shared_ptr<Contact> Contact::with(const Remote& remote) {
  const std::lock_guard lock(mutex);
  const auto [first, last] = contacts.equal_range(remote.id);
  // The whole entry is compared, not just the id: after an edit, callers with the old entry and
  // callers with the new one get separate Contacts under the same id.
  const auto known = std::find_if(first, last, [&](const auto& contact) { return contact.second->remote == remote; });
  // A plain new, since make_shared can't reach the private constructor.
  return known != last ? known->second : contacts.emplace(remote.id, new Contact(remote))->second;
}

void Contact::end_all_but(const zek_config::Remotes& configured) {
  const std::lock_guard lock(mutex);
  // Only the map lets go. Whoever still holds such a Contact can go on using it.
  std::erase_if(contacts, [&](const auto& contact) {
    const Remote* latest = configured.find(contact.first);
    return !latest || *latest != contact.second->remote;
  });
}

std::shared_ptr<const Contact::Clients> Contact::clients() {
  // Taken before the secrets are read: if the file changes in between, the stored version is
  // already outdated, and the next call builds the clients again.
  const auto secrets = config::FileVersion::of(zek_config::shadow_file.path);
  auto astray = remote_mapping_cache()->astray(remote.id);
  {
    const std::lock_guard lock(mutex_);
    if (clients_ && clients_->secrets == secrets && clients_->astray == astray) return clients_;
  }
  if (remote.nodes.empty()) throw Error("no nodes configured for remote");
  // Built without holding the lock. Two callers may do this at once; each gets a complete set, and
  // the later one is kept for those who follow.
  const auto made = std::make_shared<Clients>(Clients{.secrets = secrets, .astray = std::move(astray)});
  const http::Headers authentication = authentication_of(remote);
  std::vector<client::Node> nodes;
  for (const NodeUrl& node : remote.nodes) {
    auto client = std::make_shared<ApiClient>(kind_of(remote), address_of(node), authentication, ApiClient::kTimeLimit,
                                              secrets_told_to(remote));
    made->nodes.emplace_back(node.hostname, client);
    // With hosts a, b and c, of which b leads elsewhere, `nodes` of the result has all three, but
    // the whole consists of a and c.
    if (!made->astray.contains(node.hostname)) nodes.push_back({node.hostname, std::move(client)});
  }
  // The health belongs to the Contact and not to the clients, so it outlasts each rebuild.
  if (!nodes.empty()) made->whole = std::make_shared<client::MultiClient>(std::move(nodes), health);
  const std::lock_guard lock(mutex_);
  return clients_ = made;
}

std::shared_ptr<client::StreamRequester> connect_to_remote(const Remote& remote) {
  if (auto whole = Contact::with(remote)->clients()->whole) return whole;
  throw Error("remote '{}' is another cluster than before; if that is right, remove it and add it again", remote.id);
}

std::shared_ptr<ApiClient> connect_to_endpoint(const Remote& remote, const std::optional<std::string>& endpoint) {
  const auto clients = Contact::with(remote)->clients();
  // There is a first node, as clients() throws if the remote has none.
  if (!endpoint) return clients->nodes.front().second;
  for (const auto& [host, client] : clients->nodes)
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
  // A copy, so it stays valid when the cached configuration is replaced.
  return *found;
}

vxq::VxqClient connect_to_cluster(std::string_view id) {
  return vxq::VxqClient(connect_to_remote(configured_remote(id, zek_config::RemoteType::vxq)));
}

vxq::VxqClient connect_to_cluster_endpoint(std::string_view id, const std::optional<std::string>& endpoint) {
  if (!endpoint) return connect_to_cluster(id);
  const Remote remote = configured_remote(id, zek_config::RemoteType::vxq);
  // connect_to_endpoint() itself would hand out such a node, so it has to be refused here.
  if (remote_mapping_cache()->astray(remote.id).contains(*endpoint))
    throw Error("{} leads to another cluster than remote '{}'", *endpoint, remote.id);
  return vxq::VxqClient(connect_to_endpoint(remote, endpoint));
}

Async<std::vector<vxq::ClusterNodeIndexResponse>> list_cluster_node_entries(vxq::VxqClient cluster) {
  auto nodes = co_await cluster(vxq::list_nodes);
  // Counted before long names are dropped: 1001 entries are refused, whatever their names. A name
  // of 64 characters is merely left out.
  if (nodes.size() > kMostNodes) throw Error("the cluster claims to have {} nodes", nodes.size());
  std::erase_if(nodes, [](const auto& node) { return node.node.size() > kLongestNodeName; });
  co_return nodes;
}

Async<std::vector<std::string>> list_cluster_nodes(vxq::VxqClient cluster, Nodes which) {
  std::vector<std::string> names;
  // Only "offline" excludes a node; one with an unknown status counts as online.
  for (auto& node : co_await list_cluster_node_entries(std::move(cluster)))
    if (which == Nodes::all || node.status != "offline") names.push_back(std::move(node.node));
  co_return names;
}

Async<std::vector<std::string>> list_nodes(zek_config::RemoteType type, std::shared_ptr<client::ApiRequester> remote) {
  // Answered without asking the remote.
  if (type == zek_config::RemoteType::dqz) co_return std::vector<std::string>{"localhost"};
  co_return co_await list_cluster_nodes(vxq::VxqClient(std::move(remote)));
}

std::shared_ptr<client::StreamRequester> connect_to_backup_server(std::string_view id) {
  return connect_to_remote(configured_remote(id, zek_config::RemoteType::dqz));
}

}  // namespace server
