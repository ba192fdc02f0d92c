// One network interface of this host as its configuration describes it, and the whole configuration.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "schema/enumeration.hpp"
#include "schema/formats.hpp"
#include "schema/record.hpp"

namespace network {

enum class InterfaceType { loopback, eth, bridge, bond, vlan, alias, unknown };
constexpr auto words(InterfaceType) {
  return schema::enumeration({{"loopback", "Loopback"},
                              {"eth", "Physical Ethernet device"},
                              {"bridge", "Linux Bridge"},
                              {"bond", "Linux Bond"},
                              {"vlan", "Linux VLAN (eth.10)"},
                              {"alias", "Interface Alias (eth:1)"},
                              {"unknown", "Unknown interface type"}});
}

enum class ConfigMethod { manual, fixed, dhcp, loopback };
constexpr auto words(ConfigMethod) {
  return schema::enumeration({{"manual", "Configuration is done manually using other tools"},
                              {"static", "Define interfaces with statically allocated addresses."},
                              {"dhcp", "Obtain an address via DHCP"},
                              {"loopback", "Define the loopback interface."}});
}

enum class BondMode { balance_rr, active_backup, balance_xor, broadcast, lacp, balance_tlb, balance_alb };
constexpr auto words(BondMode) {
  return schema::enumeration({{"balance-rr", "Round-robin policy"},
                              {"active-backup", "Active-backup policy"},
                              {"balance-xor", "XOR policy"},
                              {"broadcast", "Broadcast policy"},
                              {"802.3ad", "IEEE 802.3ad Dynamic link aggregation"},
                              {"balance-tlb", "Adaptive transmit load balancing"},
                              {"balance-alb", "Adaptive load balancing"}});
}

enum class BondHashPolicy { layer2, layer2_3, layer3_4 };
constexpr auto words(BondHashPolicy) {
  return schema::enumeration({{"layer2", "Layer 2"}, {"layer2+3", "Layer 2+3"}, {"layer3+4", "Layer 3+4"}});
}

inline constexpr schema::StringSchema kInterfaceName{
    .description = "Network interface name.", .min_length = 1, .max_length = 15, .format = &schema::identifier_pattern};

struct Interface {
  std::string name;
  InterfaceType type = InterfaceType::unknown;
  bool autostart = false;
  std::optional<ConfigMethod> method, method6;
  std::optional<std::string> cidr, gateway, cidr6, gateway6;
  std::vector<std::string> lines, lines6;  // further ones of the file, which no member tells
  std::optional<std::string> comments, comments6;
  std::optional<std::uint64_t> mtu;
  std::optional<std::vector<std::string>> bridge_ports;
  std::optional<bool> bridge_vlan_aware;
  std::optional<std::uint16_t> vlan_id;
  std::optional<std::string> vlan_raw_device;
  std::optional<std::vector<std::string>> slaves;
  std::optional<BondMode> bond_mode;
  std::optional<std::string> bond_primary;
  std::optional<BondHashPolicy> bond_xmit_hash_policy;

  // What the kernel says about it now.
  bool active = false;
  std::vector<std::string> altnames;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() {
    using namespace schema;
    using T = Interface;
    return Fields{field<&T::name>(kInterfaceName),
                  field<&T::type>("Network interface type"),
                  field<&T::autostart>("Autostart interface"),
                  field<&T::method>("Interface configuration method"),
                  field<&T::method6>("Interface configuration method"),
                  field<&T::cidr>("IPv4 address with netmask (CIDR notation)."),
                  field<&T::gateway>("IPv4 address."),
                  field<&T::cidr6>("IPv6 address with netmask (CIDR notation)."),
                  field<&T::gateway6>("IPv6 address."),
                  field<&T::lines>("Option list (inet)").named("options").defaulted().unless_empty(),
                  field<&T::lines6>("Option list (inet6)").named("options6").defaulted().unless_empty(),
                  field<&T::comments>("Comments (inet, may span multiple lines)"),
                  field<&T::comments6>("Comments (inet6, may span multiple lines)"),
                  field<&T::mtu>("Maximum Transmission Unit", IntegerSchema{.minimum = 0}),
                  field<&T::bridge_ports>("Network interface list."),
                  field<&T::bridge_vlan_aware>("Enable bridge vlan support."),
                  field<&T::vlan_id>("VLAN ID.").named("vlan-id"),
                  field<&T::vlan_raw_device>(kInterfaceName).named("vlan-raw-device"),
                  field<&T::slaves>("Network interface list."),
                  field<&T::bond_mode>("Linux Bond Mode"),
                  field<&T::bond_primary>(kInterfaceName).named("bond-primary"),
                  field<&T::bond_xmit_hash_policy>("Bond Transmit Hash Policy for LACP (802.3ad)"),
                  field<&T::active>("Interface is active (UP)"),
                  field<&T::altnames>("List of altnames for this interface").defaulted().unless_empty()};
  }
};

// A line of the interfaces file as it stands there, or several that backslashes join.
struct FileLine {
  std::string text;
  std::string interface = {};       // whose stanza it belongs to
  bool in_inet6 = false;            // which of its two stanzas that is
  std::string_view tells = {};      // the attribute, where the console knows it: "mtu"
  bool of_ipv6 = false;             // which of two addresses, gateways or comments it tells
  bool stays_with_changes = false;  // of what it tells, as a scope does when its address changes
  bool in_further_stanza = false;   // behind the first one of its kind, which gets what is new

  std::vector<std::string_view> words() const;
};

// The line that begins a stanza of the interface and names its method; nullptr where there is none.
FileLine* find_header(std::vector<FileLine>& file, std::string_view interface, bool in_inet6);

struct NetworkConfig {
  std::vector<FileLine> file;
  std::map<std::string, Interface> as_read;  // what the file says
  std::map<std::string, Interface> interfaces;

  Interface& lookup(const std::string& name);
};

std::string display_name(InterfaceType type);  // as messages show it: Bridge

// eth0.100 is VLAN 100 on eth0, and vlan100 is it on some device.
std::optional<std::uint16_t> vlan_id_from_name(const std::string& name);
std::optional<std::string> vlan_raw_device_from_name(const std::string& name);

}  // namespace network
