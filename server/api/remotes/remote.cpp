// The remotes that the console manages. No answer holds a secret.
#include "access-control/user_info.hpp"
#include "server/api/entries.hpp"
#include "server/api/remotes/changes.hpp"
#include "server/api/remotes/new_remote.hpp"
#include "server/api/remotes/remotes.hpp"
#include "server/api/returning.hpp"
#include "server/api/rrddata.hpp"
#include "server/remotes/connections.hpp"
#include "vxq-client/cluster.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using zek_config::NodeUrl, zek_config::Remote, zek_config::Remotes;

struct ProbeCertificate {
  std::string id, node;

  static constexpr auto fields() {
    return Fields{field<&ProbeCertificate::id>(zek_config::Remote::kId),
                  field<&ProbeCertificate::node>("Hostname of the configured node to probe.")};
  }
};

const Remote& find_remote(const Remotes& remotes, std::string_view id) {
  const Remote* found = remotes.find(id);
  if (!found) throw Error::http(404, "no such node '{}'", id);
  return *found;
}

struct RemoteEntries {
  using Entry = Remote;
  static constexpr auto& file = zek_config::remotes_file;
};

std::vector<Remote> list_remotes(NoParameters, RpcEnvironment env) {
  if (!env.auth_id()) throw Error("no authid available");
  const auto users = access_control::CachedUserInfo::load();
  const auto may_see = [&](std::initializer_list<std::string_view> path) {
    return users->lookup_privs(*env.auth_id(), path) != 0;
  };
  const bool sees_all = may_see({"resource"});
  auto visible =
      list_entries<RemoteEntries>(env, [&](const std::string& id) { return sees_all || may_see({"resource", id}); });
  for (Remote& remote : visible) remote.token.clear();
  return visible;
}

Remote get_remote_config(RemoteId parameters, RpcEnvironment) {
  Remote remote = find_remote(zek_config::remotes_config().value, parameters.id);
  remote.token.clear();
  return remote;
}

Async<vxq::VersionResponse> get_version(RemoteId parameters, RpcEnvironment) {
  const auto remotes = zek_config::cached_remotes_config();
  // Both kinds of remote answer this call alike.
  co_return co_await vxq::VxqClient(server::connect_to_remote(find_remote(*remotes, parameters.id)))(vxq::get_version);
}

// Only hosts of the configuration can be asked for, and what is pinned for them neither counts nor changes.
Async<TlsProbeOutcome> probe_node(ProbeCertificate parameters, RpcEnvironment) {
  const auto remotes = zek_config::cached_remotes_config();
  const Remote& remote = find_remote(*remotes, parameters.id);
  if (std::ranges::none_of(remote.nodes, [&](const NodeUrl& node) { return node.hostname == parameters.node; }))
    throw Error::http(404, "node {} not configured for remote {}", parameters.node, parameters.id);
  co_return co_await probe_certificate(server::kind_of(remote), {.host = parameters.node});
}

constexpr Permission kMayAuditEntry = privilege("resource/{id}", access_control::kResourceAudit);
constexpr Permission kMayModifyEntry = privilege("resource/{id}", access_control::kResourceModify);
constexpr Permission kMayModifyEntries = privilege("resource", access_control::kResourceModify);

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_remotes>({.description = "List all the remotes this instance is managing.",
                              .access = &anybody,
                              .access_description = "Returns the resources the user has access to."});
static constexpr ApiMethod kAdd = api_method<add_remote>(
    {.description = "Add a remote to those that this instance manages.", .access = &kMayModifyEntries});
static constexpr ApiMethod kUpdate =
    api_method<update_remote>({.description = "Change how a remote is reached.", .access = &kMayModifyEntry});
static constexpr ApiMethod kRemove = api_method<remove_remote>(
    {.description = "Remove a remote that this instance is managing.", .access = &kMayModifyEntries});

static constexpr ApiMethod kConfig =
    api_method<get_remote_config>({.description = "Get the Remote Configuration", .access = &kMayAuditEntry});
static constexpr ApiMethod kVersion =
    api_method<get_version>({.description = "Query the remote's version.", .access = &kMayAuditEntry});
static constexpr ApiMethod kProbe =
    returning(kTlsProbeOutcome,
              api_method<probe_node>(
                  {.description =
                       "Re-probe a configured node's TLS certificate without using the pinned fingerprint.\n\nClients "
                       "notice a rotated certificate with this. The pin never changes here, but only with an update of "
                       "the remote's nodes, after the user has confirmed it.",
                   .access = &kMayAuditEntry}));

static constexpr auto kBranches = branches({{"config", &on_get<kConfig>},
                                            {"probe-certificate", &on_post<kProbe>},
                                            {"rrddata", &remote_rrddata},
                                            {"version", &on_get<kVersion>}});
static constexpr Router kRemote{
    .get = &branch_index<kBranches>, .put = &kUpdate, .del = &kRemove, .branches = kBranches};

constinit const Router remote{.get = &kList, .post = &kAdd, .match_all = {"id", &kRemote}};

}  // namespace api
