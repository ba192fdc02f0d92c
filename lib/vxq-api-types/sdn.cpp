#include "vxq-api-types/sdn.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kUnlockSdnConfig{field<&UnlockSdnConfig::force>(),
                                         field<&UnlockSdnConfig::lock_token>().named("lock-token")};
constinit const RecordOf<UnlockSdnConfig> UnlockSdnConfig::record{kUnlockSdnConfig};

static constexpr Fields kReloadSdn{field<&ReloadSdn::lock_token>().named("lock-token"),
                                   field<&ReloadSdn::release_lock>().named("release-lock")};
constinit const RecordOf<ReloadSdn> ReloadSdn::record{kReloadSdn};

static constexpr Fields kCreateSdnController{
    field<&CreateSdnController::asn>(),
    field<&CreateSdnController::bgp_mode>().named("bgp-mode"),
    field<&CreateSdnController::bgp_multipath_as_path_relax>().named("bgp-multipath-as-path-relax"),
    members<&CreateSdnController::controller, &CreateSdnController::ebgp>,
    field<&CreateSdnController::ebgp_multihop>().named("ebgp-multihop"),
    field<&CreateSdnController::fabric>(),
    field<&CreateSdnController::isis_domain>().named("isis-domain"),
    field<&CreateSdnController::isis_ifaces>().named("isis-ifaces"),
    field<&CreateSdnController::isis_net>().named("isis-net"),
    field<&CreateSdnController::lock_token>().named("lock-token"),
    members<&CreateSdnController::loopback, &CreateSdnController::node, &CreateSdnController::nodes>,
    field<&CreateSdnController::peer_group_name>().named("peer-group-name"),
    field<&CreateSdnController::peers>(),
    field<&CreateSdnController::route_map_in>().named("route-map-in"),
    field<&CreateSdnController::route_map_out>().named("route-map-out"),
    field<&CreateSdnController::type>()};
constinit const RecordOf<CreateSdnController> CreateSdnController::record{kCreateSdnController};
