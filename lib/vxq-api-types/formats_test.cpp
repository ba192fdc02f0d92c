/*
 * Holds the checks of parameter texts against tables of samples, one table for the verify
 * functions and one for the patterns. Each row pairs a check with texts that must pass and texts
 * that must not. For the verify functions the complete error message is compared as well, so
 * rewording a message breaks a test here. The rows are independent of each other, and a failing
 * text doesn't stop the ones after it.
 */
#include "vxq-api-types/formats.hpp"

#include <gtest/gtest.h>

#include "text/error.hpp"
#include "text/testing.hpp"

namespace vxq {
namespace {

// Covers the checks that throw. A good text must raise nothing, and a bad one must raise exactly
// the message next to it, which also fixes the order of checks where a text is wrong in two ways.
TEST(Formats, SayWhatIsWrong) {
  struct Case {
    // The checks return nothing, so a pass shows only as the absence of an exception.
    void (*verify)(std::string_view);
    std::vector<std::string> good;
    // The text to refuse, then the whole message expected for it, not a part of it.
    std::vector<std::pair<std::string, std::string>> bad;
  };
  // Exactly 64 characters, the longest controller ID that is expected to pass. With "!" added it
  // has 65 characters and a bad one among them; the message expected is the one about length, so
  // length has to be checked before the characters.
  std::string long_id(64, 'a');
  // Many rows sit on a boundary. A prefix length of 33 is refused as a length, but 256 as
  // notation, so the two fail at different steps. "+024" passes as 24. A VNI of 16777215 fits in
  // 24 bits and 16777216 doesn't; an ASN of 4294967296 is one more than 32 bits hold. For
  // "100-04095" the message quotes 4095, the number that was read, and not the text as given.
  Case cases[] = {
      {verify_dns_name,
       {"host", "a.b-c.d", "1host"},
       {{"-host", "not a valid dns name"}, {"host.", "not a valid dns name"}, {"host\n", "not a valid dns name"}}},
      {verify_address, {"999.0.0.1", "::1"}, {{"a_b", "not a valid address"}}},
      {verify_ip_with_ll_iface,
       {"10.0.0.1", "fe80::1", "FE80::1%eth0"},
       {{"10.0.0.1%eth0", "not a valid IP address"},
        {"fe80::1%-", "not a valid IP address"},
        {"fe80:x%eth0", "not a valid IPv6 address"}}},
      {verify_cidr,
       {"10.0.0.0/8", "10.0.0.0/+024", "fe80::1/64"},
       {{"10.0.0.0", "not a CIDR notation"},
        {"10.01.0.1/8", "not a valid IP address in CIDR"},
        {"10.0.0.0/", "not a valid CIDR notation"},
        {"10.0.0.0/8/8", "not a valid CIDR notation"},
        {"10.0.0.0/256", "not a valid CIDR notation"},
        {"10.0.0.0/33", "invalid prefix length in CIDR"},
        {"fe80::1/129", "invalid prefix length in CIDR"}}},
      {verify_ipv4_netmask,
       {"0.0.0.0", "128.0.0.0", "255.255.254.0", "255.255.255.255"},
       {{"255.255.0.255", "not a valid ipv4 netmask"}, {"255.255.255.00", "not a valid ipv4 netmask"}}},
      {verify_ipv4_config,
       {"dhcp", "manual", "10.0.0.1/24"},
       {{"DHCP", "not a CIDR notation"}, {"auto", "not a CIDR notation"}, {"::1/64", "not a valid IPv4 address"}}},
      {verify_ipv6_config, {"auto", "::1/64"}, {{"10.0.0.1/24", "not a valid IPv6 address"}}},
      {verify_drive_file,
       {"none", "cdrom", "/dev/sdb", "Local-LVM:vm-100-disk-0"},
       {{"", "not a valid volume id"},
        {"CDROM", "not a valid volume id"},
        {"local:", "not a valid volume id"},
        {"1local:x", "not a valid volume id"},
        {"a:x", "not a valid volume id"}}},
      {verify_mount_point_path,
       {"/mnt/data", "", "..", "/mnt/..data"},
       {{"/mnt/./x", "illegal character sequence for mount point"},
        {"/mnt/../x", "illegal character sequence for mount point"},
        {"/mnt/..", "illegal character sequence for mount point"},
        {"../x", "illegal character sequence for mount point"}}},
      {verify_device_string,
       {"/dev/ttyUSB0", "/dev"},
       {{"/dev/x/..", "not a valid device string"}, {"/tmp/x", "not a valid device string"}}},
      {verify_phys_bits,
       {"8", "+42", "64"},
       {{"7", "invalid number of bits"}, {"-8", "invalid number of bits"}, {"host", "invalid number of bits"}}},
      {verify_sdn_id,
       {"zone1"},
       {{"z", "SDN ID contains illegal characters"}, {"zone12345", "SDN ID cannot be longer than 8 characters"}}},
      {verify_sdn_controller_id,
       {"ctl_1", long_id},
       {{long_id + "!", "SDN controller ID cannot be longer than 64 characters"},
        {"ctl-", "SDN controller ID contains illegal characters"}}},
      {verify_bgp_rt,
       {"65000:16777215"},
       {{"65000", "invalid BGP RT: '65000'"},
        {"4294967296:1", "Invalid ASN in BGP RT: 4294967296:1"},
        {"\u0661:1", "Invalid ASN in BGP RT: \u0661:1"},
        {"1:16777216", "invalid VNI in BGP RT: '1:16777216'"}}},
      {verify_vlan_id_or_range,
       {"100", "2-4094"},
       {{"1", "invalid VLAN tag '1'"},
        {"100-04095", "invalid VLAN tag '4095'"},
        {"100-100", "VLAN range must go from lower to higher tag: '100-100'"},
        {"70000", "number too large to fit in target type"},
        {"100 200", "invalid VLAN configuration '100 200'"}}},
  };
  // EXPECT rather than ASSERT lets the loops go on after a failure, and the streamed text tells
  // which sample it was.
  for (const Case& test : cases) {
    for (const std::string& text : test.good) EXPECT_NO_THROW(test.verify(text)) << text;
    // The lambda captures a structured binding, which the language allows from C++20 on.
    for (const auto& [text, message] : test.bad) EXPECT_EQ(outcome([&] { test.verify(text); }), message) << text;
  }
}

// Covers the patterns, which only answer yes or no, so there is no message to compare.
TEST(Formats, Match) {
  struct Case {
    // A reference, so the shared pattern object itself is tried and no copy is made.
    const text::Regex& pattern;
    // Views are enough here because they point at string literals, which live as long as the
    // program.
    std::vector<std::string_view> good, bad;
  };
  // The unit of a disk size may be left out ("7"), but it is one capital letter directly after the
  // number. The address starting with 01 is refused because the lowest bit of its first byte is
  // set, which marks multicast; BC ends in a 0 bit. The MAC address with a newline at its end
  // catches an end anchor that would also match just before a final newline.
  Case cases[] = {
      {url_encoded_pattern, {"", "a%20b"}, {"a b"}},
      {tag_pattern, {"Web-1.x+y"}, {"-a", ""}},
      {cpu_set_pattern, {"0", "0-3, 8-11 "}, {"1,2,3", "a"}},
      {interface_name_pattern, {"eth0", "eth0.100"}, {"e", "0eth"}},
      {bridge_name_pattern, {"vmbr0", "br\u00FCcke_1.x"}, {"a b", ""}},
      {disk_size_pattern, {"32G", "1.5T", "7"}, {"32g", "32 G", "32GB"}},
      {config_id_pattern, {"Map_1"}, {"a", "1a"}},
      {storage_id_pattern, {"local-lvm"}, {"local-", "a"}},
      {time_zone_pattern, {"Europe/Vienna"}, {"UTC"}},
      {isis_net_pattern, {"47.0023.0000.0000.0000.0000.0000.0000.1900.0004.00"}, {"47.0023.00"}},
      {unicast_mac_pattern, {"BC:24:11:00:00:01"}, {"01:00:5e:00:00:01", "BC:24:11:00:00:01\n"}},
  };
  for (const Case& test : cases) {
    for (std::string_view text : test.good) EXPECT_TRUE(test.pattern.matches(text)) << text;
    for (std::string_view text : test.bad) EXPECT_FALSE(test.pattern.matches(text)) << text;
  }
}

}  // namespace
}  // namespace vxq
