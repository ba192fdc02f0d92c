// The virtual machines and containers of a cluster.
#include "vxq-client/guests.hpp"

#include "server/api/remote_method.hpp"
#include "server/api/rrddata.hpp"
#include "server/api/vxq/vxq.hpp"
#include "server/remotes/resources/scope.hpp"
#include "vxq-client/guest_config.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

template <auto List>
auto list_guests(InNodes parameters, RpcEnvironment env)
    -> std::invoke_result_t<decltype(List), const VxqClient&, std::string> {
  check_list_access(env, parameters.remote);
  auto guests = co_await list_on_nodes(parameters, List);
  const server::Scope scope(env, {});
  std::erase_if(
      guests, [&](const auto& guest) { return !scope.includes_guest(parameters.remote, std::to_string(guest.vmid)); });
  co_return guests;
}

// A call that takes options, all of which stay as the cluster has them.
template <const auto& Call>
constexpr auto act = [](const VxqClient& cluster, InGuest guest) { return cluster(Call, *guest.node, guest.vmid, {}); };

enum class ConfigurationState : std::uint8_t { pending, active };
constexpr auto words(ConfigurationState) { return schema::enumeration({{"pending"}, {"active"}}); }

struct ReadConfig : InGuest {
  ConfigurationState state;
  std::optional<std::string> snapshot;

  static constexpr auto fields() {
    return Fields{InGuest::fields(), field<&ReadConfig::state>("Guest configuration access."),
                  field<&ReadConfig::snapshot>(vxq::kSnapshotName)};
  }
};

template <const auto& Call>
constexpr auto read_config = [](const VxqClient& cluster, ReadConfig at) {
  return cluster(Call, *at.node, at.vmid, at.state == ConfigurationState::active, at.snapshot);
};

struct InSnapshot : InGuest {
  std::string snapname;

  static constexpr auto fields() { return Fields{InGuest::fields(), field<&InSnapshot::snapname>(vxq::kSnapshotName)}; }
};

constexpr std::string_view kGuestListAccess = "Only guests are listed for which the user has `Resource.Audit`.";

}  // namespace

static constexpr ApiMethod kListMachines = api_method<
    list_guests<[](const VxqClient& cluster, std::string node) { return cluster(vxq::list_qemu_guests, node, {}); }>>(
    {.description = "Query the remote's list of qemu VMs. If no node is provided, the all nodes are queried.",
     .access = &anybody,
     .access_description = kGuestListAccess});
static constexpr ApiMethod kListContainers = api_method<
    list_guests<[](const VxqClient& cluster, std::string node) { return cluster(vxq::list_lxc_guests, node); }>>(
    {.description = "Query the remote's list of lxc containers. If no node is provided, the all nodes are queried.",
     .access = &anybody,
     .access_description = kGuestListAccess});

// Snapshots.

static constexpr auto kMachineSnapshotBranches = branches({
    {"config", &remote_put<"Update a remote qemu vm snapshot's description. This is synchronous (no worker task).",
                           kMayManageGuest, hand_on<vxq::update_qemu_snapshot_config, InSnapshot>>},
    {"rollback",
     &remote_post<"Roll back a remote qemu vm to a snapshot. This is destructive: it reverts the guest's disk and\n"
                  "configuration to that snapshot (and its RAM, if the snapshot includes it). Optionally starts the\n"
                  "guest afterwards.",
                  kMayManageGuest, hand_on<vxq::rollback_qemu_snapshot, InSnapshot>>},
});
static constexpr Router kMachineSnapshot{
    .del = &remote_method<"Delete a snapshot of a remote qemu vm.", kMayManageGuest,
                          hand_on<vxq::delete_qemu_snapshot, InSnapshot>>,
    .branches = kMachineSnapshotBranches};
static constexpr Router kMachineSnapshots{
    .get = &remote_method<"List the snapshots of a remote qemu vm.", kMayAuditGuest, hand_on<vxq::list_qemu_snapshots>>,
    .post =
        &remote_method<"Create a snapshot of a remote qemu vm.", kMayManageGuest, hand_on<vxq::create_qemu_snapshot>>,
    .match_all = {"snapname", &kMachineSnapshot}};

