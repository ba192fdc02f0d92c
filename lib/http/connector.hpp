// Opens connections to servers. Only for the sources of this library.
#pragma once
#include "http/client.hpp"
#include "http/socket.hpp"
#include "http/url.hpp"
#include "sys/address.hpp"

namespace http {

// A new socket that is connected to this address.
Async<std::shared_ptr<Socket>> connect_to(sys::Address address);

struct Server {
  bool tls = true;
  std::string host;
  std::uint16_t port = 0;

  std::string authority() const { return format_authority(host, port); }
  std::string url() const { return fmt::format("http{}://{}/", tls ? "s" : "", authority()); }
  auto operator<=>(const Server&) const = default;
};

// Connects directly or through the proxy. Every step has a time limit. Throws ConnectError.
Async<std::shared_ptr<Socket>> open_connection(Server server, std::shared_ptr<const SimpleClientOptions> options);

// Whether the proxy itself gets the requests, and not a tunnel through it.
bool is_forwarded(const Server& server, const SimpleClientOptions& options);

std::string basic_authorization(std::string_view credentials);

}  // namespace http
