/*
 * Applies requested changes to interfaces and finds the faults of a whole configuration. Creating
 * builds a new interface aside and adds it once every check has passed, while updating works on
 * the stored one and keeps a copy of its former state to tell what has changed. Both check the
 * default gateways and settle the methods last, when the addresses are known. Those two throw at
 * the first problem. The faults between interfaces are collected separately, so a caller asks for
 * them after the change and before writing.
 */
#include "network/rules.hpp"

#include <algorithm>
#include <tuple>

#include "network/addresses.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

using Names = std::vector<std::string>;

// An absent value leaves the member as it is. Nothing can be cleared this way, which is why
// deletions are a step of their own.
template <class T>
void copy(std::optional<T>& member, const std::optional<T>& given) {
  if (given) member = given;
}

// The type is checked first, so asking a bridge for slaves fails even if the list is empty. An
// empty list is stored as such and differs from an absent one.
void set_ports(std::optional<Names>& member, const Interface& interface, InterfaceType wanted, Names names) {
  if (interface.type != wanted)
    throw Error("interface '{}' is no {} (type is {})", interface.name, schema::name_of(wanted),
                display_name(interface.type));
  member = std::move(names);
}
void set_bridge_ports(Interface& interface, Names ports) {
  set_ports(interface.bridge_ports, interface, InterfaceType::bridge, std::move(ports));
}
void set_bond_slaves(Interface& interface, Names slaves) {
  set_ports(interface.slaves, interface, InterfaceType::bond, std::move(slaves));
}

// Comments stand in a file whose other lines run commands. What stands there already may be given back.
void set_comments(std::optional<std::string>& comments, const std::optional<std::string>& given,
                  const std::string& known) {
  if (!given) return;
  // Looks at each line by itself, so that somebody can edit one line of a comment while another
  // keeps, say, a `${x}` that was written by hand. Only a line that equals a known one as a whole
  // is let through.
  for (const std::string_view line : text::split(*given, '\n')) {
    if (std::ranges::count(text::split(known, '\n'), line)) continue;
    if (text::has_control_character(line)) throw Error("comments have no control characters but line feeds");
    // ifupdown2 joins lines at a backslash, and its template engine runs what these enclose.
    for (const char* mark : {"\\", "<%", "${"})
      if (line.contains(mark)) throw Error("comments must not contain '{}'", mark);
  }
  // Reached only when each line has passed, so a refused comment leaves the old one in place.
  comments = given;
}

// The host has one default gateway of each family.
void check_default_gateway(const NetworkConfig& config, const std::string& name,
                           std::optional<std::string> Interface::* gateway, std::string_view family) {
  // Looks at the first holder in order of names. An interface may replace its own gateway: with
  // one on `eth0`, a request for `eth0` passes and one for `br1` is refused. The pointer to member
  // lets both families share this.
  const auto holder =
      std::ranges::find_if(config.interfaces, [&](const auto& one) { return (one.second.*gateway).has_value(); });
  if (holder != config.interfaces.end() && holder->first != name)
    throw Error("Default {} gateway already exists on interface '{}'", family, holder->first);
}
void check_default_gateways(const NetworkConfig& config, const std::string& name, const InterfaceUpdater& given) {
  if (given.gateway) check_default_gateway(config, name, &Interface::gateway, "IPv4");
  if (given.gateway6) check_default_gateway(config, name, &Interface::gateway6, "IPv6");
}

void set_address(std::optional<std::string>& member, const std::optional<std::string>& given, bool is_ipv6,
                 bool wants_ipv6) {
  // Has to come first: the callers report an absent value as not IPv6, which would look like the
  // wrong family for `cidr6` and `gateway6`.
  if (!given) return;
  if (is_ipv6 != wants_ipv6)
    throw Error("invalid address type (expected {}, got {})", wants_ipv6 ? "IPv6" : "IPv4", is_ipv6 ? "IPv6" : "IPv4");
  member = given;
}

