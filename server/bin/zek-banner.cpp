// Tells whoever stands at the host's console where its web interface is: writes the text above the login prompt.
#include <arpa/inet.h>
#include <fmt/ranges.h>
#include <memory>
#include <vector>

#include "server/host/daemons.hpp"
#include "sys/address.hpp"
#include "sys/host.hpp"
#include "text/complain.hpp"
#include "text/system_error.hpp"

namespace {

// A host whose name can't be read still gets a banner: "INVALID" goes on to addresses(), which
// looks it up like any other name.
std::string host_name() {
  try {
    return sys::nodename();
  } catch (const Error& error) {
    text::complain("Failed to retrieve hostname: {}", error.message());
    return "INVALID";
  }
}

// Empty where only this host itself reaches the address.
std::string url(const sockaddr& address) {
  // Sized for the longest IPv6 text and its final zero, so IPv4 fits too.
  char ip[INET6_ADDRSTRLEN];
  if (address.sa_family == AF_INET) {
    const in_addr& v4 = reinterpret_cast<const sockaddr_in&>(address).sin_addr;
    if (ntohl(v4.s_addr) >> 24 == 127) return "";
    return fmt::format(" https://{}:{}/", inet_ntop(AF_INET, &v4, ip, sizeof ip), server::kApiPort);
  }
  const auto& v6 = reinterpret_cast<const sockaddr_in6&>(address);
  if (IN6_IS_ADDR_LOOPBACK(&v6.sin6_addr)) return "";
  // A link-local address is ambiguous without its interface, so a scope other than 0 is appended:
  // scope 2 gives "%2" inside the brackets.
  const std::string scope = v6.sin6_scope_id ? fmt::format("%{}", v6.sin6_scope_id) : "";
  return fmt::format(" https://[{}{}]:{}/", inet_ntop(AF_INET6, &v6.sin6_addr, ip, sizeof ip), scope, server::kApiPort);
}

// Failures come back as text for the banner, so main() still writes the file and the console shows
// the reason.
std::string addresses(const std::string& host) {
  std::vector<std::string> urls;
  try {
    for (const sys::Address& address : sys::look_up(host))
      if (std::string one = url(*address.get()); !one.empty()) urls.push_back(std::move(one));
  } catch (const Error& error) {
    return fmt::format("could not resolve hostname '{}': {}", host, error.message());
  }
  if (urls.empty()) return fmt::format("hostname '{}' does not resolve to any non-loopback address", host);
  return fmt::format("{}", fmt::join(urls, "\n"));
}

void write_issue(const std::string& text) {
  const std::unique_ptr<FILE, decltype(&fclose)> file(fopen("/etc/issue", "we"), fclose);
  // fwrite() may just fill the buffer, so a full disk can show up as late as fflush(); the result
  // of fclose() in the deleter is lost.
  if (!file || fwrite(text.data(), 1, text.size(), file.get()) != text.size() || fflush(file.get()) != 0)
    throw with_context("Unable to write banner to issue file", std::make_exception_ptr(SystemError()));
}

}  // namespace

int main() {
  try {
    const std::string rule(78, '-');
    write_issue(fmt::format(
        "\n{}\n\nWelcome to the Quorvex Fleet Console. Please use your web browser to\nconfigure this server - "
        "connect to:\n\n{}\n\n{}\n\n",
        rule, addresses(host_name()), rule));
    return 0;
  } catch (const std::exception&) {
    text::complain("{}", chain(std::current_exception()));
    return 1;
  }
}
