#include "http/address.hpp"

#include <algorithm>

#include "text/number.hpp"

namespace http {

namespace ip = boost::asio::ip;

static ip::address_v6::bytes_type mapped(const ip::address& address) {
  return (address.is_v4() ? ip::make_address_v6(ip::v4_mapped, address.to_v4()) : address.to_v6()).to_bytes();
}

// Every request needs it, and for IPv4 clients the library's own way is many times slower.
std::string SocketAddress::ip_text() const {
  if (ip.is_v6() && !ip.to_v6().is_v4_mapped()) return ip.to_string();
  std::string text = ip.is_v6() ? "::ffff:" : "";
  const auto bytes = mapped(ip);
  for (std::size_t i = 12; i < bytes.size(); ++i) text.append(std::to_string(bytes[i])).append(i < 15 ? "." : "");
  return text;
}

std::string SocketAddress::text() const {
  const std::string host = ip.is_v6() ? "[" + ip_text() + "]" : ip_text();
  return host + ":" + std::to_string(port);
}

std::string SocketAddress::party() const {
  if (ip.is_v4() || ip.to_v6().is_v4_mapped()) return ip_text();
  auto network = ip.to_v6().to_bytes();
  std::fill(network.begin() + 7, network.end(), 0);
  return ip::address_v6(network).to_string() + "/56";
}

std::optional<ip::address> parse_ip(std::string_view text) {
  boost::system::error_code error;
  auto address = ip::make_address(text, error);
  if (error) return {};
  return address;
}

std::optional<SocketAddress> parse_socket_address(std::string_view text) {
  const auto colon = text.rfind(':');
  if (colon == std::string_view::npos) return {};
  std::string_view host = text.substr(0, colon);
  const bool bracketed = host.starts_with('[') && host.ends_with(']');
  if (bracketed) host = host.substr(1, host.size() - 2);
  const auto ip = parse_ip(host);
  const auto port = text::to_unsigned(text.substr(colon + 1));
  if (!ip || ip->is_v6() != bracketed || !port || *port > 65535) return {};
  return SocketAddress{*ip, static_cast<std::uint16_t>(*port)};
}

bool contains(const Cidr& network, const ip::address& address) {
  const auto a = mapped(network.address), b = mapped(address);
  const unsigned bits = std::min(network.prefix + (network.address.is_v4() ? 96U : 0U), 128U);
  if (!std::equal(a.begin(), a.begin() + bits / 8, b.begin())) return false;
  return bits % 8 == 0 || (a[bits / 8] ^ b[bits / 8]) >> (8 - bits % 8) == 0;
}

}  // namespace http
