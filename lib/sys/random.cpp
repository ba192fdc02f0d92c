/*
 * Draws bytes from the kernel's generator and UUIDs from its file in /proc.
 */
#include "sys/random.hpp"

#include <sys/random.h>

#include "sys/read.hpp"
#include "text/system_error.hpp"

namespace sys {

std::string random_bytes(std::size_t count) {
  std::string bytes(count, '\0');
  ssize_t got = getrandom(bytes.data(), bytes.size(), 0);
  if (got < 0) throw SystemError();
  // A large request may be cut short by a signal; a partly zero result must not pass as random.
  if (static_cast<std::size_t>(got) != count) throw Error("short getrandom read");
  return bytes;
}

std::string random_uuid() {
  std::string uuid = read_file("/proc/sys/kernel/random/uuid");
  uuid.pop_back();  // the line feed
  return uuid;
}

}  // namespace sys
