// Files read as a whole, also those of /proc and /sys, which don't know their size. They fail with a SystemError.
#pragma once
#include <optional>
#include <string>

namespace sys {

// What only root may write is read only where the file and its directory belong to him: whoever else owns one of them
// may have put the file there.
enum class Writer : bool { kAnybody, kRoot };

std::string read_file(const std::string& path, Writer writer = Writer::kAnybody);
std::string read_named_file(const std::string& path);  // whose name stands in the error
// Nothing where there is none.
std::optional<std::string> read_file_if_exists(const std::string& path, Writer writer = Writer::kAnybody);
std::string read_first_line(const std::string& path);  // with its line feed; must be UTF-8

}  // namespace sys
