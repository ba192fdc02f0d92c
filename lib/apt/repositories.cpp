/*
 * Reports the repositories of this host and switches single entries on or off. A report is put
 * together from one reading of the files, while a change runs as a callback inside
 * edit_repository_files and returns the file it concerns.
 */
#include "apt/repositories.hpp"

#include "apt/notes.hpp"

namespace apt {

// Assigning the entries to plain APTRepository records cuts off their `long_options`; of such
// values the records keep just the words in `Options`.
static APTRepositoryFile to_record(RepositoryFile file) {
  APTRepositoryFile record{.path = std::move(file.path), .file_type = file.type, .digest{}};
  record.repositories.assign(file.entries.begin(), file.entries.end());
  std::ranges::copy(file.digest, record.digest.emplace().begin());
  return record;
}

APTRepositoriesResult get_repositories(HostProduct product) {
  RepositoryFiles found = read_repository_files();
  const DebianCodename codename = read_debian_codename();
  APTRepositoriesResult result{.errors = std::move(found.errors),
                               .standard_repos = list_standard_repositories(found.files, product, codename),
                               .infos = collect_repository_infos(found.files, codename, kLists),
                               .digest = {std::move(found.digest)}};
  // Must come last: it moves the files away, which the standard repositories and the notes above
  // are made from.
  for (RepositoryFile& file : found.files) result.files.push_back(to_record(std::move(file)));
  return result;
}

void change_repository(const std::string& path, std::uint64_t index, std::optional<bool> enabled,
                       const std::optional<std::string>& digest) {
  edit_repository_files(digest, [&](RepositoryFiles& files) -> const RepositoryFile* {
    for (const auto& [bad_path, error] : files.errors)
      if (bad_path == path) throw Error("unable to parse file {} - {}", path, error);
    const auto file = std::ranges::find(files.files, path, &RepositoryFile::path);
    if (file == files.files.end()) throw Error("invalid path - {}", path);
    // With two entries, indexes 0 and 1 pass and 2 is refused.
    if (index >= file->entries.size()) throw Error("invalid index - {}", index);
    // Without `enabled` the entry stays as it is, but path and index have been checked and the
    // file is returned all the same.
    if (enabled) set_entry_enabled(file->entries[index], *enabled);
    return &*file;
  });
}

}  // namespace apt
