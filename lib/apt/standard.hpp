// The standard repositories of the products, and which entries of the host's files are them.
#pragma once
#include "apt/files.hpp"

namespace apt {

enum class HostProduct : std::uint8_t { vxq, dqz, zek, kzr };  // the one that runs on this host

struct StandardRepository {
  APTRepoHandle handle;
  std::string name, description;
  std::string uri, component;
  std::vector<std::string> older_uris, older_components;  // that are as good
  std::string list_path, sources_path;                    // where it is added, by the release's file format
};
std::vector<StandardRepository> standard_repositories(HostProduct product, DebianCodename codename);

// Also takes a mirror for it, if what was fetched from there bears the maker's signature.
bool is_standard_repository(const APTRepository& entry, const StandardRepository& standard, DebianCodename codename);

std::vector<APTStandardRepository> list_standard_repositories(const std::vector<RepositoryFile>& files,
                                                              HostProduct product, DebianCodename codename);

// Adds it to the host's files, or switches it on where it is there already.
void add_standard_repository(HostProduct product, const APTRepoHandle& handle,
                             const std::optional<std::string>& digest);

}  // namespace apt
