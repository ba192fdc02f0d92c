// Networks of a hypervisor cluster's nodes.
#pragma once
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// Only iface and type are not optional. Elsewhere an empty optional means that nothing was stated,
// which is not the same as false, 0 or an empty text.
struct NetworkInterface {
  std::optional<bool> active;
  std::optional<std::string> address, address6;
  std::optional<bool> autostart;
  std::optional<std::string> bond_primary;
  std::optional<NetworkInterfaceBondMode> bond_mode;
  std::optional<NetworkInterfaceBondXmitHashPolicy> bond_xmit_hash_policy;
  std::optional<std::int64_t> bridge_access;
  std::optional<bool> bridge_arp_nd_suppress, bridge_learning, bridge_multicast_flood, bridge_unicast_flood;
  // Each holds a whole list in one string. For bridge_vids, '2 4 100-200' stands for 103 VLANs: 2,
  // 4 and the 101 from 100 to 200.
  std::optional<std::string> bridge_ports, bridge_vids;
  std::optional<bool> bridge_vlan_aware;
  std::optional<std::string> cidr, cidr6, comments, comments6;
  std::optional<bool> exists;
  std::optional<std::vector<NetworkInterfaceFamilies>> families;
  std::optional<std::string> gateway, gateway6;
  std::string iface;
  std::optional<std::string> link_type;
  std::optional<NetworkInterfaceMethod> method, method6;
  std::optional<std::uint16_t> mtu;
  std::optional<std::string> netmask;
  // Wide enough for the table's maximum of 128. Streams print std::uint8_t as a character, so
  // convert it to a wider integer before printing.
  std::optional<std::uint8_t> netmask6;
  std::optional<std::vector<std::string>> options, options6;
  std::optional<std::string> ovs_bonds, ovs_bridge, ovs_options, ovs_ports;
  std::optional<std::uint16_t> ovs_tag;
  std::optional<std::int64_t> priority;
  std::optional<std::string> slaves;
  // Has no initializer, so an object created without {} holds an indeterminate value here.
  NetworkInterfaceType type;
  std::optional<std::string> uplink_id;
  std::optional<std::uint16_t> vlan_id;
  std::optional<NetworkInterfaceVlanProtocol> vlan_protocol;
  std::optional<std::string> vlan_raw_device;
  std::optional<std::int64_t> vxlan_id;
  std::optional<std::string> vxlan_local_tunnelip, vxlan_physdev, vxlan_svcnodeip;

  // The table relies on this for names such as bond_mode and spells out only the hyphenated ones.
  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<NetworkInterface> record;
};

}  // namespace vxq
