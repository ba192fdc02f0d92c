#include "vxq-api-types/sdn.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kUnlockSdnConfig{field<&UnlockSdnConfig::force>("force"),
                                         field<&UnlockSdnConfig::lock_token>("lock-token")};
constinit const RecordOf<UnlockSdnConfig> UnlockSdnConfig::record{"UnlockSdnConfig", "", kUnlockSdnConfig};

static constexpr Fields kReloadSdn{field<&ReloadSdn::lock_token>("lock-token"),
                                   field<&ReloadSdn::release_lock>("release-lock")};
constinit const RecordOf<ReloadSdn> ReloadSdn::record{"ReloadSdn", "", kReloadSdn};

static constexpr Fields kCreateSdnController{
    field<&CreateSdnController::asn>("asn"),
    field<&CreateSdnController::bgp_mode>("bgp-mode"),
    field<&CreateSdnController::bgp_multipath_as_path_relax>("bgp-multipath-as-path-relax"),
    field<&CreateSdnController::controller>("controller"),
    field<&CreateSdnController::ebgp>("ebgp"),
    field<&CreateSdnController::ebgp_multihop>("ebgp-multihop"),
    field<&CreateSdnController::fabric>("fabric"),
    field<&CreateSdnController::isis_domain>("isis-domain"),
    field<&CreateSdnController::isis_ifaces>("isis-ifaces"),
    field<&CreateSdnController::isis_net>("isis-net"),
    field<&CreateSdnController::lock_token>("lock-token"),
    field<&CreateSdnController::loopback>("loopback"),
    field<&CreateSdnController::node>("node"),
    field<&CreateSdnController::nodes>("nodes"),
    field<&CreateSdnController::peer_group_name>("peer-group-name"),
    field<&CreateSdnController::peers>("peers"),
    field<&CreateSdnController::route_map_in>("route-map-in"),
    field<&CreateSdnController::route_map_out>("route-map-out"),
    field<&CreateSdnController::type>("type")};
constinit const RecordOf<CreateSdnController> CreateSdnController::record{"CreateSdnController", "",
                                                                          kCreateSdnController};