void set_addresses(Interface& interface, const InterfaceUpdater& given) {
  const auto is_ipv6 = [](const std::optional<std::string>& cidr) { return cidr && parse_cidr(*cidr).is_ipv6; };
  const auto has_colon = [](const std::optional<std::string>& gateway) { return gateway && gateway->contains(':'); };
  // The family of an address comes from parsing it, that of a gateway from a colon in it, since a
  // gateway has no prefix length.
  set_address(interface.cidr, given.cidr, is_ipv6(given.cidr), false);
  set_address(interface.cidr6, given.cidr6, is_ipv6(given.cidr6), true);
  set_address(interface.gateway, given.gateway, has_colon(given.gateway), false);
  set_address(interface.gateway6, given.gateway6, has_colon(given.gateway6), true);
}

// Who gives an address means a static one; whatever else is changed leaves the method alone. The addresses of the
// loopback interface don't make it another one. A method that the console can't set, such as ppp, stays until
// another one is given.
void settle_method(std::optional<ConfigMethod>& method, bool has_address, bool is_changed, const FileLine* header) {
  // No method although the file has an `iface` line means that the line names one the console
  // can't set. It stays unset if nothing of its family has changed; otherwise writing would have
  // to replace a method nobody asked to replace.
  if (!method && header) {
    if (is_changed)
      throw Error("addresses can't be changed beside '{}' - give a new method, too", text::trim(header->text));
  } else if (has_address && (is_changed || !method) && method != ConfigMethod::loopback) {
    method = ConfigMethod::fixed;
  } else if (!method) {
    method = ConfigMethod::manual;
  }
}
void settle_methods(NetworkConfig& config, Interface& now, const Interface& before) {
  // A gateway alone counts as an address here. The tuples hold references, so the three members
  // are compared as a group without copying them.
  settle_method(now.method, now.cidr || now.gateway,
                std::tie(now.method, now.cidr, now.gateway) != std::tie(before.method, before.cidr, before.gateway),
                find_header(config.file, now.name, false));
  settle_method(
      now.method6, now.cidr6 || now.gateway6,
      std::tie(now.method6, now.cidr6, now.gateway6) != std::tie(before.method6, before.cidr6, before.gateway6),
      find_header(config.file, now.name, true));
}

// A value may always be given back as it was shown, whatever wrote it.
void set_bond_mode(Interface& interface, const InterfaceUpdater& given) {
  // Primary and hash policy are read only together with a mode, since the mode decides whether
  // they are valid.
  if (!given.bond_mode) return;
  const bool has_primary = given.bond_mode == BondMode::active_backup,
             hashes = given.bond_mode == BondMode::lacp || given.bond_mode == BondMode::balance_xor;
  // A new mode drops what it can't use: going from `balance-alb` to `balance-rr` removes the
  // primary and the hash policy. If the mode stays the same, both are kept, even where they don't
  // fit it.
  if (interface.bond_mode != given.bond_mode) {
    if (!has_primary) interface.bond_primary.reset();
    if (!hashes) interface.bond_xmit_hash_policy.reset();
    interface.bond_mode = given.bond_mode;
  }
  // Compared after the reset above, so an unfitting primary may be given back with the old mode
  // but not together with a new one.
  if (given.bond_primary && given.bond_primary != interface.bond_primary) {
    if (!has_primary) throw Error("bond-primary is only valid with Active/Backup mode");
    interface.bond_primary = given.bond_primary;
  }
  if (given.bond_xmit_hash_policy && given.bond_xmit_hash_policy != interface.bond_xmit_hash_policy) {
    if (!hashes) throw Error("bond_xmit_hash_policy is only valid with LACP(802.3ad) or balance-xor mode");
    interface.bond_xmit_hash_policy = given.bond_xmit_hash_policy;
  }
}

void check_raw_device(const NetworkConfig& config, const std::string& device) {
  if (!config.interfaces.contains(device)) throw Error("vlan-raw-device {} does not exist", device);
}

void set_vlan(const NetworkConfig& config, Interface& interface, const InterfaceUpdater& given) {
  // The name may supply what the request leaves out: `eth0.7` tells both the number and the
  // device, `vlan5` only the number.
  if (!given.vlan_id && !vlan_id_from_name(interface.name)) throw Error("vlan-id must be set");
  const auto device = given.vlan_raw_device ? given.vlan_raw_device : vlan_raw_device_from_name(interface.name);
  if (!device) throw Error("vlan-raw-device must be set");
  check_raw_device(config, *device);
  // Stores just what was given, not what the name tells, so the file gets no lines that repeat the
  // name.
  interface.vlan_id = given.vlan_id;
  interface.vlan_raw_device = given.vlan_raw_device;
}

