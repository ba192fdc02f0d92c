// Where a socket is, as the system wants it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <sys/socket.h>
#include <vector>

#include "text/error.hpp"

namespace sys {

struct Address {
  sockaddr_storage storage{};
  socklen_t size = 0;

  Address(const void* address, std::size_t length);
  static Address of_path(std::string_view path);  // of a unix socket; where it begins with a NUL byte, no file exists

  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }
  Address at_port(std::uint16_t port) const;
};

struct NoSuchHost : Error {
  using Error::Error;
};

// The addresses of a host, the best one first, without a port. Blocks for as long as its name servers are silent, and
// throws what the system says about the name: as NoSuchHost where it doesn't exist.
std::vector<Address> look_up(const std::string& host);

}  // namespace sys
