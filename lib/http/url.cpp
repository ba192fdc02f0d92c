/*
 * Takes URLs and authorities apart and puts "host:port" together, throwing on what doesn't fit.
 * `parse_url` cuts off scheme, fragment and target and leaves the rest to `parse_authority`, which
 * `format_authority` also uses to check its result.
 */
#include "http/url.hpp"

#include <algorithm>

#include "http/address.hpp"
#include "http/http1.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace http {

static bool is_name_character(char c) {
  constexpr std::string_view kMarks = "-._~!$&'()*+,;=%";
  return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || kMarks.contains(c);
}

static bool is_host(std::string_view host) {
  if (!host.starts_with('[')) return !host.empty() && std::ranges::all_of(host, is_name_character);
  if (!host.ends_with(']')) return false;
  // Both brackets are there by now, so the length can't wrap around. An IPv4 address in brackets
  // is refused.
  const auto address = parse_ip(host.substr(1, host.size() - 2));
  return address && address->is_v6();
}

Authority parse_authority(std::string_view text) {
  Authority authority;
  // The last one counts, as user names may contain it: "root@pam:x@host" gives "root@pam:x" and
  // "host".
  if (const auto at = text.rfind('@'); at != std::string_view::npos) {
    authority.user_info = text.substr(0, at);
    text.remove_prefix(at + 1);
  }
  // In "[::1]" the last colon is part of the address. A bare "::1" is read as port 1 of the host
  // ":", which `is_host` then refuses.
  if (const auto colon = text.rfind(':'); colon != std::string_view::npos && !text.ends_with(']')) {
    const auto port = text::to_unsigned(text.substr(colon + 1));
    if (!port || *port > 65535 || text[colon + 1] == '+') throw Error("invalid port in a server's address");
    authority.port = static_cast<std::uint16_t>(*port);
    text = text.substr(0, colon);
  }
  if (!is_host(text)) throw Error("invalid host in a server's address");
  authority.host = text;
  return authority;
}

std::string format_authority(std::string_view host, std::uint16_t port) {
  const bool bare = host.contains(':') && !host.starts_with('[');
  std::string text = fmt::format("{}{}{}:{}", bare ? "[" : "", host, bare ? "]" : "", port);
  // Only for its error: a host with a slash or a space throws.
  parse_authority(text);
  return text;
}

Url parse_url(std::string_view text) {
  Url url;
  if (const auto end = text.find("://"); end != std::string_view::npos) {
    url.scheme = text::to_lower(text.substr(0, end));
    text.remove_prefix(end + 3);
    text = text.substr(0, text.find('#'));
    const auto path = std::min(text.find_first_of("/?"), text.size());
    url.target = text.substr(path);
    if (!url.target.starts_with('/')) url.target.insert(0, "/");
    if (!is_safe_target(url.target)) throw Error("invalid character in a URL");
    text = text.substr(0, path);
  }
  url.authority = parse_authority(text);
  return url;
}

}  // namespace http
