#include "http/proxy.hpp"

#include "http/url.hpp"
#include "text/error.hpp"

namespace http {

constexpr std::uint16_t kDefaultPort = 1080;

static Url parse(std::string_view text) {
  const std::size_t scheme = text.find("://");
  const std::string_view address = scheme == text.npos ? text : text.substr(scheme + 3);
  if (address.empty() || address.starts_with('/')) throw Error("missing proxy authority");
  Url url = parse_url(text);
  if (!url.scheme.empty() && url.scheme != "http") throw Error("unsupported proxy scheme '{}'", url.scheme);
  return url;
}

ProxySettings parse_proxy_url(std::string_view text) {
  try {
    Authority authority = parse(text).authority;
    return {.host = std::move(authority.host),
            .port = authority.port.value_or(kDefaultPort),
            .credentials = std::move(authority.user_info)};
  } catch (const Error& error) {
    throw Error("parse_proxy_url failed: {}", error.message());
  }
}

std::string proxy_url_string(const ProxySettings& proxy) {
  const std::string authority = format_authority(proxy.host, proxy.port);
  return proxy.credentials ? fmt::format("http://{}@{}", *proxy.credentials, authority) : "http://" + authority;
}

void check_http_proxy_value(std::string_view text) { parse(text); }

}  // namespace http
