// Addresses of servers and of what they serve. No error repeats the text it is about, which may hold a password.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace http {

// user:password@host:8006, of which only the host must be there.
struct Authority {
  std::optional<std::string> user_info;  // as it stands there
  std::string host;                      // an IPv6 address in brackets
  std::optional<std::uint16_t> port;
};
Authority parse_authority(std::string_view text);

// "host:port", with brackets around an IPv6 address.
std::string format_authority(std::string_view host, std::uint16_t port);

// https://host:8006/path?query, or only an authority.
struct Url {
  std::string scheme;  // in lower case; empty without one
  Authority authority;
  std::string target = "/";  // path and query
};
Url parse_url(std::string_view text);

}  // namespace http
