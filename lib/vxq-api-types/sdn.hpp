// Software-defined networks of hypervisor clusters. Whoever changes them holds a lock, named by its token.
#pragma once
#include "vxq-api-types/enumerations.hpp"
#include "vxq-api-types/formats.hpp"

namespace vxq {

inline constexpr schema::StringSchema kSdnId{.description = "The name for an SDN object (zone / vnet / fabric).",
                                             .format = verify_sdn_id};

// Each object that is listed has the settings that hold, and may have those that wait to be applied.
struct SdnZonePending {
  std::optional<bool> advertise_subnets;
  std::optional<std::string> bridge;
  std::optional<bool> bridge_disable_mac_learning;
  std::optional<std::string> controller;
  std::optional<SdnZoneDhcp> dhcp;
  std::optional<bool> disable_arp_nd_suppression;
  std::optional<std::string> dns, dnszone, exitnodes;
  std::optional<bool> exitnodes_local_routing;
  std::optional<std::string> exitnodes_primary, ipam, mac;
  std::optional<std::int64_t> mtu;
  std::optional<std::string> nodes, peers, reversedns, rt_import;
  std::optional<std::vector<std::string>> secondary_controllers;
  std::optional<std::uint64_t> tag;
  std::optional<NetworkInterfaceVlanProtocol> vlan_protocol;
  std::optional<std::uint32_t> vrf_vxlan, vxlan_port;

  static const schema::RecordOf<SdnZonePending> record;
};
struct SdnZone : SdnZonePending {
  std::optional<std::string> digest;
  std::optional<SdnZonePending> pending;
  std::optional<SdnObjectState> state;
  ListZonesType type;
  std::string zone;

  static const schema::RecordOf<SdnZone> record;
};

struct SdnVnetPending {
  std::optional<std::string> alias;
  std::optional<bool> isolate_ports;
  std::optional<std::uint32_t> tag;
  std::optional<bool> vlanaware;
  std::optional<std::string> zone;

  static const schema::RecordOf<SdnVnetPending> record;
};
struct SdnVnet : SdnVnetPending {
  std::optional<std::string> digest;
  std::optional<SdnVnetPending> pending;
  std::optional<SdnObjectState> state;
  SdnVnetType type;
  std::string vnet;

  static const schema::RecordOf<SdnVnet> record;
};

struct SdnControllerPending {
  std::optional<std::uint32_t> asn;
  std::optional<SdnControllerBgpMode> bgp_mode;
  std::optional<bool> bgp_multipath_as_relax, ebgp;
  std::optional<std::int64_t> ebgp_multihop;
  std::optional<std::string> isis_domain, isis_ifaces, isis_net, loopback, node, nodes, peer_group_name, peers;

  static const schema::RecordOf<SdnControllerPending> record;
};
struct SdnController : SdnControllerPending {
  std::string controller;
  std::optional<std::string> digest;
  std::optional<SdnControllerPending> pending;
  std::optional<SdnObjectState> state;
  ListControllersType type;

  static const schema::RecordOf<SdnController> record;
};

// What a node knows of an EVPN zone, and of a network in it.
struct SdnZoneIpVrf {
  std::string ip;
  std::int64_t metric;
  std::vector<std::string> nexthops;
  std::string protocol;

  static const schema::RecordOf<SdnZoneIpVrf> record;
};
struct SdnVnetMacVrf {
  std::string ip, mac, nexthop;

  static const schema::RecordOf<SdnVnetMacVrf> record;
};

// The lock.
struct LockSdnConfig {
  std::optional<bool> allow_pending;

  static const schema::RecordOf<LockSdnConfig> record;
};
struct UnlockSdnConfig {
  std::optional<bool> force;
  std::optional<std::string> lock_token;

  static const schema::RecordOf<UnlockSdnConfig> record;
};
struct ReloadSdn {
  std::optional<std::string> lock_token;
  std::optional<bool> release_lock;

  static const schema::RecordOf<ReloadSdn> record;
};

// New objects.
struct CreateSdnZone {
  std::optional<bool> advertise_subnets;
  std::optional<std::string> bridge;
  std::optional<bool> bridge_disable_mac_learning;
  std::optional<std::string> controller;
  std::optional<SdnZoneDhcp> dhcp;
  std::optional<bool> disable_arp_nd_suppression;
  std::optional<std::string> dns, dnszone;
  std::optional<std::int64_t> dp_id;
  std::optional<std::vector<std::string>> exitnodes;
  std::optional<bool> exitnodes_local_routing;
  std::optional<std::string> exitnodes_primary, fabric, ipam, lock_token, mac;
  std::optional<std::int64_t> mtu;
  std::optional<std::vector<std::string>> nodes, peers;
  std::optional<std::string> reversedns;
  std::optional<std::vector<std::string>> rt_import, secondary_controllers;
  std::optional<std::uint64_t> tag;
  ListZonesType type;
  std::optional<NetworkInterfaceVlanProtocol> vlan_protocol;
  std::optional<std::uint32_t> vrf_vxlan, vxlan_port;
  std::string zone;

  static const schema::RecordOf<CreateSdnZone> record;
};
struct CreateSdnVnet {
  std::optional<std::string> alias;
  std::optional<bool> isolate_ports;
  std::optional<std::string> lock_token;
  std::optional<std::uint32_t> tag;
  std::optional<SdnVnetType> type;
  std::optional<bool> vlanaware;
  std::string vnet, zone;

  static const schema::RecordOf<CreateSdnVnet> record;
};
struct CreateSdnController {
  std::optional<std::uint32_t> asn;
  std::optional<SdnControllerBgpMode> bgp_mode;
  std::optional<bool> bgp_multipath_as_path_relax;
  std::string controller;
  std::optional<bool> ebgp;
  std::optional<std::int64_t> ebgp_multihop;
  std::optional<std::string> fabric, isis_domain;
  std::optional<std::vector<std::string>> isis_ifaces;
  std::optional<std::string> isis_net, lock_token, loopback, node;
  std::optional<std::vector<std::string>> nodes;
  std::optional<std::string> peer_group_name;
  std::optional<std::vector<std::string>> peers;
  std::optional<std::string> route_map_in, route_map_out;
  ListControllersType type;

  static const schema::RecordOf<CreateSdnController> record;
};

}  // namespace vxq
