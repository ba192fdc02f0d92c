// The calls to a hypervisor cluster.
#pragma once
#include "apt/records.hpp"
#include "client/calls.hpp"
#include "vxq-api-types/access.hpp"
#include "vxq-api-types/cluster.hpp"
#include "vxq-api-types/cluster_options.hpp"
#include "vxq-api-types/firewall.hpp"
#include "vxq-api-types/guest_actions.hpp"
#include "vxq-api-types/guests.hpp"
#include "vxq-api-types/migration.hpp"
#include "vxq-api-types/network.hpp"
#include "vxq-api-types/nodes.hpp"
#include "vxq-api-types/packages.hpp"
#include "vxq-api-types/sdn.hpp"
#include "vxq-api-types/storage.hpp"
#include "vxq-api-types/tasks.hpp"

namespace vxq {

using Vmid = std::uint32_t;

// What some calls may be asked for; a member that isn't set isn't sent.
struct MetricsQuery {
  std::optional<bool> history, local_only;
  std::optional<std::string> node_list;  // separated by commas
  std::optional<std::int64_t> start_time;
};
struct StorageQuery {
  std::optional<std::vector<StorageContent>> content;
  std::optional<bool> enabled, format;
  std::optional<std::string> storage, target;  // with another node as target, storages that both reach
};
struct LogQuery {
  std::optional<bool> download;
  std::optional<std::uint64_t> limit, start;
};

class VxqClient : public client::Calls {
 public:
  using Calls::Calls;

  // The cluster as a whole.
  Async<std::vector<ClusterResource>> list_cluster_resources(std::optional<ClusterResourceKind> kind = {}) const;
  Async<ClusterMetrics> export_cluster_metrics(MetricsQuery query) const;
  Async<ClusterJoinInfo> get_cluster_join_info(std::optional<std::string> node = {}) const;
  Async<std::vector<ClusterNodeStatus>> get_cluster_status() const;
  Async<ClusterOptions> get_cluster_options() const;
  Async<void> update_cluster_options(UpdateClusterOptions changes) const;
  Async<Vmid> get_next_free_vmid(std::optional<Vmid> vmid = {}) const;
  Async<VersionResponse> get_version() const;

  // Access.
  Async<CreateTokenResponse> create_user_token(std::string userid, std::string tokenid, CreateUserToken token) const;
  Async<void> delete_user_token(std::string userid, std::string tokenid) const;
  Async<std::vector<ListRealm>> list_access_domains() const;

  // Software-defined networks.
  Async<void> create_sdn_controller(CreateSdnController controller) const;
  Async<void> unlock_sdn_config(UnlockSdnConfig lock) const;
  Async<void> rollback_sdn_config(ReloadSdn lock) const;
  Async<VxqUpid> apply_sdn_config(ReloadSdn lock) const;

  // Firewalls.
  Async<void> update_cluster_firewall_options(UpdateClusterFirewallOptions changes) const;
  Async<void> update_node_firewall_options(std::string node, UpdateNodeFirewallOptions changes) const;
  Async<void> update_qemu_firewall_options(std::string node, Vmid vmid, UpdateGuestFirewallOptions changes) const;
  Async<void> update_lxc_firewall_options(std::string node, Vmid vmid, UpdateGuestFirewallOptions changes) const;

  // Nodes.
  Async<std::vector<ClusterNodeIndexResponse>> list_nodes() const;
  Async<NodeStatus> get_node_status(std::string node) const;
  Async<NodeConfig> get_node_config(std::string node, std::optional<NodeConfigProperty> property = {}) const;
  Async<void> update_node_config(std::string node, UpdateNodeConfig changes) const;
  Async<NodeSubscriptionInfo> get_node_subscription(std::string node) const;
  Async<std::vector<NetworkInterface>> list_node_network_interfaces(std::string node,
                                                                    std::optional<ListNetworksType> type = {}) const;
  Async<std::vector<StorageInfo>> list_node_storages(std::string node, StorageQuery query) const;
  Async<StorageStatus> get_node_storage_status(std::string node, std::string storage) const;
  Async<NodeShellTicket> open_node_termproxy(std::string node, OpenNodeTermproxy command) const;

  // Packages of a node.
  Async<std::vector<AptUpdateInfo>> list_node_apt_updates(std::string node) const;
  Async<std::vector<InstalledPackage>> list_node_apt_versions(std::string node) const;
  Async<apt::APTRepositoriesResult> get_node_apt_repositories(std::string node) const;
  Async<std::string> get_node_apt_changelog(std::string node, std::string name,
                                            std::optional<std::string> version) const;
  Async<VxqUpid> update_node_apt_database(std::string node, UpdateNodeAptDatabase options) const;

  // Tasks. They are asked for with their identifier's text, as it came.
  Async<std::vector<ListTasksResponse>> list_node_tasks(std::string node, ListNodeTasks filters) const;
  Async<client::DecodedApiResponse<std::vector<TaskLogLine>>> get_node_task_log(std::string node, std::string upid,
                                                                                LogQuery query) const;
  Async<TaskStatus> get_node_task_status(std::string node, std::string upid) const;
  Async<void> stop_node_task(std::string node, std::string upid) const;

  // Guests.
  Async<std::vector<VmEntry>> list_qemu_guests(std::string node, std::optional<bool> full = {}) const;
  Async<std::vector<LxcEntry>> list_lxc_guests(std::string node) const;
  Async<QemuStatus> get_qemu_status(std::string node, Vmid vmid) const;
  Async<LxcStatus> get_lxc_status(std::string node, Vmid vmid) const;
  Async<VxqUpid> start_qemu_guest(std::string node, Vmid vmid, StartQemuGuest options) const;
  Async<VxqUpid> start_lxc_guest(std::string node, Vmid vmid, StartLxcGuest options) const;
  Async<VxqUpid> stop_qemu_guest(std::string node, Vmid vmid, StopQemuGuest options) const;
  Async<VxqUpid> stop_lxc_guest(std::string node, Vmid vmid, StopLxcGuest options) const;
  Async<VxqUpid> shutdown_qemu_guest(std::string node, Vmid vmid, ShutdownQemuGuest options) const;
  Async<VxqUpid> shutdown_lxc_guest(std::string node, Vmid vmid, ShutdownLxcGuest options) const;
  Async<VxqUpid> resume_qemu_guest(std::string node, Vmid vmid, ResumeQemuGuest options) const;

  // Migration within the cluster, and to another one.
  Async<QemuMigratePreconditions> get_qemu_migrate_preconditions(std::string node, Vmid vmid,
                                                                 std::optional<std::string> target = {}) const;
  Async<VxqUpid> migrate_qemu_guest(std::string node, Vmid vmid, MigrateQemuGuest options) const;
  Async<VxqUpid> migrate_lxc_guest(std::string node, Vmid vmid, MigrateLxcGuest options) const;
  Async<VxqUpid> remote_migrate_qemu_guest(std::string node, Vmid vmid, RemoteMigrateQemuGuest options) const;
  Async<VxqUpid> remote_migrate_lxc_guest(std::string node, Vmid vmid, RemoteMigrateLxcGuest options) const;
};

}  // namespace vxq
