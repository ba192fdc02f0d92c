// Files read as a whole, also those of /proc and /sys, which don't know their size. They fail with a SystemError.
#pragma once
#include <optional>
#include <string>

namespace sys {

std::string read_file(const std::string& path);
std::string read_named_file(const std::string& path);                     // whose name stands in the error
std::optional<std::string> read_file_if_exists(const std::string& path);  // nothing where there is none
std::string read_first_line(const std::string& path);                     // with its line feed; must be UTF-8

}  // namespace sys
