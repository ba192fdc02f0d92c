// The files that say where this host gets its packages from. All this blocks.
#pragma once
#include <functional>

#include "apt/repository_text.hpp"

namespace apt {

struct RepositoryFile : RepositoryText {
  std::string path;
  APTRepositoryFileType type;
  std::string digest = {};  // SHA-256 of the text that was read; empty for a file that is still to be made
};

struct RepositoryFiles {
  std::vector<RepositoryFile> files;           // the main list first
  std::vector<APTRepositoryFileError> errors;  // of files that can't be used
  std::string digest;                          // of all files together, as 64 hexadecimal digits
};
RepositoryFiles read_repository_files();

// Nothing where APT itself passes the file over in silence; throws where its name is no good.
std::optional<APTRepositoryFileType> repository_file_type(const std::string& path);

// Lets `change` pick a file and change it, unless the files have another digest than their editor saw. Changes take
// turns, and a file that somebody else has changed meanwhile stays as it is. Null means that there is nothing to write.
void edit_repository_files(const std::optional<std::string>& digest,
                           const std::function<const RepositoryFile*(RepositoryFiles&)>& change);

DebianCodename read_debian_codename();  // the release that this host runs

}  // namespace apt
