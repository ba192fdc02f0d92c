// Addresses and host names as installers read them: each has one form in which it is written.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "schema/formats.hpp"
#include "schema/schema.hpp"

namespace installer {

// IPv4 or IPv6; the latter as RFC 5952 recommends it.
struct IpAddress {
  std::string text;
  bool is_ipv6 = false;

  static IpAddress parse(std::string_view text);
  const std::string& to_string() const { return text; }
  static constexpr auto text_form() {
    return schema::StringSchema{
        .description = "IP (IPv4 or IPv6) address.", .max_length = 39, .format = &schema::ip_pattern};
  }
};

// An address with the length of its prefix. Without one it stands for itself alone.
struct Cidr {
  IpAddress address;
  std::uint8_t prefix = 0;

  static Cidr parse(std::string_view text);
  std::string to_string() const;
  static constexpr auto text_form() {
    return schema::StringSchema{.description = "IP address (IPv4 or IPv6) with netmask (CIDR notation).",
                                .max_length = 43,
                                .format = &schema::cidr_pattern};
  }
};

// Always six pairs of capitals.
struct MacAddress {
  std::string text;

  static MacAddress parse(std::string_view text);
  const std::string& to_string() const { return text; }
  static constexpr auto text_form() {
    return schema::StringSchema{
        .description = "MAC address", .min_length = 17, .max_length = 17, .format = &mac_pattern};
  }
  static const text::Regex mac_pattern;
};

// Throws what is wrong with a name that must have a host part and a domain.
void check_fqdn(std::string_view name);

}  // namespace installer
