// Rules and options of firewalls, as each cluster has them.
#include "vxq-client/firewall.hpp"

#include "server/api/remote_method.hpp"
#include "server/api/vxq/vxq.hpp"

using namespace router;

namespace api {

// Changing the options of a cluster takes kMayModifyRemoteSystem, those of a node kMayModifyRemote
// and those of a guest kMayModifyGuest. An entry copied from one table to another needs its
// permission changed along with its call.
static constexpr Router kClusterOptions{
    .get = &remote_method<"Get cluster firewall options.", kMayAuditRemote, hand_on<vxq::get_cluster_firewall_options>>,
    .put = &remote_method<"Update cluster firewall configuration", kMayModifyRemoteSystem,
                          hand_on<vxq::update_cluster_firewall_options>>};
// Rules are only read through these tables, whereas options can also be updated. The `status`
// entry points to a router defined elsewhere, whose answer covers the nodes and guests of the
// cluster too.
static constexpr auto kClusterBranches = branches({
    {"options", &kClusterOptions},
    {"rules", &remote_get<"Get cluster firewall rules.", kMayAuditRemote, hand_on<vxq::list_cluster_firewall_rules>>},
    {"status", &cluster_firewall_status},
});

static constexpr Router kNodeOptions{
    .get = &remote_method<"Get nodes firewall options.", kMayAuditRemote, hand_on<vxq::get_node_firewall_options>>,
    .put = &remote_method<"Update a nodes firewall configuration", kMayModifyRemote,
                          hand_on<vxq::update_node_firewall_options>>};
static constexpr auto kNodeBranches = branches({
    {"options", &kNodeOptions},
    {"rules", &remote_get<"Get node firewall rules.", kMayAuditRemote, hand_on<vxq::list_node_firewall_rules>>},
    {"status", &node_firewall_status},
});

static constexpr Router kMachineOptions{
    .get = &remote_method<"Get QEMU firewall options.", kMayAuditGuest, hand_on<vxq::get_qemu_firewall_options>>,
    .put = &remote_method<"Update QEMU firewall options", kMayModifyGuest, hand_on<vxq::update_qemu_firewall_options>>};
// Guests have no `status` entry of their own: their summaries come inside that of their node.
static constexpr auto kMachineBranches = branches({
    {"options", &kMachineOptions},
    {"rules", &remote_get<"Get QEMU firewall rules.", kMayAuditGuest, hand_on<vxq::list_qemu_firewall_rules>>},
});

static constexpr Router kContainerOptions{
    .get = &remote_method<"Get LXC firewall options.", kMayAuditGuest, hand_on<vxq::get_lxc_firewall_options>>,
    .put = &remote_method<"Update LXC firewall options", kMayModifyGuest, hand_on<vxq::update_lxc_firewall_options>>};
static constexpr auto kContainerBranches = branches({
    {"options", &kContainerOptions},
    {"rules", &remote_get<"Get LXC firewall rules.", kMayAuditGuest, hand_on<vxq::list_lxc_firewall_rules>>},
});

// index_of takes the table as a template argument, which is why the tables are constexpr. With
// constinit the routers are complete before any dynamic initialization, so other directories can
// point to them regardless of the order in which files are initialized.
constinit const Router cluster_firewall = index_of<kClusterBranches>;
constinit const Router node_firewall = index_of<kNodeBranches>;
constinit const Router machine_firewall = index_of<kMachineBranches>;
constinit const Router container_firewall = index_of<kContainerBranches>;

}  // namespace api
