// Where the packages of this host come from. All this blocks.
#pragma once
#include "apt/standard.hpp"

namespace apt {

APTRepositoriesResult get_repositories(HostProduct product);

// Switches one entry on or off; the index counts the file's entries from 0.
void change_repository(const std::string& path, std::uint64_t index, std::optional<bool> enabled,
                       const std::optional<std::string>& digest);

}  // namespace apt
