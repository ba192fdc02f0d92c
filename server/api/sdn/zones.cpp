/*
 * Lists the EVPN and other zones of the clusters that the caller may see, and creates an EVPN zone
 * on several clusters at once. Listing adds a type filter to the shared ones and goes through
 * list_on_clusters. Creating builds the request for each remote up front and wraps it in an edit;
 * start_sdn_transaction runs the edits in a worker task and returns its identifier. The lock token
 * is filled in last, when an edit runs.
 */
#include "server/api/sdn/create.hpp"
#include "server/api/sdn/lists.hpp"
#include "server/api/sdn/sdn.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct ListZones : ListOnClusters {
  std::optional<vxq::ListZonesType> ty;

  static constexpr auto fields() {
    return Fields{ListOnClusters::fields(), field<&ListZones::ty>("Only list SDN zones of specific type")};
  }
};

Async<std::vector<OnCluster<vxq::SdnZone>>> list_zones(ListZones wanted, RpcEnvironment env) {
  return list_on_clusters<vxq::SdnZone>("zones", wanted.remotes, std::move(env), [=](const vxq::VxqClient& cluster) {
    return cluster(vxq::list_sdn_zones, wanted.pending, wanted.running, wanted.ty);
  });
}

struct CreateZoneRemote {
  std::string controller, remote;

  static constexpr RecordOptions options{.description =
                                             "Describes the remote-specific information for creating a new zone."};
  static constexpr auto fields() {
    return Fields{field<&CreateZoneRemote::controller>("The name for an SDN controller.",
                                                       StringSchema{.format = vxq::verify_sdn_controller_id}),
                  field<&CreateZoneRemote::remote>(zek_config::Remote::kId)};
  }
};

// Zone name and `vrf_vxlan` are the same everywhere, while each remote names its own controller:
// zone "z" with c1 on a and c2 on b gives two edits that differ in the controller and the target.
struct CreateZone {
  std::vector<CreateZoneRemote> remotes;
  std::optional<std::uint32_t> vrf_vxlan;
  std::string zone;

  static constexpr auto fields() {
    return Fields{field<&CreateZone::remotes>("List of remotes with their controller where zone should get created."),
                  field<&CreateZone::vrf_vxlan>(kVxlanId), field<&CreateZone::zone>(vxq::kSdnId)};
  }
};

identity::Upid create_zone(CreateZone parameters, RpcEnvironment env) {
  std::vector<server::SdnEdit> edits;
  for (const auto& [controller, remote] : parameters.remotes) {
    // The type is fixed, so this method makes no other kind of zone, whatever types the list can
    // filter by. `lock_token` stays unset here because no lock is known yet.
    const vxq::CreateSdnZone zone{.controller = controller,
                                  .type = vxq::ListZonesType("evpn"),
                                  .vrf_vxlan = parameters.vrf_vxlan,
                                  .zone = parameters.zone};
    edits.push_back({remote, [zone](const vxq::VxqClient& cluster, const std::string& lock) {
                       // The captured zone is const within the lambda, so the token goes into a
                       // copy. The captured request stays without a token, and a second run of the
                       // edit would start from it with the new lock.
                       vxq::CreateSdnZone locked = zone;
                       locked.lock_token = lock;
                       return cluster(vxq::create_sdn_zone, locked);
                     }});
  }
  return start_sdn_transaction("create_zone", std::move(edits), env);
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_zones>(
    {.description = "Query zones of remotes with optional filtering options",
     .access = &anybody,
     .access_description = "The user needs to have at least the `Resource.Audit` privilege under `/resource`.\n"
                           "Only zones from remotes for which the user has `Resource.Audit` on "
                           "`/resource/{remote_name}`\nwill be included in the returned list."});
static constexpr ApiMethod kCreate = api_method<create_zone>({.description = "Create a zone across multiple remotes"});

constinit const Router sdn_zones{.get = &kList, .post = &kCreate};

}  // namespace api
