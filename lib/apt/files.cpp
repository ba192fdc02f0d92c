/*
 * Reads the host's APT source files into memory and writes a changed one back. Reading keeps
 * failures of single files beside the files that parsed, so one bad file doesn't hide the rest. An
 * edit runs under one lock: it reads the whole set, checks the caller's digest, lets a callback
 * change the set, and writes just the file the callback returns. The host's release name is read
 * separately, from /etc/os-release.
 */
#include "apt/files.hpp"

#include <filesystem>
#include <mutex>
#include <sys/stat.h>

#include "config/config_file.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace fs = std::filesystem;

namespace apt {
namespace {

constexpr const char* kMainList = "/etc/apt/sources.list";
constexpr const char* kDirectory = "/etc/apt/sources.list.d/";

RepositoryFile read_repository_file(std::string path, APTRepositoryFileType type) {
  const std::string text = sys::read_file(path);
  return {parse_repositories(type, text), std::move(path), type, sys::sha256(text)};
}

// A file that is passed over leaves no trace in `out`. A bad name or unusable text becomes an
// error record, and the caller goes on with the next file.
void add_file(const std::string& path, RepositoryFiles& out) {
  try {
    if (!text::is_utf8(path)) throw Error("path is not valid unicode");
    if (const auto type = repository_file_type(path)) out.files.push_back(read_repository_file(path, *type));
  } catch (const Error& error) {
    out.errors.push_back({text::to_utf8(path), error.message()});
  }
}

std::string digest_of(const std::vector<RepositoryFile>& files) {
  // Sorted by path, so the order in which the directory lists its files doesn't change the result.
  // The views point into `files`, which outlives the map.
  std::map<std::string_view, std::string_view> digests;
  for (const RepositoryFile& file : files) digests.emplace(file.path, file.digest);
  std::string all;
  for (const auto& [path, digest] : digests) all += digest;
  return sys::sha256_hex(all);
}

// A file that only some may read can hold passwords, and goes on as it is.
sys::CreateOptions options_of(const std::string& path) {
  struct stat info;
  // A file that doesn't exist yet gets the default options. The mask below strips the file type
  // bits: 0100640 becomes 0640.
  if (::stat(path.c_str(), &info) != 0) return {};
  return {.mode = info.st_mode & 07777, .owner = info.st_uid, .group = info.st_gid};
}

void write_repository_file(const RepositoryFile& file) {
  // Read again right before the write, because the mutex of edit_repository_files() doesn't stop
  // other processes from changing the file.
  if (!file.digest.empty()) {
    const auto text = sys::read_file_if_exists(file.path);
    if (!text) throw Error("digest specified, but file does not exist");
    if (sys::sha256(*text) != file.digest) throw Error("digest mismatch");
  }
  const std::string text = write_repositories(file);
  const fs::path path = file.path;
  sys::create_path(path.parent_path());
  // APT and the listing pass hidden files over.
  sys::TemporaryFile fresh(path.parent_path() / ("." + path.filename().native()), options_of(file.path));
  fresh.write(text, true);
  // The temporary file lies in the target's directory, hence on the same file system, so rename
  // replaces the target in one step. Readers see the old text or the new, never a part.
  if (::rename(fresh.path().c_str(), path.c_str()) != 0)
    throw Error("rename failed for {} - {}", file.path, text::system_error(errno));
}

}  // namespace

std::optional<APTRepositoryFileType> repository_file_type(const std::string& path) {
  std::error_code unreadable;  // the reader will say so
  if (fs::is_directory(path, unreadable)) return std::nullopt;
  // Without a slash, rfind gives npos, and npos + 1 is 0: the whole path is the name.
  const std::string_view name = std::string_view(path).substr(path.rfind('/') + 1);
  if (name.starts_with('.') || name.ends_with('~')) return std::nullopt;
  const std::size_t dot = name.rfind('.');
  if (dot == name.npos) throw Error("invalid extension");
  const std::string_view extension = name.substr(dot + 1);
  constexpr std::string_view kSkipped[]{"bak", "save", "orig", "disabled", "distUpgrade"};
  // Must come before the type lookup: "a.list.dpkg-old" has the extension "dpkg-old" and is passed
  // over here, where the lookup's failure would report it as an error.
  if (std::ranges::count(kSkipped, extension) || extension.starts_with("dpkg-") || extension.starts_with("ucf-"))
    return std::nullopt;
  const auto type = schema::from_name<APTRepositoryFileType>(extension);
  if (!type) throw Error("invalid extension");
  static constinit const text::Regex plain_name{"^[A-Za-z0-9_.-]+$"};
  if (!plain_name.matches(name)) throw Error("invalid characters in file name");
  return type;
}

RepositoryFiles read_repository_files() {
  RepositoryFiles out;
  std::error_code none;
  if (const auto kind = fs::status(kMainList, none).type(); kind == fs::file_type::regular)
    add_file(kMainList, out);
  else if (fs::exists(fs::status(kMainList, none)))
    out.errors.push_back({kMainList, "not a regular file!"});

  if (fs::is_directory(kDirectory, none)) {
    try {
      for (const auto& entry : fs::directory_iterator(kDirectory)) add_file(entry.path(), out);
    } catch (const fs::filesystem_error& error) {
      throw Error("read_dir failed - {}", text::system_error(error.code().value()));
    }
  } else if (fs::exists(fs::path(kDirectory).parent_path(), none)) {
    // The constant ends in a slash, and parent_path() just takes that off. The bare name also
    // finds a plain file, which the name with the slash would not. If nothing is there, that is no
    // error.
    out.errors.push_back({kDirectory, "not a directory!"});
  }
  out.digest = digest_of(out.files);
  return out;
}

void edit_repository_files(const std::optional<std::string>& digest,
                           const std::function<const RepositoryFile*(RepositoryFiles&)>& change) {
  static std::mutex mutex;
  const std::lock_guard guard(mutex);
  // Read under the lock, so that a second edit starts from what the first one wrote.
  RepositoryFiles files = read_repository_files();
  config::check_digest(digest, files.digest);
  // The pointer has to stay valid until the write, as one into `files` does.
  const RepositoryFile* changed = change(files);
  if (!changed) return;
  try {
    write_repository_file(*changed);
  } catch (const Error& error) {
    throw Error("quorvex-apt error for '{}' - {}", changed->path, error.message());
  }
}

DebianCodename read_debian_codename() {
  constexpr std::string_view kName = "VERSION_CODENAME=";
  std::string text;
  try {
    text = sys::read_file("/etc/os-release");
  } catch (const Error& error) {
    throw Error("unable to read '/etc/os-release' - {}", error.message());
  }
  for (std::string_view line : text::split_lines(text)) {
    if (!line.starts_with(kName)) continue;
    // In VERSION_CODENAME="bookworm" the name spans positions 18 to 25, so the length is 25 + 1 -
    // 18 = 8. A value that is empty or all quotes becomes an empty name, which
    // parse_debian_codename() refuses.
    const std::size_t start = line.find_first_not_of("\"'", kName.size());
    return parse_debian_codename(start == line.npos ? ""
                                                    : line.substr(start, line.find_last_not_of("\"'") + 1 - start));
  }
  throw Error("unable to parse codename from '/etc/os-release'");
}

}  // namespace apt
