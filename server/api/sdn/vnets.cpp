/*
 * Lists the VNets of the clusters that the caller may see, and creates one VNet on several
 * clusters at once. A listing runs through list_on_clusters within the request. A creation only
 * prepares one edit per requested remote; start_sdn_transaction hands these to a worker task and
 * the caller gets its identifier. The edits receive their client and lock token when the
 * transaction runs them.
 */
#include "logging/log.hpp"
#include "server/api/sdn/create.hpp"
#include "server/api/sdn/lists.hpp"
#include "server/api/sdn/sdn.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

Async<std::vector<OnCluster<vxq::SdnVnet>>> list_vnets(ListOnClusters wanted, RpcEnvironment env) {
  return list_on_clusters<vxq::SdnVnet>("vnets", wanted.remotes, std::move(env), [=](const vxq::VxqClient& cluster) {
    return cluster(vxq::list_sdn_vnets, wanted.pending, wanted.running);
  });
}

struct CreateVnetRemote {
  std::string remote, zone;

  static constexpr RecordOptions options{.description =
                                             "Describes the remote-specific information for creating a new vnet."};
  static constexpr auto fields() {
    return Fields{field<&CreateVnetRemote::remote>(zek_config::Remote::kId),
                  field<&CreateVnetRemote::zone>(vxq::kSdnId)};
  }
};

// Name and tag are common to the whole request, only the zone differs: with tag 100, vnet "v1" and
// the remotes a/z1 and b/z2, both clusters get "v1" with tag 100, in z1 on a and in z2 on b.
struct CreateVnet {
  std::vector<CreateVnetRemote> remotes;
  std::optional<std::uint32_t> tag;
  std::string vnet;

  static constexpr auto fields() {
    return Fields{field<&CreateVnet::remotes>("List of remotes with the zone in which the VNet should get created."),
                  field<&CreateVnet::tag>(kVxlanId), field<&CreateVnet::vnet>(vxq::kSdnId)};
  }
};

identity::Upid create_vnet(CreateVnet parameters, RpcEnvironment env) {
  std::vector<server::SdnEdit> edits;
  // The edits outlive this function, as the worker task runs them, so the lambda captures by copy;
  // references to `parameters` would dangle. An empty list still starts a task, with no edits.
  for (const auto& [remote, zone] : parameters.remotes)
    edits.push_back(
        {remote,
         [=, tag = parameters.tag, vnet = parameters.vnet](const vxq::VxqClient& cluster, const std::string& lock) {
           logging::info("creating vnet {} on remote {}", vnet, remote);
           return cluster(
               vxq::create_sdn_vnet,
               {.lock_token = lock, .tag = tag, .type = vxq::SdnVnetType("vnet"), .vnet = vnet, .zone = zone});
         }});
  return start_sdn_transaction("create_vnet", std::move(edits), env);
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_vnets>(
    {.description = "Query VNets of VXQ remotes with optional filtering options",
     .access = &anybody,
     .access_description = "The user needs to have at least the `Resource.Audit` privilege under `/resource`.\n"
                           "Only vnets from remotes for which the user has `Resource.Audit` on "
                           "`/resource/{remote_name}`\nwill be included in the returned list."});
static constexpr ApiMethod kCreate = api_method<create_vnet>({.description = "Create a VNet across multiple remotes"});

constinit const Router sdn_vnets{.get = &kList, .post = &kCreate};

}  // namespace api
