#include "dqz-client/dqz_client.hpp"

#include "text/url.hpp"

namespace dqz {

using client::path;

// The names stand there as they are, as far as a path may hold them.
static std::string token_path(std::string_view userid, std::string_view token_name) {
  constexpr std::string_view kKept = "-._~@";
  return fmt::format("/api2/extjs/access/users/{}/token/{}", text::percent_encode(userid, kKept),
                     text::percent_encode(token_name, kKept));
}

Async<vxq::VersionResponse> DqzClient::get_dqz_version() const { return get<vxq::VersionResponse>(path("version")); }

Async<NodeStatus> DqzClient::get_dqz_node_status() const { return get<NodeStatus>(path("nodes/localhost/status")); }

Async<NodeConfig> DqzClient::get_dqz_node_config() const { return get<NodeConfig>(path("nodes/localhost/config")); }

Async<Metrics> DqzClient::get_dqz_metrics(std::optional<bool> history, std::optional<std::int64_t> start_time) const {
  std::optional<std::string> word;  // this call knows no 0 and 1
  if (history) word = *history ? "true" : "false";
  return get<Metrics>(path("status/metrics"), {{"history", word}, {"start-time", start_time}});
}

Async<NodeShellTicket> DqzClient::start_dqz_termproxy() const {
  return post<NodeShellTicket>(path("nodes/localhost/termproxy"), std::nullopt);
}

Async<zek::SubscriptionInfo> DqzClient::get_dqz_node_subscription() const {
  return get<zek::SubscriptionInfo>(path("nodes/localhost/subscription"));
}

Async<std::vector<apt::APTUpdateInfo>> DqzClient::list_dqz_apt_updates() const {
  return get<std::vector<apt::APTUpdateInfo>>(path("nodes/localhost/apt/update"));
}

Async<std::vector<apt::APTUpdateInfo>> DqzClient::get_dqz_apt_versions() const {
  return get<std::vector<apt::APTUpdateInfo>>(path("nodes/localhost/apt/versions"));
}

Async<apt::APTRepositoriesResult> DqzClient::get_dqz_apt_repositories() const {
  return get<apt::APTRepositoriesResult>(path("nodes/localhost/apt/repositories"));
}

Async<identity::Upid> DqzClient::update_dqz_apt_database(UpdateAptDatabase options) const {
  return post<identity::Upid>(path("nodes/localhost/apt/update"), options);
}

Async<std::string> DqzClient::get_dqz_apt_changelog(std::string name, std::optional<std::string> version) const {
  return get<std::string>(path("nodes/localhost/apt/changelog"), {{"name", name}, {"version", version}});
}

Async<std::vector<BasicRealmInfo>> DqzClient::list_dqz_realms() const {
  return get<std::vector<BasicRealmInfo>>(path("access/domains"));
}

Async<CreateTokenResponse> DqzClient::create_dqz_token(std::string userid, std::string token_name,
                                                       DqzTokenCreateParams token) const {
  return post<CreateTokenResponse>(token_path(userid, token_name), token);
}

Async<void> DqzClient::delete_dqz_token(std::string userid, std::string token_name) const {
  return remove(token_path(userid, token_name));
}

Async<void> DqzClient::update_dqz_acl(DqzAclUpdateParams entry) const { return put(path("access/acl"), entry); }

Async<std::vector<DataStoreConfig>> DqzClient::list_dqz_datastores() const {
  return get<std::vector<DataStoreConfig>>(path("config/datastore"));
}

Async<std::vector<DataStoreStatusListItem>> DqzClient::get_dqz_datastore_usage() const {
  return get<std::vector<DataStoreStatusListItem>>(path("status/datastore-usage"));
}

Async<std::vector<NamespaceListItem>> DqzClient::list_dqz_namespaces(std::string store,
                                                                     std::optional<NamespacePath> parent,
                                                                     std::optional<std::uint64_t> max_depth) const {
  return get<std::vector<NamespaceListItem>>(path("admin/datastore/{}/namespace", store),
                                             {{"parent", parent}, {"max-depth", max_depth}});
}

Async<std::vector<TaskListItem>> DqzClient::list_dqz_node_tasks(std::optional<std::uint64_t> limit,
                                                                std::optional<std::int64_t> since) const {
  return get<std::vector<TaskListItem>>(path("nodes/localhost/tasks"), {{"limit", limit}, {"since", since}});
}

Async<client::DecodedApiResponse<std::vector<TaskLogLine>>> DqzClient::get_dqz_task_log(
    std::string upid, std::optional<bool> download, std::optional<std::uint64_t> limit,
    std::optional<std::uint64_t> start) const {
  return get<client::DecodedApiResponse<std::vector<TaskLogLine>>>(
      path("nodes/localhost/tasks/{}/log", upid), {{"download", download}, {"limit", limit}, {"start", start}});
}

Async<TaskStatus> DqzClient::get_dqz_task_status(std::string upid) const {
  return get<TaskStatus>(path("nodes/localhost/tasks/{}/status", upid));
}

Async<void> DqzClient::stop_dqz_task(std::string upid) const { return remove(path("nodes/localhost/tasks/{}", upid)); }

}  // namespace dqz