using Faults = std::set<std::string>;

void check_mtu(const Interface& parent, const Interface& child, Faults& faults) {
  // A child without an MTU passes, and so does a bond without one. Any other parent without one is
  // taken to have 1500, so a port with 9000 is a fault for a plain bridge. Equal values are fine.
  if (!child.mtu || (!parent.mtu && parent.type == InterfaceType::bond)) return;
  const std::uint64_t mtu = parent.mtu.value_or(1500);
  if (mtu < *child.mtu)
    faults.insert(
        fmt::format("interface '{}' - mtu {} is lower than '{}' - mtu {}\n", parent.name, mtu, child.name, *child.mtu));
}

void check_port_usage(const NetworkConfig& config, Faults& faults) {
  // Maps each port to its first user in order of names. Bridge ports and bond slaves share the
  // map, so a device can't serve a bridge and a bond at once. With `eth1` in `br0` and `br1`,
  // `br1` gets the blame. A port listed twice in one interface is a fault as well.
  std::map<std::string, std::string> users;
  for (const auto& [name, interface] : config.interfaces)
    for (const auto* ports : {&interface.bridge_ports, &interface.slaves})
      for (const std::string& port : ports->value_or(Names()))
        if (const auto [user, added] = users.emplace(port, name); !added)
          faults.insert(
              fmt::format("iface '{}' port '{}' is already used on interface '{}'", name, port, user->second));
}

void check_bond_slaves(const NetworkConfig& config, Faults& faults) {
  for (const auto& [name, bond] : config.interfaces)
    for (const std::string& slave : bond.slaves.value_or(Names())) {
      const auto found = config.interfaces.find(slave);
      if (found == config.interfaces.end()) {
        faults.insert(fmt::format("bond '{}' - unable to find slave '{}'", name, slave));
        // Without an interface there is no type or MTU to compare. One of the wrong type, in
        // contrast, still has its MTU checked below, so one slave can yield two faults.
        continue;
      }
      if (found->second.type != InterfaceType::eth)
        faults.insert(fmt::format("bond '{}' - wrong interface type on slave '{}' ({} != {})", name, slave,
                                  display_name(found->second.type), display_name(InterfaceType::eth)));
      check_mtu(bond, found->second, faults);
    }
}

void check_bridge_ports(const NetworkConfig& config, Faults& faults) {
  static constexpr text::Regex kVlanOfPort(R"(^\S+\.\d+$)");
  for (const auto& [name, bridge] : config.interfaces)
    for (const std::string& port : bridge.bridge_ports.value_or(Names())) {
      // A port such as `bond0.5` needs no interface of its own; what has to exist, and to match in
      // MTU, is `bond0`. Cutting at the last dot turns `eth0.5.7` into `eth0.5`. Names without a
      // dot and digits at the end are looked up whole.
      const std::string device = kVlanOfPort.matches(port) ? port.substr(0, port.rfind('.')) : port;
      if (const auto found = config.interfaces.find(device); found != config.interfaces.end())
        check_mtu(bridge, found->second, faults);
      else
        faults.insert(fmt::format("bridge '{}' - unable to find port '{}'", name, device));
    }
}

// ifupdown2 knows one method for each interface.
void check_methods(const NetworkConfig& config, Faults& faults) {
  // Looks across the families only: DHCP for IPv4 with an IPv6 address, or the reverse.
  for (const auto& [name, interface] : config.interfaces)
    if ((interface.method == ConfigMethod::dhcp && interface.cidr6) ||
        (interface.method6 == ConfigMethod::dhcp && interface.cidr))
      faults.insert(fmt::format("interface '{}' - DHCP can't stand beside a static address", name));
}

}  // namespace

