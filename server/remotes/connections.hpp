// The way to the remotes: ready clients that know where the nodes are, which certificates they have and who we are.
// All functions read files on their first use of a remote.
#pragma once
#include "async/shared.hpp"
#include "client/api_client.hpp"
#include "config/cached_file.hpp"
#include "server/remotes/silence.hpp"
#include "vxq-api-types/nodes.hpp"
#include "vxq-client/client.hpp"
#include "zek-config/remotes.hpp"

namespace server {

const client::RemoteKind& kind_of(const zek_config::Remote& remote);

// All that the console has to do with one remote, for as long as its entry in the configuration stays the same.
class Contact {
 public:
  static std::shared_ptr<Contact> with(const zek_config::Remote& remote);
  static void end_all_but(const zek_config::Remotes& configured);

  // All callers share these, and so their open connections.
  struct Clients {
    std::vector<std::pair<std::string, std::shared_ptr<client::ApiClient>>> nodes;
    std::shared_ptr<client::StreamRequester> whole;  // null where all nodes lead to another cluster
    config::FileVersion secrets;
    std::set<std::string> astray;
  };
  std::shared_ptr<const Clients> clients();

  const zek_config::Remote remote;
  std::shared_ptr<client::Health> health = std::make_shared<SharedHealth>(remote.id);
  async::Shared questions;  // that are under way, by name: whoever asks the same joins, see oldest_to_join()

 private:
  explicit Contact(zek_config::Remote of) : remote(std::move(of)) {}

  std::mutex mutex_;
  std::shared_ptr<const Clients> clients_;
};

// The remote as a whole, whichever of its nodes answers; those that were found to lead to another cluster are left out.
std::shared_ptr<client::StreamRequester> connect_to_remote(const zek_config::Remote& remote);

// One node, wherever it leads: the first, or the one configured with exactly this address.
std::shared_ptr<client::ApiClient> connect_to_endpoint(const zek_config::Remote& remote,
                                                       const std::optional<std::string>& endpoint = {});

// The first node of a remote that isn't configured yet. Where it names a user and no API token, this logs in with its
// token as the password.
Async<std::shared_ptr<client::ApiClient>> login_remote(zek_config::Remote remote);

// Throws unless a remote of this kind is configured with this id.
zek_config::Remote configured_remote(std::string_view id, zek_config::RemoteType type);

// The cluster with this id, or the node of it with this address. Both throw unless it is a hypervisor cluster.
vxq::VxqClient connect_to_cluster(std::string_view id);
vxq::VxqClient connect_to_cluster_endpoint(std::string_view id, const std::optional<std::string>& endpoint);

// No cluster has more, and no name of a node is longer.
inline constexpr std::size_t kMostNodes = 1000, kLongestNodeName = 63;

// Its nodes, as the cluster lists them. Callers ask all of them at once, so a longer list is refused.
Async<std::vector<vxq::ClusterNodeIndexResponse>> list_cluster_node_entries(vxq::VxqClient cluster);
enum class Nodes : std::uint8_t { all, online };
Async<std::vector<std::string>> list_cluster_nodes(vxq::VxqClient cluster, Nodes which = Nodes::all);
// The same of any remote. A backup server is the single node "localhost".
Async<std::vector<std::string>> list_nodes(zek_config::RemoteType type, std::shared_ptr<client::ApiRequester> remote);

// Throws unless this is a backup server.
std::shared_ptr<client::StreamRequester> connect_to_backup_server(std::string_view id);

}  // namespace server
