/*
 * Builds socket addresses for the system calls: from raw bytes, from the path of a unix socket, or
 * by asking the resolver for a host name. Addresses from look_up() carry no port; at_port()
 * returns a copy that has one.
 */
#include "sys/address.hpp"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/un.h>

#include "sys/blocking.hpp"
#include "text/system_error.hpp"

namespace sys {

Address::Address(const void* address, std::size_t length)
    : size(static_cast<socklen_t>(std::min(length, sizeof storage))) {
  std::memcpy(&storage, address, size);
}

Address Address::of_path(std::string_view path) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  // A path that fills the whole array is refused too, as it would leave no room for the final NUL.
  if (path.size() >= sizeof address.sun_path) throw SystemError(ENAMETOOLONG);
  path.copy(address.sun_path, path.size());
  const bool is_file = !path.starts_with('\0');
  // The length of a file's path includes the final NUL, that of a name that begins with NUL
  // doesn't: there each byte counted would belong to the name. "/run/a" adds 7 bytes to the
  // offset.
  return {&address, offsetof(sockaddr_un, sun_path) + path.size() + is_file};
}

Address Address::at_port(std::uint16_t port) const {
  Address same = *this;
  auto* ip = reinterpret_cast<sockaddr*>(&same.storage);
  (ip->sa_family == AF_INET6 ? reinterpret_cast<sockaddr_in6*>(ip)->sin6_port
                             : reinterpret_cast<sockaddr_in*>(ip)->sin_port) = htons(port);
  return same;
}

std::vector<Address> look_up(const std::string& host) {
  about_to_block("looking up", host);
  addrinfo* found = nullptr;
  // Without a socket type the resolver would list an address once for each type.
  const addrinfo wanted{.ai_socktype = SOCK_STREAM};
  const int failed = ::getaddrinfo(host.c_str(), nullptr, &wanted, &found);
  // "No address" proves nothing: a name server that can't ask others may still remember that there is no IPv6 address.
  if (failed == EAI_NONAME) throw NoSuchHost("{}", ::gai_strerror(failed));
  if (failed) throw Error("{}", ::gai_strerror(failed));
  // Keeps the head of the list, since the loop below moves found along.
  const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(found, ::freeaddrinfo);
  std::vector<Address> addresses;
  for (; found; found = found->ai_next) addresses.emplace_back(found->ai_addr, found->ai_addrlen);
  return addresses;
}

}  // namespace sys
