/*
 * Takes apart addresses with an optional prefix length, and turns dotted IPv4 masks into such
 * lengths. What counts as an address is left to inet_pton. Malformed text and lengths out of range
 * are thrown as errors, whereas a mask that is none gives an empty result.
 */
#include "network/addresses.hpp"

#include <arpa/inet.h>
#include <bit>

#include "text/error.hpp"
#include "text/number.hpp"

namespace network {

static bool is_address(int family, const std::string& text) {
  // Large enough for either family; only the verdict is used.
  in6_addr bytes;
  return ::inet_pton(family, text.c_str(), &bytes) == 1;
}

Address parse_address_or_cidr(std::string_view text) {
  const std::size_t slash = std::min(text.find('/'), text.size());
  Address out{.address = std::string(text.substr(0, slash))};
  out.is_ipv6 = is_address(AF_INET6, out.address);
  const std::string_view digits = text.substr(slash);
  const std::size_t most_digits = out.is_ipv6 ? 3 : 2;
  // A null character would end the C string early, and inet_pton would judge only what stands
  // before it.
  if (out.address.contains('\0') || (!out.is_ipv6 && !is_address(AF_INET, out.address)) || digits == "/" ||
      digits.size() > most_digits + 1 || digits.find_first_not_of("0123456789", 1) < digits.size())
    throw Error("invalid address/mask '{}'", text);
  if (!digits.empty()) {
    const std::uint64_t prefix = text::parse_unsigned(digits.substr(1), UINT8_MAX);
    check_prefix(out, prefix);
    out.prefix = static_cast<std::uint8_t>(prefix);
  }
  return out;
}

Address parse_cidr(std::string_view text) {
  Address out = parse_address_or_cidr(text);
  if (!out.prefix) throw Error("missing netmask in '{}'", text);
  return out;
}

void check_prefix(const Address& address, std::uint64_t prefix) {
  if (prefix < 1 || prefix > address.longest_prefix())
    throw Error("{} mask '{}' is out of range (1..{}).", address.family(), prefix, address.longest_prefix());
}

std::optional<std::uint8_t> prefix_of_mask(std::string_view mask) {
  in_addr bytes;
  if (::inet_pton(AF_INET, std::string(mask).c_str(), &bytes) != 1) return {};
  const std::uint32_t bits = ntohl(bytes.s_addr);
  const int ones = std::countl_one(bits);
  return std::popcount(bits) == ones ? std::optional(static_cast<std::uint8_t>(ones)) : std::nullopt;
}

}  // namespace network
