// The hypervisor clusters, each as a whole.
#include "server/api/remote_method.hpp"
#include "server/api/vxq/vxq.hpp"
#include "server/remotes/resources/convert.hpp"
#include "server/remotes/updates/summary.hpp"
#include "vxq-client/cluster.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

// A question that one node answers for itself.
struct AtEndpoint : InRemote {
  std::optional<std::string> target_endpoint;

  static constexpr auto fields() {
    return Fields{InRemote::fields(),
                  field<&AtEndpoint::target_endpoint>("The target endpoint to use for the connection.")};
  }
};

struct ListResources : InRemote {
  std::optional<vxq::ClusterResourceKind> kind;

  static constexpr auto fields() { return Fields{InRemote::fields(), field<&ListResources::kind>("Resource type.")}; }
};

std::vector<InRemote> list_clusters(NoParameters, RpcEnvironment) {
  std::vector<InRemote> clusters;
  for (auto& remote : zek_config::configured_remotes(zek::RemoteType::vxq)) clusters.push_back({std::move(remote.id)});
  return clusters;
}

Async<std::vector<zek::VxqResource>> list_resources(ListResources parameters, RpcEnvironment env) {
  check_list_access(env, parameters.remote);
  const VxqClient cluster = server::connect_to_cluster(parameters.remote);
  std::vector<zek::VxqResource> resources;
  auto keep = [&]<class Kind>(Kind& resource) {
    if constexpr (std::constructible_from<zek::VxqResource, Kind> && !std::same_as<Kind, zek::VxqNetworkResource>)
      resources.push_back(std::move(resource));
  };
  for (auto& entry : co_await cluster(vxq::list_cluster_resources, parameters.kind))
    if (auto resource = server::convert_cluster_resource(parameters.remote, std::move(entry)))
      std::visit(keep, *resource);
  co_return resources;
}

zek::RemoteUpdateSummary get_updates(InRemote at, RpcEnvironment) {
  const auto remotes = zek_config::cached_remotes_config();
  const zek_config::Remote* remote = remotes->find(at.remote);
  if (!remote) throw Error("no such remote '{}'", at.remote);
  return server::remote_updates::read_cached_update_summary({*remote}).remotes.at(at.remote);
}

}  // namespace

static constexpr ApiMethod kList =
    api_method<list_clusters>({.description = "Return the list of VXQ remotes", .access = &superuser});

static constexpr ApiMethod kListResources =
    api_method<list_resources>({.description = "Query the cluster's resources.", .access = &kMayAuditRemote});
static constexpr ApiMethod kGetUpdates = api_method<get_updates>(
    {.description = "Return the cached update information about a remote.", .access = &kMayAuditRemote});

static constexpr auto kBranches = branches({
    {"cluster-nextid",
     &remote_get<"Get the next free VMID on the (target) cluster, e.g. to prefill a migration target VMID.",
                 kMayAuditRemote, hand_on<vxq::get_next_free_vmid, AtEndpoint>>},
    {"cluster-status",
     &remote_get<"Query the cluster nodes status.", kMayAuditRemote, hand_on<vxq::get_cluster_status, AtEndpoint>>},
    {"firewall", &cluster_firewall},
    {"lxc", &containers},
    {"nodes", &cluster_nodes},
    {"options",
     &remote_get<"Return the remote's cluster options.", kMayAuditRemote, hand_on<vxq::get_cluster_options>>},
    {"qemu", &virtual_machines},
    {"resources", &on_get<kListResources>},
    {"tasks", &cluster_tasks},
    {"updates", &on_get<kGetUpdates>},
});

constinit const Router cluster_remotes{.get = &kList, .match_all = {"remote", &index_of<kBranches>}};

}  // namespace api
