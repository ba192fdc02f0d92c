// A log file with its numbered archives: log, log.1, log.2.zst, log.3.zst, …
#pragma once
#include <vector>

#include "sys/file.hpp"

namespace sys {

struct LogRotate {
  std::filesystem::path base;
  bool compress = true;                       // from the second archive on
  std::optional<std::size_t> max_files = {};  // the live file counts
  CreateOptions options = {};                 // of compressed archives
};

// Moves every file up by one if the live one has more than `max_size` bytes. Whoever writes it must open it again.
bool rotate_log_files(const LogRotate& set, std::uint64_t max_size);
void force_rotate_log_files(const LogRotate& set);

// Newest first; a gap ends the set.
std::vector<std::filesystem::path> rotated_file_names(const LogRotate& set);

// The whole text of one of these files, decompressed where its name ends in .zst.
std::string read_rotated_file(const std::filesystem::path& path);

}  // namespace sys