static constexpr auto kContainerSnapshotBranches = branches({
    {"config",
     &remote_put<"Update a remote lxc container snapshot's description. This is synchronous (no worker task).",
                 kMayManageGuest, hand_on<vxq::update_lxc_snapshot_config, InSnapshot>>},
    {"rollback",
     &remote_post<"Roll back a remote lxc container to a snapshot. This is destructive: it reverts the container's\n"
                  "disk and configuration to that snapshot. Optionally starts the container afterwards.",
                  kMayManageGuest, hand_on<vxq::rollback_lxc_snapshot, InSnapshot>>},
});
static constexpr Router kContainerSnapshot{
    .del = &remote_method<"Delete a snapshot of a remote lxc container.", kMayManageGuest,
                          hand_on<vxq::delete_lxc_snapshot, InSnapshot>>,
    .branches = kContainerSnapshotBranches};
static constexpr Router kContainerSnapshots{.get = &remote_method<"List the snapshots of a remote lxc container.",
                                                                  kMayAuditGuest, hand_on<vxq::list_lxc_snapshots>>,
                                            .post = &remote_method<"Create a snapshot of a remote lxc container.",
                                                                   kMayManageGuest, hand_on<vxq::create_lxc_snapshot>>,
                                            .match_all = {"snapname", &kContainerSnapshot}};

static constexpr auto kMachineBranches = branches({
    {"config",
     &remote_get<"Get the configuration of a qemu VM from a remote. If a node is provided, the VM must be on that\n"
                 "node, otherwise the node is determined automatically.",
                 kMayAuditGuest, read_config<vxq::get_qemu_config>>},
    {"firewall", &machine_firewall},
    {"migrate", &machine_migration},
    {"pending",
     &remote_get<"Get the pending configuration of a qemu VM from a remote. If a node is provided, the VM must be on "
                 "that\nnode, otherwise the node is determined automatically.",
                 kMayAuditGuest, hand_on<vxq::get_qemu_pending>>},
    {"remote-migrate", &machine_remote_migration},
    {"resume",
     &remote_post<"Resume a paused or suspended remote qemu vm.", kMayManageGuest, act<vxq::resume_qemu_guest>>},
    {"rrddata", &machine_rrddata},
    {"shutdown", &remote_post<"Perform a shutdown of a remote qemu vm.", kMayManageGuest, act<vxq::shutdown_qemu_guest>,
                              Tracking::off>},
    {"snapshot", &kMachineSnapshots},
    {"start", &remote_post<"Start a remote qemu vm.", kMayManageGuest, act<vxq::start_qemu_guest>>},
    {"status", &remote_get<"Get the status of a qemu VM from a remote. If a node is provided, the VM must be on that\n"
                           "node, otherwise the node is determined automatically.",
                           kMayAuditGuest, hand_on<vxq::get_qemu_status>>},
    {"stop", &remote_post<"Stop a remote qemu vm.", kMayManageGuest, act<vxq::stop_qemu_guest>, Tracking::off>},
});
static constexpr auto kContainerBranches = branches({
    {"config",
     &remote_get<"Get the configuration of an lxc container from a remote. If a node is provided, the container\n"
                 "must be on that node, otherwise the node is determined automatically.",
                 kMayAuditGuest, read_config<vxq::get_lxc_config>>},
    {"firewall", &container_firewall},
    {"migrate", &container_migration},
    {"pending",
     &remote_get<"Get the pending configuration of a lxc container from a remote. If a node is provided, the container "
                 "must be on that\nnode, otherwise the node is determined automatically.",
                 kMayAuditGuest, hand_on<vxq::get_lxc_pending>>},
    {"remote-migrate", &container_remote_migration},
    {"rrddata", &container_rrddata},
    {"shutdown",
     &remote_post<"Perform a shutdown of a remote lxc container.", kMayManageGuest, act<vxq::shutdown_lxc_guest>>},
    {"snapshot", &kContainerSnapshots},
    {"start", &remote_post<"Start a remote lxc container.", kMayManageGuest, act<vxq::start_lxc_guest>>},
    {"status",
     &remote_get<"Get the status of an LXC guest from a remote. If a node is provided, the guest must be on that\n"
                 "node, otherwise the node is determined automatically.",
                 kMayAuditGuest, hand_on<vxq::get_lxc_status>>},
    {"stop", &remote_post<"Stop a remote lxc container.", kMayManageGuest, act<vxq::stop_lxc_guest>>},
});

constinit const Router virtual_machines{.get = &kListMachines, .match_all = {"vmid", &index_of<kMachineBranches>}};
constinit const Router containers{.get = &kListContainers, .match_all = {"vmid", &index_of<kContainerBranches>}};

}  // namespace api
