// The HTTP proxy that requests may go through, and its form in the configuration: http://user:password@host:port
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace http {

struct ProxySettings {
  std::string host;
  std::uint16_t port = 0;
  std::optional<std::string> credentials;  // user:password, as the URL has them
  bool always_tunnel = false;              // also to servers without TLS
};

ProxySettings parse_proxy_url(std::string_view text);
std::string proxy_url_string(const ProxySettings& proxy);

// Throws unless the text can be the proxy of the node's configuration.
void check_http_proxy_value(std::string_view text);

}  // namespace http
