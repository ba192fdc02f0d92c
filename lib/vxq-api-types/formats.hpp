// The text formats of the hypervisor clusters' parameters. Answers are read without them.
//   StringSchema{.max_length = 255, .format = vxq::verify_dns_name}
#pragma once
#include "text/regex.hpp"

namespace vxq {

extern const text::Regex url_encoded_pattern;  // may be empty
extern const text::Regex tag_pattern;
extern const text::Regex cpu_set_pattern;  // one or two numbers or ranges
extern const text::Regex interface_name_pattern;
extern const text::Regex bridge_name_pattern;
extern const text::Regex disk_size_pattern;  // 32G, 1.5T
extern const text::Regex config_id_pattern;  // configuration keys, mappings, snapshots
extern const text::Regex storage_id_pattern;
extern const text::Regex time_zone_pattern;
extern const text::Regex isis_net_pattern;
extern const text::Regex unicast_mac_pattern;

// Each throws an Error that says what is wrong.
void verify_dns_name(std::string_view text);
void verify_address(std::string_view text);  // a DNS name or an IP address
void verify_ip(std::string_view text);
void verify_ipv4(std::string_view text);
void verify_ipv6(std::string_view text);
void verify_ip_with_ll_iface(std::string_view text);  // also fe80::1%eth0
void verify_cidr(std::string_view text);
void verify_ipv4_cidr(std::string_view text);
void verify_ipv6_cidr(std::string_view text);
void verify_ipv4_netmask(std::string_view text);
void verify_ipv4_config(std::string_view text);  // dhcp, manual or an address with its prefix length
void verify_ipv6_config(std::string_view text);  // auto too

void verify_volume_id(std::string_view text);   // local:iso/x.iso
void verify_drive_file(std::string_view text);  // none, cdrom, a path or a volume
void verify_mount_point_path(std::string_view text);
void verify_device_string(std::string_view text);  // a path below /dev
void verify_phys_bits(std::string_view text);

void verify_sdn_id(std::string_view text);  // of a zone or vnet
void verify_sdn_controller_id(std::string_view text);
void verify_bgp_rt(std::string_view text);            // 65000:100
void verify_vlan_id_or_range(std::string_view text);  // 100, 100-200

}  // namespace vxq
