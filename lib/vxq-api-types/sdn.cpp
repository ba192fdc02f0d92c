#include "vxq-api-types/sdn.hpp"

#include "schema/formats.hpp"
#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr IntegerSchema kVni{.minimum = 1, .maximum = 0xFFFFFF};
static constexpr RecordOptions kPending{.description =
                                            "Changes that have not yet been applied to the running configuration."};
static constexpr Schema kControllerId{StringSchema{.description = "Controller ID.", .min_length = 2, .max_length = 64}};

static constexpr Fields kZoneSettings{
    field<&SdnZonePending::advertise_subnets>(
        "Advertise IP prefixes (Type-5 routes) instead of MAC/IP pairs (Type-2\nroutes). EVPN zone only.",
        BooleanSchema{.default_value = false}),
    field<&SdnZonePending::bridge>("the bridge for which VLANs should be managed. VLAN & QinQ zone only."),
    field<&SdnZonePending::bridge_disable_mac_learning>("Disable auto mac learning. VLAN zone only.",
                                                        BooleanSchema{.default_value = false}),
    field<&SdnZonePending::controller>("ID of the controller for this zone. EVPN zone only."),
    field<&SdnZonePending::dhcp>("Name of DHCP server backend for this zone."),
    field<&SdnZonePending::disable_arp_nd_suppression>(
        "Suppress IPv4 ARP && IPv6 Neighbour Discovery messages. EVPN zone only.",
        BooleanSchema{.default_value = false}),
    field<&SdnZonePending::dns>("ID of the DNS server for this zone."),
    field<&SdnZonePending::dnszone>("Domain name for this zone."),
    field<&SdnZonePending::exitnodes>("List of VXQ Nodes that should act as exit node for this zone. EVPN zone\nonly."),
    field<&SdnZonePending::exitnodes_local_routing>(
        "Create routes on the exit nodes, so they can connect to EVPN guests.\nEVPN zone only.",
        BooleanSchema{.default_value = false}),
    field<&SdnZonePending::exitnodes_primary>("Force traffic through this exitnode first. EVPN zone only.",
                                              StringSchema{.format = &node_name_pattern}),
    field<&SdnZonePending::ipam>("ID of the IPAM for this zone."),
    field<&SdnZonePending::mac>("MAC address of the anycast router for this zone."),
    field<&SdnZonePending::mtu>("MTU of the zone, will be used for the created VNet bridges."),
    field<&SdnZonePending::nodes>("Nodes where this zone should be created."),
    field<&SdnZonePending::peers>("Comma-separated list of peers, that are part of the VXLAN zone. Usually\nthe IPs of "
                                  "the nodes. VXLAN zone only."),
    field<&SdnZonePending::reversedns>("ID of the reverse DNS server for this zone."),
    field<&SdnZonePending::rt_import>(
        "Route-Targets that should be imported into the VRF of this zone via BGP.\nEVPN zone only."),
    field<&SdnZonePending::secondary_controllers>("Additional controllers.", ArraySchema{.items = &kControllerId}),
    field<&SdnZonePending::tag>("Service-VLAN Tag (outer VLAN). QinQ zone only", IntegerSchema{.minimum = 0}),
    field<&SdnZonePending::vlan_protocol>("The VLAN protocol."),
    field<&SdnZonePending::vrf_vxlan>("VNI for the zone VRF. EVPN zone only.", kVni),
    field<&SdnZonePending::vxlan_port>(
        "UDP port that should be used for the VXLAN tunnel (default 4789). VXLAN\nzone only.",
        IntegerSchema{.default_value = 4789, .minimum = 1, .maximum = 65535})};
constinit const RecordOf<SdnZonePending> SdnZonePending::record{kZoneSettings, kPending};
static constexpr Fields kZone{kZoneSettings,
                              field<&SdnZone::digest>("Digest of the controller section."),
                              field<&SdnZone::pending>(),
                              field<&SdnZone::state>("The state of an SDN object."),
                              field<&SdnZone::type>("Only list SDN zones of specific type"),
                              field<&SdnZone::zone>("Name of the zone.")};
