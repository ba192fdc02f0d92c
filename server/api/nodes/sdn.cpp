// What a node of a cluster knows of its EVPN networks. This is never the console's own host: below its nodes, too, the
// parameter `remote` names the cluster.
#include "vxq-client/sdn.hpp"

#include "client/client_error.hpp"
#include "server/api/nodes/nodes.hpp"
#include "server/api/remote_method.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

struct InZone : InNode {
  std::string zone;

  static constexpr auto fields() { return Fields{InNode::fields(), field<&InZone::zone>(vxq::kSdnId)}; }
};

struct InVnet : InNode {
  std::string vnet;

  static constexpr auto fields() { return Fields{InNode::fields(), field<&InVnet::vnet>(vxq::kSdnId)}; }
};

// Clusters of older versions don't know these calls.
template <class T>
Async<T> require_support(Async<T> answer, std::string remote, std::string_view call) {
  try {
    co_return co_await std::move(answer);
  } catch (const client::ClientError& error) {
    if (error.kind != client::ClientError::Api || error.api_status != 501) throw;
    throw Error("remote {} does not support the {} API call, please upgrade to the newest version!", remote, call);
  }
}

}  // namespace

static constexpr auto kZoneBranches = branches({
    {"ip-vrf", &remote_get<"Get the IP-VRF for an EVPN zone for a node on a given remote", superuser,
                           [](const VxqClient& cluster, InZone at) {
                             return require_support(cluster(vxq::get_sdn_zone_ip_vrf, at.node, at.zone), at.remote,
                                                    "zone ip-vrf");
                           }>},
});
static constexpr auto kVnetBranches = branches({
    {"mac-vrf", &remote_get<"Get the MAC-VRF for an EVPN vnet for a node on a given remote", superuser,
                            [](const VxqClient& cluster, InVnet at) {
                              return require_support(cluster(vxq::get_sdn_vnet_mac_vrf, at.node, at.vnet), at.remote,
                                                     "vnet mac-vrf");
                            }>},
});

static constexpr Router kZones{.match_all = {"zone", &index_of<kZoneBranches>}},
    kVnets{.match_all = {"vnet", &index_of<kVnetBranches>}};
static constexpr auto kBranches = branches({{"vnets", &kVnets}, {"zones", &kZones}});

constinit const Router node_sdn = index_of<kBranches>;

}  // namespace api
