// This host's name, and how it was started.
#pragma once
#include <string>

namespace sys {

// The host name without its domain: it names the local node.
std::string nodename();

// `root` is where /sys is.
bool is_legacy_boot(const std::string& root = "");  // not through EFI
bool is_secure_boot_off(const std::string& root = "");

}  // namespace sys