void create_interface(NetworkConfig& config, const std::string& name, const InterfaceUpdater& given) {
  if (config.interfaces.contains(name)) throw Error("interface '{}' already exists", name);
  // The type has to be given, as `value()` throws without one. Other absent members stay absent,
  // except `autostart`, which becomes false.
  Interface interface{.name = name,
                      .type = given.type.value(),
                      .autostart = given.autostart.value_or(false),
                      .method = given.method,
                      .method6 = given.method6,
                      .mtu = given.mtu};
  set_comments(interface.comments, given.comments, "");
  set_comments(interface.comments6, given.comments6, "");
  // Before the gateway check, so that an address of the wrong family is reported as that and not
  // as a second default gateway.
  set_addresses(interface, given);
  check_default_gateways(config, name, given);
  if (interface.type == InterfaceType::bridge) {
    interface.bridge_ports = given.bridge_ports;
    interface.bridge_vlan_aware = given.bridge_vlan_aware;
  } else if (interface.type == InterfaceType::bond) {
    interface.slaves = given.slaves;
    set_bond_mode(interface, given);
  } else if (interface.type == InterfaceType::vlan) {
    set_vlan(config, interface, given);
  } else {
    throw Error("creating network interface type '{}' is not supported", display_name(interface.type));
  }
  // Compared with an empty interface, so any address given counts as a change and makes the method
  // static. Without one, the method becomes manual unless another was given.
  settle_methods(config, interface, {});
  // The last step, so a refused request leaves the configuration as it was.
  config.interfaces.emplace(name, std::move(interface));
}

void update_interface(NetworkConfig& config, const std::string& name, const schema::Update<InterfaceUpdater>& changes) {
  InterfaceUpdater given;
  changes.apply(given);
  check_default_gateways(config, name, given);
  // A reference into the configuration, so a throw further down can leave the interface partly
  // changed. Callers that go on after an error need to work on a copy.
  Interface& interface = config.lookup(name);
  if (given.vlan_raw_device && given.vlan_raw_device != interface.vlan_raw_device)
    check_raw_device(config, *given.vlan_raw_device);
  if (given.type && given.type != interface.type)
    throw Error("got unexpected interface type ({} != {})", display_name(*given.type), display_name(interface.type));

  // Has to be taken before the deletions, because the comments and the methods are later judged by
  // what was there at first.
  const Interface before = interface;
  changes.delete_from(interface);
  // Manual instead of absent, because an absent method beside an `iface` line stands for one that
  // the console can't set. Deleting the method `auto` of `wan` would otherwise be refused or do
  // nothing.
  if (changes.deletes("method")) interface.method = ConfigMethod::manual;
  if (changes.deletes("method6")) interface.method6 = ConfigMethod::manual;
  // An empty list, not an absent one, and an error if the interface is no bridge.
  if (changes.deletes("bridge_ports")) set_bridge_ports(interface, {});
  if (changes.deletes("slaves")) set_bond_slaves(interface, {});
  interface.autostart = given.autostart.value_or(interface.autostart);
  copy(interface.method, given.method);
  copy(interface.method6, given.method6);
  copy(interface.mtu, given.mtu);
  set_comments(interface.comments, given.comments, before.comments.value_or(""));
  set_comments(interface.comments6, given.comments6, before.comments6.value_or(""));
  if (given.bridge_ports) set_bridge_ports(interface, *given.bridge_ports);
  if (given.slaves) set_bond_slaves(interface, *given.slaves);
  copy(interface.bridge_vlan_aware, given.bridge_vlan_aware);
  copy(interface.vlan_id, given.vlan_id);
  copy(interface.vlan_raw_device, given.vlan_raw_device);
  set_bond_mode(interface, given);
  // The addresses of a family go with its static method.
  if (interface.method != before.method && interface.method != ConfigMethod::fixed)
    interface.cidr = interface.gateway = {};
  if (interface.method6 != before.method6 && interface.method6 != ConfigMethod::fixed)
    interface.cidr6 = interface.gateway6 = {};
  // Comes after the old addresses are dropped, so that an address given along with a new method
  // survives and `settle_method` can see it.
  set_addresses(interface, given);
  settle_methods(config, interface, before);
}

// Never stops at the first fault. The set sorts the messages and merges equal ones, and an empty
// set means that none of these checks objects.
std::set<std::string> faults_of(const NetworkConfig& config) {
  Faults faults;
  check_port_usage(config, faults);
  check_bond_slaves(config, faults);
  check_bridge_ports(config, faults);
  check_methods(config, faults);
  return faults;
}

}  // namespace network
