/*
 * Moves a log file and its numbered archives up by one, compresses those from the second on, and
 * removes what exceeds the limit. The names found on disk decide what is moved, so the set is
 * listed anew for each rotation. Errors in compressing or renaming are thrown, while a file that
 * can't be removed is only complained about.
 */
#include "sys/rotation.hpp"

#include <unistd.h>

#include "sys/compression.hpp"
#include "text/complain.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

namespace fs = std::filesystem;

static fs::path numbered(const LogRotate& set, std::size_t index, bool compressed) {
  fs::path name = set.base;
  if (index > 0) name += fmt::format(".{}", index);
  if (compressed) name += ".zst";
  return name;
}

std::vector<fs::path> rotated_file_names(const LogRotate& set) {
  std::vector<fs::path> names;
  while (true) {
    std::error_code ignored;
    fs::path name = numbered(set, names.size(), false);
    if (!fs::exists(name, ignored)) {
      // Without the live file there is no set, even if archives exist. The live file itself is not
      // looked for in compressed form.
      if (names.empty() || !set.compress) return names;
      name = numbered(set, names.size(), true);
      if (!fs::exists(name, ignored)) return names;
    }
    names.push_back(std::move(name));
  }
}

bool rotate_log_files(const LogRotate& set, std::uint64_t max_size) {
  std::error_code error;
  std::uint64_t size = fs::file_size(set.base, error);
  if (error == std::errc::no_such_file_or_directory) return false;
  if (error) throw Error("unable to open {} - {}", text::quoted(set.base.native()), text::system_error(error.value()));
  // A file of exactly max_size bytes stays.
  if (size <= max_size) return false;
  force_rotate_log_files(set);
  return true;
}

void force_rotate_log_files(const LogRotate& set) {
  std::vector<fs::path> names = rotated_file_names(set);
  if (names.empty()) return;
  // Compressing comes first: where the disk is too full for it, all files stay in their places.
  for (std::size_t i = 1; set.compress && i < names.size(); ++i) {
    // An archive whose name already ends in .zst keeps it and is not compressed again.
    const fs::path before = std::exchange(names[i], numbered(set, i, true));
    if (before != names[i]) compress_file(before, names[i], set.options);
  }
  // The file moved to place 1 was live just now and stays uncompressed until the next rotation.
  auto place = [&](std::size_t i) { return numbered(set, i, set.compress && i > 1); };
  // From the oldest down, since a rename would overwrite a file that has not moved yet: log.1.zst
  // goes to log.2.zst before log goes to log.1.
  for (std::size_t i = names.size(); i > 0; --i)
    if (rename(names[i - 1].c_str(), place(i).c_str()) != 0) throw SystemError();
  // The archives now stand at 1 to names.size(). With max_files 3, the coming live file, .1 and .2
  // stay, and removal starts at 3. Without a limit the loop doesn't run.
  for (std::size_t i = set.max_files.value_or(names.size() + 1); i <= names.size(); ++i)
    if (unlink(place(i).c_str()) != 0 && errno != ENOENT)
      text::complain("could not remove {}: {}", text::quoted(place(i).native()), text::named_system_error(errno));
}

std::string read_rotated_file(const fs::path& path) {
  PieceReader file(path);
  std::string text;
  for (std::string_view piece = file.read(); !piece.empty(); piece = file.read()) text += piece;
  return text;
}

}  // namespace sys
