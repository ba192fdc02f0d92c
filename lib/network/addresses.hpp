// Addresses as the interfaces file and the API write them.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace network {

struct Address {
  std::string address;                 // without the prefix
  std::optional<std::uint8_t> prefix;  // within the range of its family
  bool is_ipv6 = false;

  std::string_view family() const { return is_ipv6 ? "IPv6" : "IPv4"; }
  std::uint8_t longest_prefix() const { return is_ipv6 ? 128 : 32; }
};

Address parse_address_or_cidr(std::string_view text);
Address parse_cidr(std::string_view text);  // refuses an address without a prefix

void check_prefix(const Address& address, std::uint64_t prefix);

// A dotted mask, such as 255.255.255.0, as the length of its prefix.
std::optional<std::uint8_t> prefix_of_mask(std::string_view mask);

}  // namespace network
