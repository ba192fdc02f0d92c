// The two formats of repository files. What is read and written again keeps its entries and comments.
#pragma once
#include "apt/records.hpp"

namespace apt {

struct RepositoryEntry : APTRepository {
  // Options whose value takes several lines, such as a whole key: as they stand in the file, by their position.
  std::map<std::size_t, std::string> long_options;
  bool operator==(const RepositoryEntry&) const = default;
};

struct RepositoryText {
  std::vector<RepositoryEntry> entries;
  std::string last_comment;  // what stands behind the last entry
  bool operator==(const RepositoryText&) const = default;
};

// Throws what is wrong with the first entry that can't be read or is incomplete.
RepositoryText parse_repositories(APTRepositoryFileType type, std::string_view text);
std::string write_repositories(const RepositoryText& repositories);

void set_entry_enabled(APTRepository& entry, bool enabled);

}  // namespace apt