constinit const RecordOf<SdnZone> SdnZone::record{kZone};

static constexpr Fields kVnetSettings{
    field<&SdnVnetPending::alias>("Alias name of the VNet.", StringSchema{.max_length = 256}),
    field<&SdnVnetPending::isolate_ports>("Sets the isolated property for all interfaces on the bridge of this VNet.",
                                          BooleanSchema{.default_value = false}),
    field<&SdnVnetPending::tag>("VLAN Tag (for VLAN or QinQ zones) or VXLAN VNI (for VXLAN or EVPN zones).", kVni),
    field<&SdnVnetPending::vlanaware>("Allow VLANs to pass through this VNet.", BooleanSchema{.default_value = false}),
    field<&SdnVnetPending::zone>("Name of the zone this VNet belongs to.")};
constinit const RecordOf<SdnVnetPending> SdnVnetPending::record{kVnetSettings, kPending};
static constexpr Fields kVnet{kVnetSettings,
                              field<&SdnVnet::digest>("Digest of the VNet section."),
                              field<&SdnVnet::pending>(),
                              field<&SdnVnet::state>("The state of an SDN object."),
                              field<&SdnVnet::type>("Type of the VNet."),
                              field<&SdnVnet::vnet>("Name of the VNet.")};
constinit const RecordOf<SdnVnet> SdnVnet::record{kVnet};

static constexpr Fields kControllerSettings{
    field<&SdnControllerPending::asn>("The local ASN of the controller. BGP & EVPN only.",
                                      IntegerSchema{.minimum = 0, .maximum = 4294967295}),
    field<&SdnControllerPending::bgp_mode>(
        "Whether to use eBGP or iBGP. With auto, the BGP controller decides, or it is iBGP.",
        by_default<SdnControllerBgpMode>("auto")),
    field<&SdnControllerPending::bgp_multipath_as_relax>(
        "Consider different AS paths of equal length for multipath computation. BGP only.",
        BooleanSchema{.default_value = false}),
    field<&SdnControllerPending::ebgp>("Enable eBGP (remote-as external). BGP only.",
                                       BooleanSchema{.default_value = false}),
    field<&SdnControllerPending::ebgp_multihop>("Maximum number of hops for eBGP peers. Needs ebgp. BGP only."),
    field<&SdnControllerPending::isis_domain>("Name of the IS-IS domain. IS-IS only."),
    field<&SdnControllerPending::isis_ifaces>(
        "Comma-separated list of the interfaces where IS-IS is active. IS-IS only."),
    field<&SdnControllerPending::isis_net>("Network Entity title for this node in the IS-IS network. IS-IS only.",
                                           StringSchema{.format = &isis_net_pattern}),
    field<&SdnControllerPending::loopback>(
        "Name of the loopback or dummy interface that provides the router IP. BGP only."),
    field<&SdnControllerPending::node>("Node(s) where this controller is active."),
    field<&SdnControllerPending::nodes>("List of cluster node names."),
    field<&SdnControllerPending::peer_group_name>("Name of the peer group for this EVPN controller"),
    field<&SdnControllerPending::peers>("Comma-separated list of the peers IP addresses.")};
constinit const RecordOf<SdnControllerPending> SdnControllerPending::record{kControllerSettings, kPending};
static constexpr Fields kController{kControllerSettings,
                                    field<&SdnController::controller>("Name of the controller."),
                                    field<&SdnController::digest>("Digest of the controller section."),
                                    field<&SdnController::pending>(),
                                    field<&SdnController::state>("The state of an SDN object."),
                                    field<&SdnController::type>("Type of the controller.")};
constinit const RecordOf<SdnController> SdnController::record{kController};

