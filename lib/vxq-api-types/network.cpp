/*
 * Describes a node's network interface as the API exchanges it. One table gives every member of
 * the struct its external name and a description and, for some, limits or a format, and the record
 * is built from that table. Rules that several entries share are kept as schemas of their own, so
 * that they can't drift apart. A format is either a pattern, passed by its address, or a checking
 * function such as those for IPv4 and IPv6 text. Schemas, table and record have to stay in this
 * order, because each is used in the constant initialization of the next.
 */
#include "vxq-api-types/network.hpp"

#include "schema/record.hpp"
#include "vxq-api-types/formats.hpp"

using namespace schema;
using namespace vxq;

// For members that name one other interface: bond_primary, ovs_bridge and vlan_raw_device. It sets
// no limits of length. iface uses the same pattern but has a schema of its own, since it also asks
// for 2 to 20 characters.
static constexpr StringSchema kName{.format = &interface_name_pattern};
// Leaves out 0 and 4095, the two values of the 12-bit VLAN field that 802.1Q reserves. ovs_tag and
// vlan_id share it, so a change here affects both.
static constexpr IntegerSchema kVlan{.minimum = 1, .maximum = 4094};

// Entries stand in byte order of their external names, in which '-' comes before '_'; hence
// bond-primary precedes bond_mode. The struct keeps underscores, so each hyphenated name needs
// named(), and dropping one would change the name in the API. The IPv4 and IPv6 members of a pair
// can differ in kind: netmask is text with a format, while netmask6 is a number from 0 to 128. A
// maximum must also fit the member's type: 65520 is within the 65535 that the 16 bits of mtu can
// hold.
static constexpr Fields kNetworkInterface{
    field<&NetworkInterface::active>("Set to true if the interface is active."),
    field<&NetworkInterface::address>("IP address.", StringSchema{.format = verify_ipv4}),
    field<&NetworkInterface::address6>("IP address.", StringSchema{.format = verify_ipv6}),
    field<&NetworkInterface::autostart>("Automatically start interface on boot."),
    field<&NetworkInterface::bond_primary>("Specify the primary interface for active-backup bond.", kName)
        .named("bond-primary"),
    field<&NetworkInterface::bond_mode>("Bonding mode."),
    field<&NetworkInterface::bond_xmit_hash_policy>(
        "Selects the transmit hash policy to use for slave selection in balance-xor and 802.3ad modes."),
    field<&NetworkInterface::bridge_access>("The bridge port access VLAN.").named("bridge-access"),
    field<&NetworkInterface::bridge_arp_nd_suppress>("Bridge port ARP/ND suppress flag.")
        .named("bridge-arp-nd-suppress"),
    field<&NetworkInterface::bridge_learning>("Bridge port learning flag.").named("bridge-learning"),
    field<&NetworkInterface::bridge_multicast_flood>("Bridge port multicast flood flag.")
        .named("bridge-multicast-flood"),
    field<&NetworkInterface::bridge_unicast_flood>("Bridge port unicast flood flag.").named("bridge-unicast-flood"),
    field<&NetworkInterface::bridge_ports>("Specify the interfaces you want to add to your bridge."),
    field<&NetworkInterface::bridge_vids>(
        "Specify the allowed VLANs. For example: '2 4 100-200'. Only used if the bridge is VLAN aware."),
    field<&NetworkInterface::bridge_vlan_aware>("Enable bridge vlan support."),
    field<&NetworkInterface::cidr>("IPv4 CIDR.", StringSchema{.format = verify_ipv4_cidr}),
    field<&NetworkInterface::cidr6>("IPv6 CIDR.", StringSchema{.format = verify_ipv6_cidr}),
    field<&NetworkInterface::comments>("Comments"),
    field<&NetworkInterface::comments6>("Comments"),
    field<&NetworkInterface::exists>("Set to true if the interface physically exists."),
    field<&NetworkInterface::families>("The network families."),
    field<&NetworkInterface::gateway>("Default gateway address.", StringSchema{.format = verify_ipv4}),
    field<&NetworkInterface::gateway6>("Default ipv6 gateway address.", StringSchema{.format = verify_ipv6}),
    field<&NetworkInterface::iface>("Network interface name.",
                                    StringSchema{.min_length = 2, .max_length = 20, .format = &interface_name_pattern}),
    field<&NetworkInterface::link_type>("The link type.").named("link-type"),
    field<&NetworkInterface::method>("The network configuration method for IPv4."),
    field<&NetworkInterface::method6>("The network configuration method for IPv6."),
    field<&NetworkInterface::mtu>("MTU.", IntegerSchema{.minimum = 1280, .maximum = 65520}),
    field<&NetworkInterface::netmask>("Network mask.", StringSchema{.format = verify_ipv4_netmask}),
    field<&NetworkInterface::netmask6>("Network mask.", IntegerSchema{.minimum = 0, .maximum = 128}),
    field<&NetworkInterface::options>("A list of additional interface options for IPv4."),
    field<&NetworkInterface::options6>("A list of additional interface options for IPv6."),
    field<&NetworkInterface::ovs_bonds>("Specify the interfaces used by the bonding device."),
    field<&NetworkInterface::ovs_bridge>(
        "The OVS bridge associated with a OVS port. This is required when you create an OVS port.", kName),
    field<&NetworkInterface::ovs_options>("OVS interface options.", StringSchema{.max_length = 1024}),
    field<&NetworkInterface::ovs_ports>("Specify the interfaces you want to add to your bridge."),
    field<&NetworkInterface::ovs_tag>("Specify a VLan tag (used by OVSPort, OVSIntPort, OVSBond)", kVlan),
    field<&NetworkInterface::priority>("The order of the interface."),
    field<&NetworkInterface::slaves>("Specify the interfaces used by the bonding device."),
    field<&NetworkInterface::type>("Network interface type"),
    field<&NetworkInterface::uplink_id>("The uplink ID.").named("uplink-id"),
    field<&NetworkInterface::vlan_id>("vlan-id for a custom named vlan interface (ifupdown2 only).", kVlan)
        .named("vlan-id"),
    field<&NetworkInterface::vlan_protocol>("The VLAN protocol.").named("vlan-protocol"),
    field<&NetworkInterface::vlan_raw_device>("Specify the raw interface for the vlan interface.", kName)
        .named("vlan-raw-device"),
    field<&NetworkInterface::vxlan_id>("The VXLAN ID.").named("vxlan-id"),
    field<&NetworkInterface::vxlan_local_tunnelip>("The VXLAN local tunnel IP.").named("vxlan-local-tunnelip"),
    field<&NetworkInterface::vxlan_physdev>("The physical device for the VXLAN tunnel.").named("vxlan-physdev"),
    field<&NetworkInterface::vxlan_svcnodeip>("The VXLAN SVC node IP.").named("vxlan-svcnodeip")};
constinit const RecordOf<NetworkInterface> NetworkInterface::record{kNetworkInterface};
