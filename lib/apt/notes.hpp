// Notes on the entries of repository files: who publishes them, and suites that don't fit the host's release.
#pragma once
#include "apt/files.hpp"

namespace apt {

std::vector<APTRepositoryInfo> collect_repository_infos(const std::vector<RepositoryFile>& files,
                                                        DebianCodename current, const std::string& lists);

inline constexpr const char* kLists = "/var/lib/apt/lists";

// Where APT keeps what it fetched last from this suite. The name is "InRelease" or "Release".
std::string apt_lists_release_path(const std::string& lists, std::string_view uri, std::string_view suite,
                                   std::string_view name);

}  // namespace apt
