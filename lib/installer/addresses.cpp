#include "installer/addresses.hpp"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <charconv>

#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace installer {

constinit const text::Regex MacAddress::mac_pattern{"([a-fA-F0-9]{2}:){5}[a-fA-F0-9]{2}"};

IpAddress IpAddress::parse(std::string_view text) {
  std::array<unsigned char, 16> bytes{};
  std::array<char, INET6_ADDRSTRLEN> out;
  const std::string given(text);
  const bool is_plain = !text.contains('\0');
  if (is_plain && ::inet_pton(AF_INET, given.c_str(), bytes.data()) == 1) return {given};
  if (!is_plain || ::inet_pton(AF_INET6, given.c_str(), bytes.data()) != 1) throw Error("invalid IP address");
  auto group = [&](std::size_t i) { return bytes[2 * i] << 8 | bytes[2 * i + 1]; };
  // The library writes these with an IPv4 address in them.
  if (group(6) != 0 && std::all_of(bytes.begin(), bytes.begin() + 12, [](auto byte) { return byte == 0; }))
    return {fmt::format("::{:x}:{:x}", group(6), group(7)), true};
  return {::inet_ntop(AF_INET6, bytes.data(), out.data(), out.size()), true};
}

Cidr Cidr::parse(std::string_view text) {
  const std::size_t slash = std::min(text.find('/'), text.size());
  const IpAddress address = IpAddress::parse(text.substr(0, slash));
  const std::uint8_t longest = address.is_ipv6 ? 128 : 32;
  if (slash == text.size()) return {address, longest};
  const auto prefix = text::to_unsigned(text.substr(slash + 1));
  if (!prefix || *prefix > longest) throw Error("invalid netmask");
  return {address, static_cast<std::uint8_t>(*prefix)};
}

std::string Cidr::to_string() const { return fmt::format("{}/{}", address.text, prefix); }

MacAddress MacAddress::parse(std::string_view text) {
  const std::vector<std::string_view> pieces = text::split(text, ':');
  MacAddress address;
  for (std::string_view piece : pieces) {
    std::uint8_t byte = 0;
    const auto [end, error] = std::from_chars(piece.data(), piece.data() + piece.size(), byte, 16);
    if (error != std::errc() || end != piece.data() + piece.size() || pieces.size() != 6)
      throw Error("invalid MAC address");
    address.text += fmt::format("{}{:02X}", address.text.empty() ? "" : ":", byte);
  }
  return address;
}

void check_fqdn(std::string_view name) {
  constexpr std::size_t kLongest = 253, kLongestLabel = 63;
  auto is_alphanumeric = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
  };
  if (name.size() > kLongest) throw Error("FQDN too long: {} > {}", name.size(), kLongest);
  const std::vector<std::string_view> labels = text::split(name, '.');
  for (std::string_view label : labels) {
    const bool is_valid = !label.empty() && label.size() <= kLongestLabel && is_alphanumeric(label.front()) &&
                          is_alphanumeric(label.back()) &&
                          std::ranges::all_of(label, [&](char c) { return c == '-' || is_alphanumeric(c); });
    if (!is_valid)
      throw Error("FQDN must only consist of alphanumeric characters and dashes. Invalid part: '{}'", label);
  }
  if (labels.size() == 1) throw Error("missing hostname part");
  if (labels[0].find_first_not_of("0123456789") == labels[0].npos) throw Error("hostname cannot be purely numeric");
}

}  // namespace installer
