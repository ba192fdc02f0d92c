// The nodes of a cluster, as it shows them itself.
#include "server/api/nodes/nodes.hpp"

#include "server/api/remote_method.hpp"
#include "server/api/remotes/remotes.hpp"
#include "server/api/rrddata.hpp"
#include "server/api/vxq/vxq.hpp"
#include "vxq-api-types/formats.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct ListNetworks : InNode {
  std::optional<vxq::ListNetworksType> interface_type;

  static constexpr auto fields() {
    return Fields{InNode::fields(), field<&ListNetworks::interface_type>("Only list specific interface types.")};
  }
};

struct InStorage : InNode {
  std::string storage;

  static constexpr auto fields() {
    return Fields{InNode::fields(),
                  field<&InStorage::storage>("Storage ID.", StringSchema{.format = &vxq::storage_id_pattern})};
  }
};

}  // namespace

static constexpr Router kStorageStatus = remote_get<"Get the status of a storage on this node.", kMayAuditStorage,
                                                    hand_on<vxq::get_node_storage_status, InStorage>>;
static constexpr auto kStorageBranches = branches({{"rrddata", &cluster_storage_rrddata}, {"status", &kStorageStatus}});
static constexpr Router kStorages{
    .get = &remote_method<"List the storages of this node.", kMayAuditNode, hand_on<vxq::list_node_storages>>,
    .match_all = {"storage", &index_of<kStorageBranches>}};

static constexpr auto kNodeBranches = branches({
    {"apt", &remote_apt},
    {"config", &remote_get<"Get the node's configuration.", kMayAuditNode, hand_on<vxq::get_node_config>>},
    {"firewall", &node_firewall},
    {"network", &remote_get<"List the node's network interfaces.", kMayAuditNode,
                            hand_on<vxq::list_node_network_interfaces, ListNetworks>>},
    {"rrddata", &cluster_node_rrddata},
    {"sdn", &node_sdn},
    {"status", &remote_get<"Get the node's status.", kMayAuditNode, hand_on<vxq::get_node_status>>},
    {"storage", &kStorages},
    {"termproxy", &remote_termproxy},
    {"vncwebsocket", &remote_vncwebsocket},
});

constinit const Router cluster_nodes{
    .get = &remote_method<"List the nodes of the cluster.", kMayAuditRemote, hand_on<vxq::list_nodes>>,
    .match_all = {"node", &index_of<kNodeBranches>}};

}  // namespace api
