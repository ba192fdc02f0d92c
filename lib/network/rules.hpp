// What an administrator may change of an interface, and what makes a configuration fit to be written.
#pragma once
#include "network/interface.hpp"
#include "schema/text_members.hpp"

namespace network {

struct InterfaceUpdater {
  std::optional<InterfaceType> type;
  std::optional<bool> autostart;
  std::optional<ConfigMethod> method, method6;
  std::optional<std::string> comments, comments6, cidr, gateway, cidr6, gateway6;
  std::optional<std::uint64_t> mtu;
  std::optional<schema::ListText<std::string>> bridge_ports;
  std::optional<bool> bridge_vlan_aware;
  std::optional<std::uint16_t> vlan_id;
  std::optional<std::string> vlan_raw_device;
  std::optional<BondMode> bond_mode;
  std::optional<std::string> bond_primary;
  std::optional<BondHashPolicy> bond_xmit_hash_policy;
  std::optional<schema::ListText<std::string>> slaves;
};

enum class DeletableInterfaceProperty {
  cidr,
  cidr6,
  gateway,
  gateway6,
  method,
  method6,
  comments,
  comments6,
  mtu,
  autostart,
  bridge_ports,
  bridge_vlan_aware,
  slaves,
  bond_primary,
  bond_xmit_hash_policy
};

// Only bridges, bonds and VLANs can be made.
void create_interface(NetworkConfig& config, const std::string& name, const InterfaceUpdater& given);

// Deletes first: what is both deleted and given gets the given value.
void update_interface(NetworkConfig& config, const std::string& name, const InterfaceUpdater& given,
                      const std::vector<DeletableInterfaceProperty>& deleted);

// Ports and slaves exist, belong to one interface only and carry no larger packets than it does.
void check_config(const NetworkConfig& config);

}  // namespace network
