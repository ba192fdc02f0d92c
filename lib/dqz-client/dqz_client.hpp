// The calls to a backup server. It is a single node, which always goes by the name of localhost.
#pragma once
#include "apt/records.hpp"
#include "client/calls.hpp"
#include "dqz-api-types/access.hpp"
#include "dqz-api-types/datastore.hpp"
#include "dqz-api-types/metrics.hpp"
#include "dqz-api-types/node.hpp"
#include "dqz-api-types/snapshot.hpp"
#include "dqz-api-types/tasks.hpp"
#include "identity/upid.hpp"
#include "vxq-api-types/cluster.hpp"
#include "zek-api-types/subscriptions.hpp"

namespace dqz {

class DqzClient : public client::Calls {
 public:
  using Calls::Calls;

  // The server.
  Async<vxq::VersionResponse> get_dqz_version() const;  // the same answer as that of clusters
  Async<NodeStatus> get_dqz_node_status() const;
  Async<NodeConfig> get_dqz_node_config() const;
  Async<Metrics> get_dqz_metrics(std::optional<bool> history, std::optional<std::int64_t> start_time) const;
  Async<NodeShellTicket> start_dqz_termproxy() const;
  Async<zek::SubscriptionInfo> get_dqz_node_subscription() const;

  // Packages.
  Async<std::vector<apt::APTUpdateInfo>> list_dqz_apt_updates() const;
  Async<std::vector<apt::APTUpdateInfo>> get_dqz_apt_versions() const;
  Async<apt::APTRepositoriesResult> get_dqz_apt_repositories() const;
  Async<identity::Upid> update_dqz_apt_database(UpdateAptDatabase options) const;
  Async<std::string> get_dqz_apt_changelog(std::string name, std::optional<std::string> version) const;

  // Access.
  Async<std::vector<BasicRealmInfo>> list_dqz_realms() const;
  Async<CreateTokenResponse> create_dqz_token(std::string userid, std::string token_name,
                                              DqzTokenCreateParams token) const;
  Async<void> delete_dqz_token(std::string userid, std::string token_name) const;
  Async<void> update_dqz_acl(DqzAclUpdateParams entry) const;

  // Datastores. Their snapshots come as a stream: see snapshots.hpp.
  Async<std::vector<DataStoreConfig>> list_dqz_datastores() const;
  Async<std::vector<DataStoreStatusListItem>> get_dqz_datastore_usage() const;
  Async<std::vector<NamespaceListItem>> list_dqz_namespaces(std::string store, std::optional<NamespacePath> parent,
                                                            std::optional<std::uint64_t> max_depth) const;

  // Tasks.
  Async<std::vector<TaskListItem>> list_dqz_node_tasks(std::optional<std::uint64_t> limit,
                                                       std::optional<std::int64_t> since) const;
  Async<client::DecodedApiResponse<std::vector<TaskLogLine>>> get_dqz_task_log(
      std::string upid, std::optional<bool> download, std::optional<std::uint64_t> limit,
      std::optional<std::uint64_t> start) const;
  Async<TaskStatus> get_dqz_task_status(std::string upid) const;
  Async<void> stop_dqz_task(std::string upid) const;
};

}  // namespace dqz
