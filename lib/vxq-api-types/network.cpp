#include "vxq-api-types/network.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kNetworkInterface{
    field<&NetworkInterface::active>("active", "Set to true if the interface is active."),
    field<&NetworkInterface::address>("address", "IP address."),
    field<&NetworkInterface::address6>("address6", "IP address."),
    field<&NetworkInterface::autostart>("autostart", "Automatically start interface on boot."),
    field<&NetworkInterface::bond_primary>("bond-primary", "Specify the primary interface for active-backup bond."),
    field<&NetworkInterface::bond_mode>("bond_mode", "Bonding mode."),
    field<&NetworkInterface::bond_xmit_hash_policy>(
        "bond_xmit_hash_policy",
        "Selects the transmit hash policy to use for slave selection in balance-xor and 802.3ad modes."),
    field<&NetworkInterface::bridge_access>("bridge-access", "The bridge port access VLAN."),
    field<&NetworkInterface::bridge_arp_nd_suppress>("bridge-arp-nd-suppress", "Bridge port ARP/ND suppress flag."),
    field<&NetworkInterface::bridge_learning>("bridge-learning", "Bridge port learning flag."),
    field<&NetworkInterface::bridge_multicast_flood>("bridge-multicast-flood", "Bridge port multicast flood flag."),
    field<&NetworkInterface::bridge_unicast_flood>("bridge-unicast-flood", "Bridge port unicast flood flag."),
    field<&NetworkInterface::bridge_ports>("bridge_ports", "Specify the interfaces you want to add to your bridge."),
    field<&NetworkInterface::bridge_vids>(
        "bridge_vids", "Specify the allowed VLANs. For example: '2 4 100-200'. Only used if the bridge is VLAN aware."),
    field<&NetworkInterface::bridge_vlan_aware>("bridge_vlan_aware", "Enable bridge vlan support."),
    field<&NetworkInterface::cidr>("cidr", "IPv4 CIDR."),
    field<&NetworkInterface::cidr6>("cidr6", "IPv6 CIDR."),
    field<&NetworkInterface::comments>("comments", "Comments"),
    field<&NetworkInterface::comments6>("comments6", "Comments"),
    field<&NetworkInterface::exists>("exists", "Set to true if the interface physically exists."),
    field<&NetworkInterface::families>("families", "The network families."),
    field<&NetworkInterface::gateway>("gateway", "Default gateway address."),
    field<&NetworkInterface::gateway6>("gateway6", "Default ipv6 gateway address."),
    field<&NetworkInterface::iface>("iface", "Network interface name."),
    field<&NetworkInterface::link_type>("link-type", "The link type."),
    field<&NetworkInterface::method>("method", "The network configuration method for IPv4."),
    field<&NetworkInterface::method6>("method6", "The network configuration method for IPv6."),
    field<&NetworkInterface::mtu>("mtu", "MTU."),
    field<&NetworkInterface::netmask>("netmask", "Network mask."),
    field<&NetworkInterface::netmask6>("netmask6", "Network mask."),
    field<&NetworkInterface::options>("options", "A list of additional interface options for IPv4."),
    field<&NetworkInterface::options6>("options6", "A list of additional interface options for IPv6."),
    field<&NetworkInterface::ovs_bonds>("ovs_bonds", "Specify the interfaces used by the bonding device."),
    field<&NetworkInterface::ovs_bridge>(
        "ovs_bridge", "The OVS bridge associated with a OVS port. This is required when you create an OVS port."),
    field<&NetworkInterface::ovs_options>("ovs_options", "OVS interface options."),
    field<&NetworkInterface::ovs_ports>("ovs_ports", "Specify the interfaces you want to add to your bridge."),
    field<&NetworkInterface::ovs_tag>("ovs_tag", "Specify a VLan tag (used by OVSPort, OVSIntPort, OVSBond)"),
    field<&NetworkInterface::priority>("priority", "The order of the interface."),
    field<&NetworkInterface::slaves>("slaves", "Specify the interfaces used by the bonding device."),
    field<&NetworkInterface::type>("type", "Network interface type"),
    field<&NetworkInterface::uplink_id>("uplink-id", "The uplink ID."),
    field<&NetworkInterface::vlan_id>("vlan-id", "vlan-id for a custom named vlan interface (ifupdown2 only)."),
    field<&NetworkInterface::vlan_protocol>("vlan-protocol", "The VLAN protocol."),
    field<&NetworkInterface::vlan_raw_device>("vlan-raw-device", "Specify the raw interface for the vlan interface."),
    field<&NetworkInterface::vxlan_id>("vxlan-id", "The VXLAN ID."),
    field<&NetworkInterface::vxlan_local_tunnelip>("vxlan-local-tunnelip", "The VXLAN local tunnel IP."),
    field<&NetworkInterface::vxlan_physdev>("vxlan-physdev", "The physical device for the VXLAN tunnel."),
    field<&NetworkInterface::vxlan_svcnodeip>("vxlan-svcnodeip", "The VXLAN SVC node IP.")};
constinit const RecordOf<NetworkInterface> NetworkInterface::record{
    "NetworkInterface", "Object.", kNetworkInterface, {.lenient = true}};
