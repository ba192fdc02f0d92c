/*
 * Looks up stanza headers and interfaces in a configuration that was already parsed, and derives
 * the VLAN id and the underlying device from an interface's name. Both VLAN functions rest on one
 * pattern, so they agree on how a name is split.
 */
#include "network/interface.hpp"

#include <algorithm>
#include <re2/re2.h>

#include "text/number.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

struct VlanName {
  std::string device, id;
};

VlanName split_vlan_name(const std::string& name) {
  // "eth0.100" gives device eth0 and id 100, and "vlan100" only the id, in the third group. The
  // first group is greedy: "eth0.10.20" is VLAN 20 on eth0.10.
  static constexpr text::Regex kPattern(R"(^(\S+)\.(\d+)|vlan(\d+)$)");
  VlanName parts;
  std::string only_id;
  re2::RE2::PartialMatch(name, kPattern.compiled(), &parts.device, &parts.id, &only_id);
  if (parts.id.empty()) parts.id = only_id;
  return parts;
}

}  // namespace

// The backslash separates too, so joined lines give the same words as a single one.
std::vector<std::string_view> FileLine::words() const { return text::split_words(text, " \t\r\n\f\\"); }

FileLine* find_header(std::vector<FileLine>& file, std::string_view interface, bool in_inet6) {
  const auto found = std::ranges::find_if(file, [&](const FileLine& line) {
    return line.tells == "iface" && line.interface == interface && line.in_inet6 == in_inet6;
  });
  // Points into the vector, so adding or removing lines may invalidate it.
  return found == file.end() ? nullptr : &*found;
}

Interface& NetworkConfig::lookup(const std::string& name) {
  const auto found = interfaces.find(name);
  if (found == interfaces.end()) throw Error("interface '{}' does not exist.", name);
  return found->second;
}

std::string display_name(InterfaceType type) {
  std::string name(schema::name_of(type));
  // Needs a lower-case ASCII letter in front, which all names of InterfaceType have.
  name[0] = static_cast<char>(name[0] - 'a' + 'A');
  return name;
}

std::optional<std::uint16_t> vlan_id_from_name(const std::string& name) {
  const auto id = text::to_unsigned(split_vlan_name(name).id);
  // An id such as 70000 doesn't fit into 16 bits and gives nothing instead of being cut off.
  return id && *id <= UINT16_MAX ? std::optional(static_cast<std::uint16_t>(*id)) : std::nullopt;
}

std::optional<std::string> vlan_raw_device_from_name(const std::string& name) {
  std::string device = split_vlan_name(name).device;
  return device.empty() ? std::nullopt : std::optional(std::move(device));
}

}  // namespace network
