#include "vxq-client/vxq_client.hpp"

namespace vxq {

using client::path;

Async<std::vector<ClusterResource>> VxqClient::list_cluster_resources(std::optional<ClusterResourceKind> kind) const {
  return get<std::vector<ClusterResource>>(path("cluster/resources"), {{"type", kind}});
}

Async<ClusterMetrics> VxqClient::export_cluster_metrics(MetricsQuery query) const {
  return get<ClusterMetrics>(path("cluster/metrics/export"), {{"history", query.history},
                                                              {"local-only", query.local_only},
                                                              {"node-list", query.node_list},
                                                              {"start-time", query.start_time}});
}

Async<ClusterJoinInfo> VxqClient::get_cluster_join_info(std::optional<std::string> node) const {
  return get<ClusterJoinInfo>(path("cluster/config/join"), {{"node", node}});
}

Async<std::vector<ClusterNodeStatus>> VxqClient::get_cluster_status() const {
  return get<std::vector<ClusterNodeStatus>>(path("cluster/status"));
}

Async<ClusterOptions> VxqClient::get_cluster_options() const { return get<ClusterOptions>(path("cluster/options")); }

Async<void> VxqClient::update_cluster_options(UpdateClusterOptions changes) const {
  return put(path("cluster/options"), changes);
}

Async<Vmid> VxqClient::get_next_free_vmid(std::optional<Vmid> vmid) const {
  return get<Vmid>(path("cluster/nextid"), {{"vmid", vmid}});
}

Async<VersionResponse> VxqClient::get_version() const { return get<VersionResponse>(path("version")); }

Async<CreateTokenResponse> VxqClient::create_user_token(std::string userid, std::string tokenid,
                                                        CreateUserToken token) const {
  return post<CreateTokenResponse>(path("access/users/{}/token/{}", userid, tokenid), token);
}

Async<void> VxqClient::delete_user_token(std::string userid, std::string tokenid) const {
  return remove(path("access/users/{}/token/{}", userid, tokenid));
}

Async<std::vector<ListRealm>> VxqClient::list_access_domains() const {
  return get<std::vector<ListRealm>>(path("access/domains"));
}

Async<void> VxqClient::create_sdn_controller(CreateSdnController controller) const {
  return post(path("cluster/sdn/controllers"), controller);
}

Async<void> VxqClient::unlock_sdn_config(UnlockSdnConfig lock) const { return remove(path("cluster/sdn/lock"), lock); }

Async<void> VxqClient::rollback_sdn_config(ReloadSdn lock) const { return post(path("cluster/sdn/rollback"), lock); }

Async<VxqUpid> VxqClient::apply_sdn_config(ReloadSdn lock) const { return put<VxqUpid>(path("cluster/sdn"), lock); }

Async<void> VxqClient::update_cluster_firewall_options(UpdateClusterFirewallOptions changes) const {
  return put(path("cluster/firewall/options"), changes);
}

Async<void> VxqClient::update_node_firewall_options(std::string node, UpdateNodeFirewallOptions changes) const {
  return put(path("nodes/{}/firewall/options", node), changes);
}

Async<void> VxqClient::update_qemu_firewall_options(std::string node, Vmid vmid,
                                                    UpdateGuestFirewallOptions changes) const {
  return put(path("nodes/{}/qemu/{}/firewall/options", node, vmid), changes);
}

Async<void> VxqClient::update_lxc_firewall_options(std::string node, Vmid vmid,
                                                   UpdateGuestFirewallOptions changes) const {
  return put(path("nodes/{}/lxc/{}/firewall/options", node, vmid), changes);
}

Async<std::vector<ClusterNodeIndexResponse>> VxqClient::list_nodes() const {
  return get<std::vector<ClusterNodeIndexResponse>>(path("nodes"));
}

Async<NodeStatus> VxqClient::get_node_status(std::string node) const {
  return get<NodeStatus>(path("nodes/{}/status", node));
}

Async<NodeConfig> VxqClient::get_node_config(std::string node, std::optional<NodeConfigProperty> property) const {
  return get<NodeConfig>(path("nodes/{}/config", node), {{"property", property}});
}

Async<void> VxqClient::update_node_config(std::string node, UpdateNodeConfig changes) const {
  return put(path("nodes/{}/config", node), changes);
}

Async<NodeSubscriptionInfo> VxqClient::get_node_subscription(std::string node) const {
  return get<NodeSubscriptionInfo>(path("nodes/{}/subscription", node));
}

Async<std::vector<NetworkInterface>> VxqClient::list_node_network_interfaces(
    std::string node, std::optional<ListNetworksType> type) const {
  return get<std::vector<NetworkInterface>>(path("nodes/{}/network", node), {{"type", type}});
}

Async<std::vector<StorageInfo>> VxqClient::list_node_storages(std::string node, StorageQuery query) const {
  return get<std::vector<StorageInfo>>(path("nodes/{}/storage", node), {{"content", query.content},
                                                                        {"enabled", query.enabled},
                                                                        {"format", query.format},
                                                                        {"storage", query.storage},
                                                                        {"target", query.target}});
}

Async<StorageStatus> VxqClient::get_node_storage_status(std::string node, std::string storage) const {
  return get<StorageStatus>(path("nodes/{}/storage/{}/status", node, storage));
}

Async<std::vector<AptUpdateInfo>> VxqClient::list_node_apt_updates(std::string node) const {
  return get<std::vector<AptUpdateInfo>>(path("nodes/{}/apt/update", node));
}

Async<std::vector<InstalledPackage>> VxqClient::list_node_apt_versions(std::string node) const {
  return get<std::vector<InstalledPackage>>(path("nodes/{}/apt/versions", node));
}

Async<apt::APTRepositoriesResult> VxqClient::get_node_apt_repositories(std::string node) const {
  return get<apt::APTRepositoriesResult>(path("nodes/{}/apt/repositories", node));
}

Async<std::string> VxqClient::get_node_apt_changelog(std::string node, std::string name,
                                                     std::optional<std::string> version) const {
  return get<std::string>(path("nodes/{}/apt/changelog", node), {{"name", name}, {"version", version}});
}

Async<VxqUpid> VxqClient::update_node_apt_database(std::string node, UpdateNodeAptDatabase options) const {
  return post<VxqUpid>(path("nodes/{}/apt/update", node), options);
}

Async<NodeShellTicket> VxqClient::open_node_termproxy(std::string node, OpenNodeTermproxy command) const {
  return post<NodeShellTicket>(path("nodes/{}/termproxy", node), command);
}

Async<std::vector<ListTasksResponse>> VxqClient::list_node_tasks(std::string node, ListNodeTasks filters) const {
  return get<std::vector<ListTasksResponse>>(path("nodes/{}/tasks", node), filters);
}

Async<client::DecodedApiResponse<std::vector<TaskLogLine>>> VxqClient::get_node_task_log(std::string node,
                                                                                         std::string upid,
                                                                                         LogQuery query) const {
  return get<client::DecodedApiResponse<std::vector<TaskLogLine>>>(
      path("nodes/{}/tasks/{}/log", node, upid),
      {{"download", query.download}, {"limit", query.limit}, {"start", query.start}});
}

Async<TaskStatus> VxqClient::get_node_task_status(std::string node, std::string upid) const {
  return get<TaskStatus>(path("nodes/{}/tasks/{}/status", node, upid));
}

Async<void> VxqClient::stop_node_task(std::string node, std::string upid) const {
  return remove(path("nodes/{}/tasks/{}", node, upid));
}

Async<std::vector<VmEntry>> VxqClient::list_qemu_guests(std::string node, std::optional<bool> full) const {
  return get<std::vector<VmEntry>>(path("nodes/{}/qemu", node), {{"full", full}});
}

Async<std::vector<LxcEntry>> VxqClient::list_lxc_guests(std::string node) const {
  return get<std::vector<LxcEntry>>(path("nodes/{}/lxc", node));
}

Async<QemuStatus> VxqClient::get_qemu_status(std::string node, Vmid vmid) const {
  return get<QemuStatus>(path("nodes/{}/qemu/{}/status/current", node, vmid));
}

Async<LxcStatus> VxqClient::get_lxc_status(std::string node, Vmid vmid) const {
  return get<LxcStatus>(path("nodes/{}/lxc/{}/status/current", node, vmid));
}

Async<VxqUpid> VxqClient::start_qemu_guest(std::string node, Vmid vmid, StartQemuGuest options) const {
  return post<VxqUpid>(path("nodes/{}/qemu/{}/status/start", node, vmid), options);
}

Async<VxqUpid> VxqClient::start_lxc_guest(std::string node, Vmid vmid, StartLxcGuest options) const {
  return post<VxqUpid>(path("nodes/{}/lxc/{}/status/start", node, vmid), options);
}

Async<VxqUpid> VxqClient::stop_qemu_guest(std::string node, Vmid vmid, StopQemuGuest options) const {
  return post<VxqUpid>(path("nodes/{}/qemu/{}/status/stop", node, vmid), options);
}

Async<VxqUpid> VxqClient::stop_lxc_guest(std::string node, Vmid vmid, StopLxcGuest options) const {
  return post<VxqUpid>(path("nodes/{}/lxc/{}/status/stop", node, vmid), options);
}

Async<VxqUpid> VxqClient::shutdown_qemu_guest(std::string node, Vmid vmid, ShutdownQemuGuest options) const {
  return post<VxqUpid>(path("nodes/{}/qemu/{}/status/shutdown", node, vmid), options);
}

Async<VxqUpid> VxqClient::shutdown_lxc_guest(std::string node, Vmid vmid, ShutdownLxcGuest options) const {
  return post<VxqUpid>(path("nodes/{}/lxc/{}/status/shutdown", node, vmid), options);
}

Async<VxqUpid> VxqClient::resume_qemu_guest(std::string node, Vmid vmid, ResumeQemuGuest options) const {
  return post<VxqUpid>(path("nodes/{}/qemu/{}/status/resume", node, vmid), options);
}

Async<QemuMigratePreconditions> VxqClient::get_qemu_migrate_preconditions(std::string node, Vmid vmid,
                                                                          std::optional<std::string> target) const {
  return get<QemuMigratePreconditions>(path("nodes/{}/qemu/{}/migrate", node, vmid), {{"target", target}});
}

Async<VxqUpid> VxqClient::migrate_qemu_guest(std::string node, Vmid vmid, MigrateQemuGuest options) const {
  return post<VxqUpid>(path("nodes/{}/qemu/{}/migrate", node, vmid), options);
}

Async<VxqUpid> VxqClient::migrate_lxc_guest(std::string node, Vmid vmid, MigrateLxcGuest options) const {
  return post<VxqUpid>(path("nodes/{}/lxc/{}/migrate", node, vmid), options);
}

Async<VxqUpid> VxqClient::remote_migrate_qemu_guest(std::string node, Vmid vmid, RemoteMigrateQemuGuest options) const {
  return post<VxqUpid>(path("nodes/{}/qemu/{}/remote_migrate", node, vmid), options);
}

Async<VxqUpid> VxqClient::remote_migrate_lxc_guest(std::string node, Vmid vmid, RemoteMigrateLxcGuest options) const {
  return post<VxqUpid>(path("nodes/{}/lxc/{}/remote_migrate", node, vmid), options);
}

}  // namespace vxq
