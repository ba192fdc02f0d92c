/*
 * Takes the node's name from uname() and the way it was booted from the EFI files that the kernel
 * shows under /sys.
 */
#include "sys/host.hpp"

#include <sys/utsname.h>
#include <unistd.h>

#include "sys/read.hpp"
#include "text/error.hpp"
#include "text/utf8.hpp"

namespace sys {

std::string nodename() {
  utsname host;
  if (uname(&host) != 0) throw Error("failed to get nodename");
  const std::string full = host.nodename;
  if (!text::is_utf8(full)) throw Error("non utf-8 nodename not supported");
  // "node1.example.com" gives "node1"; without a dot find() returns npos and the whole name stays.
  return full.substr(0, full.find('.'));
}

bool is_legacy_boot(const std::string& root) { return access((root + "/sys/firmware/efi").c_str(), F_OK) != 0; }

bool is_secure_boot_off(const std::string& root) {
  try {
    // Four bytes of attributes, then the value.
    std::string variable =
        read_file(root + "/sys/firmware/efi/efivars/SecureBoot-8be4df61-93ca-11d2-aa0d-00e098032b8c");
    return variable.size() < 5 || variable[4] != 1;
  } catch (const Error&) {
    // A variable that can't be read, as on a host without EFI, counts as off.
    return true;
  }
}

}  // namespace sys
