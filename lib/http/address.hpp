// Addresses of peers and the networks they lie in.
#pragma once
#include <boost/asio/ip/address.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace http {

struct SocketAddress {
  boost::asio::ip::address ip;
  std::uint16_t port = 0;

  std::string ip_text() const;
  std::string text() const;  // 192.0.2.7:8443, [2001:db8::1]:8443
  // Whom it counts for (see async/party.hpp): an IPv4 address, or the 56 bits that all IPv6 networks of one customer
  // have in common.
  std::string party() const;
  bool operator==(const SocketAddress&) const = default;
};

std::optional<SocketAddress> parse_socket_address(std::string_view text);
std::optional<boost::asio::ip::address> parse_ip(std::string_view text);

struct Cidr {
  boost::asio::ip::address address;
  std::uint8_t prefix = 0;  // leading bits that belong to the network
};

// An IPv4 address and its IPv4-mapped IPv6 form are the same address here.
bool contains(const Cidr& network, const boost::asio::ip::address& address);

}  // namespace http