static constexpr Schema kNexthop{StringSchema{.description = "the interface name or ip address of the next hop"}};
static constexpr Fields kZoneIpVrf{
    field<&SdnZoneIpVrf::ip>("The CIDR of the route table entry.", StringSchema{.format = verify_cidr}),
    field<&SdnZoneIpVrf::metric>("This route's metric."),
    field<&SdnZoneIpVrf::nexthops>("A list of nexthops for the route table entry.", ArraySchema{.items = &kNexthop}),
    field<&SdnZoneIpVrf::protocol>("The protocol where this route was learned from (e.g. BGP).")};
constinit const RecordOf<SdnZoneIpVrf> SdnZoneIpVrf::record{kZoneIpVrf};
static constexpr Fields kVnetMacVrf{
    field<&SdnVnetMacVrf::ip>("The IP address of the MAC VRF entry.", StringSchema{.format = verify_ip}),
    field<&SdnVnetMacVrf::mac>("The MAC address of the MAC VRF entry.", StringSchema{.format = &unicast_mac_pattern}),
    field<&SdnVnetMacVrf::nexthop>("The IP address of the nexthop.", StringSchema{.format = verify_ip})};
constinit const RecordOf<SdnVnetMacVrf> SdnVnetMacVrf::record{kVnetMacVrf};

static constexpr Fields kLockSdnConfig{field<&LockSdnConfig::allow_pending>()};
constinit const RecordOf<LockSdnConfig> LockSdnConfig::record{kLockSdnConfig};
constinit const RecordOf<UnlockSdnConfig> UnlockSdnConfig::record{
    members<&UnlockSdnConfig::force, &UnlockSdnConfig::lock_token>};
constinit const RecordOf<ReloadSdn> ReloadSdn::record{members<&ReloadSdn::lock_token, &ReloadSdn::release_lock>};

constinit const RecordOf<CreateSdnZone> CreateSdnZone::record{members<
    &CreateSdnZone::advertise_subnets, &CreateSdnZone::bridge, &CreateSdnZone::bridge_disable_mac_learning,
    &CreateSdnZone::controller, &CreateSdnZone::dhcp, &CreateSdnZone::disable_arp_nd_suppression, &CreateSdnZone::dns,
    &CreateSdnZone::dnszone, &CreateSdnZone::dp_id, &CreateSdnZone::exitnodes, &CreateSdnZone::exitnodes_local_routing,
    &CreateSdnZone::exitnodes_primary, &CreateSdnZone::fabric, &CreateSdnZone::ipam, &CreateSdnZone::lock_token,
    &CreateSdnZone::mac, &CreateSdnZone::mtu, &CreateSdnZone::nodes, &CreateSdnZone::peers, &CreateSdnZone::reversedns,
    &CreateSdnZone::rt_import, &CreateSdnZone::secondary_controllers, &CreateSdnZone::tag, &CreateSdnZone::type,
    &CreateSdnZone::vlan_protocol, &CreateSdnZone::vrf_vxlan, &CreateSdnZone::vxlan_port, &CreateSdnZone::zone>};
constinit const RecordOf<CreateSdnVnet> CreateSdnVnet::record{
    members<&CreateSdnVnet::alias, &CreateSdnVnet::isolate_ports, &CreateSdnVnet::lock_token, &CreateSdnVnet::tag,
            &CreateSdnVnet::type, &CreateSdnVnet::vlanaware, &CreateSdnVnet::vnet, &CreateSdnVnet::zone>};
constinit const RecordOf<CreateSdnController> CreateSdnController::record{
    members<&CreateSdnController::asn, &CreateSdnController::bgp_mode,
            &CreateSdnController::bgp_multipath_as_path_relax, &CreateSdnController::controller,
            &CreateSdnController::ebgp, &CreateSdnController::ebgp_multihop, &CreateSdnController::fabric,
            &CreateSdnController::isis_domain, &CreateSdnController::isis_ifaces, &CreateSdnController::isis_net,
            &CreateSdnController::lock_token, &CreateSdnController::loopback, &CreateSdnController::node,
            &CreateSdnController::nodes, &CreateSdnController::peer_group_name, &CreateSdnController::peers,
            &CreateSdnController::route_map_in, &CreateSdnController::route_map_out, &CreateSdnController::type>};
