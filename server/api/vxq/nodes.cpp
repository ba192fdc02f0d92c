// The nodes of a cluster, as it shows them itself.
#include "server/api/vxq/nodes.hpp"

#include "server/api/remotes/shell.hpp"
#include "server/api/remotes/updates.hpp"
#include "server/api/rrddata.hpp"
#include "server/api/vxq/cluster.hpp"
#include "vxq-api-types/formats.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct ListNetworks : InNode {
  std::optional<vxq::ListNetworksType> interface_type;

  static constexpr auto fields() {
    return Fields{InNode::fields(),
                  field<&ListNetworks::interface_type>("Only list specific interface types.").named("interface-type")};
  }
};

struct ListStorages : vxq::StorageQuery {
  std::string remote, node;

  static constexpr auto fields() {
    return Fields{field<&ListStorages::remote>(zek_config::Remote::kId),
                  field<&ListStorages::node>(zek::kNode),
                  field<&ListStorages::content>("A list of contenttypes to filter for"),
                  field<&ListStorages::enabled>("Only include enabled storages."),
                  field<&ListStorages::format>("Include format information."),
                  field<&ListStorages::storage>("Only list status for specified storage."),
                  field<&ListStorages::target>(
                      "If target is different to 'node', only list shared storages which are accessible by both.")};
  }
};

struct InStorage : InNode {
  std::string storage;

  static constexpr auto fields() {
    return Fields{InNode::fields(),
                  field<&InStorage::storage>("Storage ID.", StringSchema{.format = &vxq::storage_id_pattern})};
  }
};

constexpr Permission kMayList = privilege("resource/{remote}", access_control::kResourceAudit);
constexpr Permission kMayAudit = privilege("resource/{remote}/node/{node}", access_control::kResourceAudit);
constexpr Permission kMayAuditStorage =
    privilege("resource/{remote}/storage/{storage}", access_control::kResourceAudit);

}  // namespace

static constexpr Router kStorageStatus = cluster_get<"Get the status of a storage on this node.", kMayAuditStorage,
                                                     [](const VxqClient& cluster, InStorage at) {
                                                       return cluster.get_node_storage_status(at.node, at.storage);
                                                     }>;
static constexpr auto kStorageDirectories =
    subdirectories({{"rrddata", &cluster_storage_rrddata}, {"status", &kStorageStatus}});
static constexpr Router kStorage{.get = &directory_index<kStorageDirectories>, .subdirectories = kStorageDirectories};
static constexpr Router kStorages{.get = &cluster_method<"List the storages of this node.", kMayAudit,
                                                         [](const VxqClient& cluster, ListStorages at) {
                                                           return cluster.list_node_storages(at.node, at);
                                                         }>,
                                  .match_all = {"storage", &kStorage}};

static constexpr auto kNodeDirectories = subdirectories({
    {"apt", &remote_apt},
    {"config", &cluster_get<"Get the node's configuration.", kMayAudit,
                            [](const VxqClient& cluster, InNode at) { return cluster.get_node_config(at.node); }>},
    {"network", &cluster_get<"List the node's network interfaces.", kMayAudit,
                             [](const VxqClient& cluster, ListNetworks at) {
                               return cluster.list_node_network_interfaces(at.node, at.interface_type);
                             }>},
    {"rrddata", &cluster_node_rrddata},
    {"status", &cluster_get<"Get the node's status.", kMayAudit,
                            [](const VxqClient& cluster, InNode at) { return cluster.get_node_status(at.node); }>},
    {"storage", &kStorages},
    {"termproxy", &remote_termproxy},
    {"vncwebsocket", &remote_vncwebsocket},
});
static constexpr Router kNode{.get = &directory_index<kNodeDirectories>, .subdirectories = kNodeDirectories};

constinit const Router cluster_nodes{
    .get = &cluster_method<"List the nodes of the cluster.", kMayList,
                           [](const VxqClient& cluster, InCluster) { return cluster.list_nodes(); }>,
    .match_all = {"node", &kNode}};

}  // namespace api
