#include "server/api/remotes/new_remote.hpp"

#include "dqz-client/access.hpp"
#include "server/api/nodes/host.hpp"
#include "server/api/returning.hpp"
#include "server/remotes/connections.hpp"
#include "vxq-client/cluster.hpp"
#include "vxq-client/nodes.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using zek_config::NodeUrl, zek_config::Remote, zek_config::RemoteType;

struct NewHost {
  std::string hostname;
  std::optional<std::string> fingerprint;

  static constexpr auto fields() {
    return Fields{field<&NewHost::hostname>("Hostname (with optional port) of the target remote",
                                            StringSchema{.format = &zek::host_pattern}),
                  field<&NewHost::fingerprint>("Fingerprint of the target remote.")};
  }
};

struct ScanHost : NewHost {
  identity::Authid authid;
  std::string token;

  static constexpr auto fields() {
    return Fields{NewHost::fields(), field<&ScanHost::authid>("Authentication ID"),
                  field<&ScanHost::token>("The token secret or the user password.").secret()};
  }
};

Remote remote_at(RemoteType type, NewHost host) {
  Remote remote{.type = type, .authid = identity::Authid::parse("root@pam")};
  remote.nodes.push_back({NodeUrl{std::move(host.hostname), std::move(host.fingerprint)}});
  return remote;
}

Remote remote_with_login(RemoteType type, const ScanHost& host) {
  Remote remote = remote_at(type, host);
  remote.authid = host.authid;
  remote.token = host.token;
  return remote;
}

template <RemoteType type>
Async<TlsProbeOutcome> probe(NewHost host, RpcEnvironment) {
  client::NodeAddress node{.host = host.hostname};
  if (host.fingerprint) node.fingerprint = http::Fingerprint::parse(*host.fingerprint);
  return probe_certificate(type == RemoteType::vxq ? client::kVxq : client::kDqz, std::move(node));
}

// Both kinds of remote tell their realms to anybody.
Async<std::vector<vxq::ListRealm>> list_cluster_realms(NewHost host, RpcEnvironment) {
  const vxq::VxqClient cluster(server::connect_to_endpoint(remote_at(RemoteType::vxq, std::move(host))));
  co_return co_await cluster(vxq::list_access_domains);
}

Async<std::vector<dqz::BasicRealmInfo>> list_server_realms(NewHost host, RpcEnvironment) {
  const dqz::DqzClient server(server::connect_to_endpoint(remote_at(RemoteType::dqz, std::move(host))));
  co_return co_await server(dqz::list_dqz_realms);
}

Async<std::shared_ptr<client::ApiClient>> log_in(const Remote& remote) {
  try {
    auto node = co_await server::login_remote(remote);
    if (remote.authid.is_token()) co_await vxq::VxqClient(node)(vxq::get_version);  // both kinds of remote know it
    co_return node;
  } catch (const Error& error) {
    throw Error("could not login: {}", error.message());
  }
}

// A node is pinned to the certificate that it shows, unless everybody trusts that; to the one that its cluster knows if
// it doesn't answer.
Async<PropertyString<NodeUrl>> find_certificate(vxq::ClusterNodeIndexResponse node) {
  NodeUrl found{.hostname = node.node};
  try {
    const auto outcome = co_await probe_certificate(client::kVxq, {.host = node.node});
    if (const auto* untrusted = std::get_if<keys::CertificateInfo>(&outcome))
      found.fingerprint = untrusted->fingerprint;
  } catch (const Error&) {
    found.fingerprint = node.ssl_fingerprint;
  }
  co_return PropertyString<NodeUrl>{std::move(found)};
}

Async<std::string> find_name(const vxq::VxqClient& cluster) {
  try {
    const auto info = co_await cluster(vxq::get_cluster_join_info, {});
    co_return info.totem.at("cluster_name").get<std::string>();
  } catch (const std::exception&) {  // a single node has none
    co_return "";
  }
}

Async<Remote> scan_vxq_host(ScanHost host, RpcEnvironment) {
  Remote remote = remote_with_login(RemoteType::vxq, host);
  const vxq::VxqClient cluster(co_await log_in(remote));

  const auto nodes = co_await server::list_cluster_node_entries(cluster);
  if (nodes.empty()) throw Error("no node list returned");
  remote.nodes.clear();
  for (auto& node : co_await async::on_all(nodes, find_certificate)) remote.nodes.push_back(std::move(node).value());

  remote.id = co_await find_name(cluster);
  if (remote.id.empty()) remote.id = remote.nodes.front().hostname;
  co_return remote;
}

Async<Remote> scan_dqz_host(ScanHost host, RpcEnvironment) {
  Remote remote = remote_with_login(RemoteType::dqz, host);
  co_await log_in(remote);
  remote.id = host.hostname;
  co_return remote;
}

}  // namespace

Async<TlsProbeOutcome> probe_certificate(client::RemoteKind kind, client::NodeAddress node) {
  const auto untrusted = co_await client::probe_tls_certificate(kind, std::move(node));
  if (!untrusted) co_return NoData();
  co_return keys::certificate_info_from_pem("", *untrusted);
}

static constexpr MethodOptions kProbing{
    .description =
        "Probe the hosts TLS certificate.\n\nIf the certificate is not trusted with the given parameters, "
        "returns the certificate\ninformation.",
    .access = &kMayModifyAll};
static constexpr ApiMethod kProbeCluster = returning(kTlsProbeOutcome, api_method<probe<RemoteType::vxq>>(kProbing));
static constexpr ApiMethod kProbeServer = returning(kTlsProbeOutcome, api_method<probe<RemoteType::dqz>>(kProbing));
static constexpr ApiMethod kScanCluster = api_method<scan_vxq_host>(
    {.description = "Scans the given connection info for vxq cluster information.\n\nChecks login using the provided "
                    "credentials.",
     .access = &kMayModifyAll});
static constexpr ApiMethod kScanServer = api_method<scan_dqz_host>(
    {.description = "Scans the given connection info for dqz host information.\n\nChecks login using the provided "
                    "credentials.",
     .access = &kMayModifyAll});
static constexpr ApiMethod kClusterRealms = api_method<list_cluster_realms>(
    {.description = "List available authentication realms of a VXQ remote.", .access = &kMayModifyAll});
static constexpr ApiMethod kServerRealms = api_method<list_server_realms>(
    {.description = "List available authentication realms of a DQZ remote.", .access = &kMayModifyAll});

constinit const Router probe_cluster{.post = &kProbeCluster}, scan_cluster{.post = &kScanCluster},
    realms_of_cluster{.get = &kClusterRealms};
constinit const Router probe_backup_server{.post = &kProbeServer}, scan_backup_server{.post = &kScanServer},
    realms_of_backup_server{.get = &kServerRealms};

}  // namespace api
