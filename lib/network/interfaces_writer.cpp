#include <set>

#include "network/interfaces_file.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

void add_line(std::string& out, std::string_view name, const auto& value) {
  out += fmt::format("\t{} {}\n", name, value);
}

std::string list_of(const std::optional<std::vector<std::string>>& names) {
  return names && !names->empty() ? fmt::format("{}", fmt::join(*names, " ")) : "none";
}

// One of the two halves of an interface's configuration.
struct Family {
  std::string_view name;
  const std::optional<ConfigMethod>& method;
  const std::optional<std::string>&cidr, &gateway;
  const std::vector<std::string>& lines;
  const std::optional<std::string>& comments;

  void write_addresses(std::string& out) const {
    if (cidr) add_line(out, "address", *cidr);
    if (gateway) add_line(out, "gateway", *gateway);
  }
  bool says_nothing() const {
    return method == ConfigMethod::manual && !cidr && !gateway && !comments && lines.empty();
  }
};

void write_link_lines(std::string& out, const Interface& interface) {
  if (interface.bridge_vlan_aware.value_or(false)) add_line(out, "bridge-vlan-aware", "yes");
  if (interface.type == InterfaceType::bridge) add_line(out, "bridge-ports", list_of(interface.bridge_ports));

  const BondMode mode = interface.bond_mode.value_or(BondMode::balance_rr);
  const bool hashes = mode == BondMode::balance_xor || mode == BondMode::lacp;
  const bool is_bond = interface.type == InterfaceType::bond;
  if (is_bond || interface.bond_mode) add_line(out, "bond-mode", schema::name_of(mode));
  if (interface.bond_primary && mode == BondMode::active_backup) add_line(out, "bond-primary", *interface.bond_primary);
  if (interface.bond_xmit_hash_policy && hashes)
    add_line(out, "bond_xmit_hash_policy", schema::name_of(*interface.bond_xmit_hash_policy));
  if (is_bond) add_line(out, "bond-slaves", list_of(interface.slaves));

  if (interface.type == InterfaceType::vlan) {
    if (interface.vlan_id) add_line(out, "vlan-id", *interface.vlan_id);
    if (interface.vlan_raw_device) add_line(out, "vlan-raw-device", *interface.vlan_raw_device);
  }
  if (interface.mtu) add_line(out, "mtu", *interface.mtu);
}

void write_stanza(std::string& out, const Interface& interface, const Family& family, const Family& other) {
  out += fmt::format("iface {} {} {}\n", interface.name, family.name, schema::name_of(*family.method));
  if (family.method != ConfigMethod::dhcp) family.write_addresses(out);
  for (const std::string& line : family.lines) out += fmt::format("\t{}\n", line);
  if (!other.method) other.write_addresses(out);  // one stanza may hold addresses of both kinds
  if (family.comments)
    for (const std::string_view line : text::split_lines(*family.comments)) out += fmt::format("#{}\n", line);
  if (family.name == "inet" || !other.method) write_link_lines(out, interface);
  out += '\n';
}

void write_interface(std::string& out, const Interface& interface) {
  const Family inet{"inet", interface.method, interface.cidr, interface.gateway, interface.lines, interface.comments};
  const Family inet6{"inet6",          interface.method6,  interface.cidr6, interface.gateway6,
                     interface.lines6, interface.comments6};
  if (interface.autostart && (inet.method || inet6.method)) out += fmt::format("auto {}\n", interface.name);
  if (inet.method) write_stanza(out, interface, inet, inet6);
  if (inet6.method && !(inet.method && inet6.says_nothing())) write_stanza(out, interface, inet6, inet);
}

}  // namespace

std::string write_interfaces(const NetworkConfig& config) {
  std::string out;
  std::set<std::string> written;
  bool after_comment = false;  // an empty line keeps the comment apart from what follows
  for (const auto& [kind, text] : config.order) {
    const auto found = config.interfaces.find(text);
    if (kind == NetworkConfig::Kind::comment) {
      out += fmt::format("#{}\n", text);
      after_comment = true;
      continue;
    }
    if (kind == NetworkConfig::Kind::interface && found == config.interfaces.end()) continue;
    if (std::exchange(after_comment, false)) out += '\n';
    if (kind == NetworkConfig::Kind::option) {
      out += text + "\n\n";
    } else if (written.insert(text).second) {
      write_interface(out, found->second);
    }
  }
  for (const auto& [name, interface] : config.interfaces)
    if (!written.contains(name)) write_interface(out, interface);
  return out;
}

}  // namespace network
