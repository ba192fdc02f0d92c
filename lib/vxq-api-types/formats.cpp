/*
 * Checks the texts of configuration values and throws an Error with a readable message when one
 * doesn't fit; a check that returns has accepted the text. Forms that a regular expression can
 * express are exported as patterns, which schemas such as those of the firewall point to. The
 * functions add what a pattern can't say well, such as numeric bounds, alternatives and the order
 * of two numbers. They build on each other: the checks of address settings let their keywords pass
 * and hand the rest to the CIDR checks, which share one helper. Nothing is stored between calls.
 */
#include "vxq-api-types/formats.hpp"

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "schema/formats.hpp"
#include "text/error.hpp"
#include "text/number.hpp"

namespace vxq {
namespace {

// The part before the colon can't contain one, so the text splits at its first colon:
// "local:iso/a.iso" is "local" and "iso/a.iso". The first part needs two characters or more, the
// second at least one.
constinit const text::Regex volume_id{R"(^(?i)([a-z][a-z0-9\-\_\.]*[a-z0-9]):(.+)$)"};
constinit const text::Regex sdn_id{"^(?i)[a-z][a-z0-9]+$"};
constinit const text::Regex sdn_controller_id{"^(?i)[a-z][a-z0-9_-]*[a-z0-9]$"};
// Anchored at the start only, as it just recognises the prefix. Whether the rest is an address is
// left to verify_ipv6.
constinit const text::Regex link_local{"^(?i)fe80:"};
constinit const text::Regex any_case_interface_name{R"(^(?i)[a-z][a-z0-9_]{1,20}([:\.]\d+)?$)"};
constinit const text::Regex number_pair{R"(^(\d+):(\d+)$)"};
constinit const text::Regex number_or_range{R"(^(\d+)(?:-(\d+))?$)"};

// Takes a fixed message. Checks that quote the text in their message throw the Error themselves.
void require(bool fits, const char* message) {
  if (!fits) throw Error(message);
}

// Refers to its pattern without owning it, so the pattern has to outlive it. The two constants
// below refer to patterns with static storage.
struct Family {
  const text::Regex& address;
  std::uint64_t longest_prefix;
};
constexpr Family kIpv4{schema::ipv4_pattern, 32}, kIpv6{schema::ipv6_pattern, 128};

void check_cidr(std::string_view text, std::initializer_list<Family> families, const char* wrong_address) {
  std::size_t slash = text.find('/');
  require(slash != text.npos, "not a CIDR notation");
  // The address decides the family, and the family the longest prefix. As this comes before the
  // prefix is read, a text with both parts wrong is reported for its address.
  const auto* family =
      std::ranges::find_if(families, [&](const Family& f) { return f.address.matches(text.substr(0, slash)); });
  require(family != families.end(), wrong_address);
  auto prefix = text::to_unsigned(text.substr(slash + 1));
  require(prefix && *prefix <= 255, "not a valid CIDR notation");
  require(*prefix <= family->longest_prefix, "invalid prefix length in CIDR");
}

// Accepts 2 to 4094, both included, so tag 1 is refused.
void check_vlan_tag(std::uint64_t tag) {
  if (tag < 2 || tag > 4094) throw Error("invalid VLAN tag '{}'", tag);
}

}  // namespace

constinit const text::Regex url_encoded_pattern{R"re(^[\-%a-zA-Z0-9_.!~*'\(\)]*$)re"};
constinit const text::Regex tag_pattern{R"(^[a-zA-Z0-9_][a-zA-Z0-9_\-+.]*$)"};
constinit const text::Regex cpu_set_pattern{R"(^(\s*\d+(-\d+)?\s*)(,\s*\d+(-\d+)?\s*)?$)"};
constinit const text::Regex interface_name_pattern{R"(^[a-zA-Z][a-zA-Z0-9_]{1,20}([:\.]\d+)?$)"};
// Takes letters, marks and digits of any script, not just ASCII.
constinit const text::Regex bridge_name_pattern{R"(^[-.\p{L}\p{M}\p{Nl}\p{Pc}\d]+$)"};
// Unit letters are upper case and optional, with no space before them: "32G", "0.5T" and "1024"
// fit, "32g" and "32 G" don't.
constinit const text::Regex disk_size_pattern{R"(^(\d+(\.\d+)?)([KMGT])?$)"};
constinit const text::Regex config_id_pattern{R"(^[a-zA-Z][a-zA-Z0-9_\-]+$)"};
constinit const text::Regex storage_id_pattern{R"(^[a-zA-Z][a-zA-Z0-9\-_.]*[a-zA-Z0-9]$)"};
constinit const text::Regex time_zone_pattern{"^.*/.*$"};
// Between two hex digits at either end stand three to nine groups of four, as in
// "49.0001.1921.6800.1002.00" with four groups.
constinit const text::Regex isis_net_pattern{R"(^[a-fA-F0-9]{2}(\.[a-fA-F0-9]{4}){3,9}\.[a-fA-F0-9]{2}$)"};
// The second hex digit must be even, because the lowest bit of the first byte marks a multicast
// address. "BC:24:11:00:00:01" fits, "01:00:5E:00:00:01" doesn't.
constinit const text::Regex unicast_mac_pattern{"^[a-fA-F0-9][02468aceACE](?::[a-fA-F0-9]{2}){5}$"};

void verify_dns_name(std::string_view text) { require(schema::domain_pattern.matches(text), "not a valid dns name"); }

void verify_address(std::string_view text) {
  require(schema::domain_pattern.matches(text) || schema::ip_pattern.matches(text), "not a valid address");
}

void verify_ip(std::string_view text) { require(schema::ip_pattern.matches(text), "not a valid IP address"); }
void verify_ipv4(std::string_view text) { require(schema::ipv4_pattern.matches(text), "not a valid IPv4 address"); }
void verify_ipv6(std::string_view text) { require(schema::ipv6_pattern.matches(text), "not a valid IPv6 address"); }

void verify_ip_with_ll_iface(std::string_view text) {
  std::size_t percent = text.find('%');
  // "fe80::1%eth0" is cut at the percent sign and "fe80::1" is checked alone. If the prefix or the
  // interface name doesn't fit, the whole text, percent sign included, is judged as a plain
  // address.
  if (percent != text.npos && link_local.matches(text) && any_case_interface_name.matches(text.substr(percent + 1)))
    return verify_ipv6(text.substr(0, percent));
  verify_ip(text);
}

void verify_cidr(std::string_view text) { check_cidr(text, {kIpv4, kIpv6}, "not a valid IP address in CIDR"); }
void verify_ipv4_cidr(std::string_view text) { check_cidr(text, {kIpv4}, "not a valid IPv4 address"); }
void verify_ipv6_cidr(std::string_view text) { check_cidr(text, {kIpv6}, "not a valid IPv6 address"); }

void verify_ipv4_netmask(std::string_view text) {
  for (int prefix = 0; prefix <= 32; ++prefix) {
    // Shifts 64 bits because prefix 0 shifts by 32, which is undefined for a 32-bit value; the
    // cast then keeps the low half. Prefix 24 shifts by 8 and gives 255.255.255.0.
    auto mask = static_cast<std::uint32_t>(~std::uint64_t{0} << (32 - prefix));
    if (text == fmt::format("{}.{}.{}.{}", mask >> 24, mask >> 16 & 255, mask >> 8 & 255, mask & 255)) return;
  }
  throw Error("not a valid ipv4 netmask");
}

void verify_ipv4_config(std::string_view text) {
  if (text != "dhcp" && text != "manual") verify_ipv4_cidr(text);
}

void verify_ipv6_config(std::string_view text) {
  if (text != "dhcp" && text != "auto" && text != "manual") verify_ipv6_cidr(text);
}

void verify_volume_id(std::string_view text) { require(volume_id.matches(text), "not a valid volume id"); }

void verify_drive_file(std::string_view text) {
  if (text != "none" && text != "cdrom" && !text.starts_with('/')) verify_volume_id(text);
}

void verify_mount_point_path(std::string_view text) {
  // Looks for whole path components, so "/data..old" passes while "/data/../old" doesn't.
  require(!text.contains("/./") && !text.contains("/../") && !text.ends_with("/..") && !text.starts_with("../"),
          "illegal character sequence for mount point");
}

void verify_device_string(std::string_view text) {
  require(text.starts_with("/dev") && !text.contains("/.."), "not a valid device string");
}

void verify_phys_bits(std::string_view text) {
  auto bits = text::to_unsigned(text);
  require(bits && *bits >= 8 && *bits <= 64, "invalid number of bits");
}

void verify_sdn_id(std::string_view text) {
  // The length is tested apart from the pattern to get a message of its own. With the pattern
  // below, an ID has two to eight characters.
  require(text.size() <= 8, "SDN ID cannot be longer than 8 characters");
  require(sdn_id.matches(text), "SDN ID contains illegal characters");
}

void verify_sdn_controller_id(std::string_view text) {
  require(text.size() <= 64, "SDN controller ID cannot be longer than 64 characters");
  require(sdn_controller_id.matches(text), "SDN controller ID contains illegal characters");
}

void verify_bgp_rt(std::string_view text) {
  if (!number_pair.matches(text)) throw Error("invalid BGP RT: '{}'", text);
  // The pattern has made sure of exactly one colon with digits on both sides, so this can't fail.
  // It does not limit how many digits there are, which is why both numbers are still tested after
  // conversion.
  std::size_t colon = text.find(':');
  auto asn = text::to_unsigned(text.substr(0, colon)), vni = text::to_unsigned(text.substr(colon + 1));
  if (!asn || *asn > UINT32_MAX) throw Error("Invalid ASN in BGP RT: {}", text);
  if (!vni || *vni > UINT32_MAX) throw Error("Invalid VNI in BGP RT: {}", text);
  // A VNI has 24 bits, so 16777215 is the highest. "65000:16777216" passes the 32-bit test above
  // and fails here.
  if (*vni >= 1 << 24) throw Error("invalid VNI in BGP RT: '{}'", text);
}

void verify_vlan_id_or_range(std::string_view text) {
  if (!number_or_range.matches(text)) throw Error("invalid VLAN configuration '{}'", text);
  // Without a dash, find gives npos, which min turns into the length of the text. The part before
  // the "dash" is then the whole text, and the line after next returns once that single tag is
  // checked.
  std::size_t dash = std::min(text.find('-'), text.size());
  std::uint64_t first = text::parse_unsigned(text.substr(0, dash), UINT16_MAX);
  if (dash == text.size()) return check_vlan_tag(first);
  std::uint64_t last = text::parse_unsigned(text.substr(dash + 1), UINT16_MAX);
  check_vlan_tag(first);
  check_vlan_tag(last);
  // Comes last, so tags out of bounds are reported first: "200-5000" fails for tag 5000, "200-100"
  // for its order. Equal ends such as "5-5" are refused too.
  if (first >= last) throw Error("VLAN range must go from lower to higher tag: '{}'", text);
}

}  // namespace vxq
