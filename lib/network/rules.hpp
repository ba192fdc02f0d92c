// What an administrator may change of an interface, and what makes a configuration fit to be written.
#pragma once
#include <set>

#include "network/interface.hpp"
#include "schema/text_members.hpp"
#include "schema/update.hpp"

namespace network {

// `kInterfaceList` keeps a pointer to this, so it has to be an object with static storage and not
// a temporary.
inline constexpr schema::Schema kInterfaceNameSchema{kInterfaceName};
inline constexpr schema::Schema kInterfaceList{
    schema::ArraySchema{.description = "Network interface list.", .items = &kInterfaceNameSchema}};

// Serves both creating and updating. An absent member means that the request doesn't mention it,
// which leaves the old value alone in an update. Deletions are not visible here; they come with
// `schema::Update`.
struct InterfaceUpdater {
  // Required when creating. An update accepts it only if it equals the present type.
  std::optional<InterfaceType> type;
  std::optional<bool> autostart;
  std::optional<ConfigMethod> method, method6;
  // Both families have the same text type, so the compiler won't notice a mix-up. The rules check
  // the family again before storing an address or gateway.
  std::optional<std::string> comments, comments6, cidr, gateway, cidr6, gateway6;
  std::optional<std::uint64_t> mtu;
  // An empty list says that there are no ports, while an absent one says nothing about them.
  std::optional<schema::ListText<std::string>> bridge_ports;
  std::optional<bool> bridge_vlan_aware;
  // Sixteen bits hold the schema's whole range, up to 65535. Widening that range means widening
  // this type, too.
  std::optional<std::uint16_t> vlan_id;
  std::optional<std::string> vlan_raw_device;
  // Has to accompany a primary or a hash policy, because `set_bond_mode` ignores those without it.
  std::optional<BondMode> bond_mode;
  std::optional<std::string> bond_primary;
  std::optional<BondHashPolicy> bond_xmit_hash_policy;
  std::optional<schema::ListText<std::string>> slaves;

  static constexpr bool keeps_underscores = true;
  // Ties each member to its schema and to what deleting it means. Members keep their underscores
  // in requests (`bond_mode`) unless `named` gives them hyphens (`bond-primary`), so renaming a
  // member changes the interface to clients. The type, the bond mode and the two VLAN members
  // can't be deleted.
  static constexpr auto fields() {
    using namespace schema;
    using T = InterfaceUpdater;
    // Shared by `bridge_ports` and `slaves`: text separated by commas whose items are each checked
    // as an interface name through `kInterfaceList`.
    constexpr StringSchema kPorts{.description = "A list of network devices, comma separated.",
                                  .format = PropertyStringFormat{&kInterfaceList}};
    return Fields{
        field<&T::type>("Network interface type").undeletable(),
        field<&T::autostart>("Autostart interface.").when_deleted("Delete autostart flag"),
        field<&T::method>("Interface configuration method").when_deleted("Delete the whole IPv4 configuration entry."),
        field<&T::method6>("Interface configuration method").when_deleted("Delete the whole IPv6 configuration entry."),
        field<&T::comments>("Comments (inet, may span multiple lines)").when_deleted("Delete IPv4 comments"),
        field<&T::comments6>("Comments (inet6, may span multiple lines)").when_deleted("Delete IPv6 comments"),
        field<&T::cidr>("IPv4 address with netmask (CIDR notation).", StringSchema{.format = &ipv4_cidr_pattern})
            .when_deleted("Delete the IPv4 address property."),
        field<&T::gateway>("IPv4 address.", StringSchema{.format = &ipv4_pattern})
            .when_deleted("Delete the IPv4 gateway property."),
        field<&T::cidr6>("IPv6 address with netmask (CIDR notation).", StringSchema{.format = &ipv6_cidr_pattern})
            .when_deleted("Delete the IPv6 address property."),
        field<&T::gateway6>("IPv6 address.", StringSchema{.format = &ipv6_pattern})
            .when_deleted("Delete the IPv6 gateway property."),
        field<&T::mtu>("Maximum Transmission Unit.",
                       IntegerSchema{.default_value = 1500, .minimum = 68, .maximum = 65535})
            .when_deleted("Delete mtu."),
        field<&T::bridge_ports>(kPorts).when_deleted("Delete bridge ports (set to 'none')"),
        field<&T::bridge_vlan_aware>("Enable bridge vlan support.").when_deleted("Delete bridge-vlan-aware flag"),
        field<&T::vlan_id>("VLAN ID.", IntegerSchema{.minimum = 0, .maximum = 65535}).named("vlan-id").undeletable(),
        field<&T::vlan_raw_device>(kInterfaceName).named("vlan-raw-device").undeletable(),
        field<&T::bond_mode>("Linux Bond Mode").undeletable(),
        field<&T::bond_primary>(kInterfaceName).named("bond-primary").when_deleted("Delete bond-primary"),
        field<&T::bond_xmit_hash_policy>("Bond Transmit Hash Policy for LACP (802.3ad)")
            .when_deleted("Delete bond transmit hash policy"),
        field<&T::slaves>(kPorts).when_deleted("Delete bond-slaves (set to 'none')")};
  }
};

// Only bridges, bonds and VLANs can be made.
void create_interface(NetworkConfig& config, const std::string& name, const InterfaceUpdater& given);

// Deletes first: what is both deleted and given gets the given value.
void update_interface(NetworkConfig& config, const std::string& name, const schema::Update<InterfaceUpdater>& changes);

// Where ports and slaves are missing, belong to several interfaces or carry larger packets than these, and where DHCP
// stands beside a static address.
std::set<std::string> faults_of(const NetworkConfig& config);

}  // namespace network
