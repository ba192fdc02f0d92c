/*
 * Puts files in place complete, with mode and owner already set. A TemporaryFile is made and
 * locked beside its target, filled, and then moved over the target by replace() or to a free name
 * by create(). Its lock tells remove_abandoned_files() that the writer is alive, and a path_ that
 * isn't empty tells the destructor that a file is left to remove. open_or_create_file() alternates
 * between opening and creating, since other processes may do the same.
 */
#include "sys/file.hpp"

#include <cstdio>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/stat.h>

#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

namespace fs = std::filesystem;
using text::named_system_error;

// System calls would take the part before the NUL for the path.
static bool has_nul(const fs::path& path) { return path.native().find('\0') != std::string::npos; }

// A write may take only part of the data: the loop goes on with the rest, and repeats a call that
// a signal interrupted before it wrote anything.
void write_all(int fd, std::string_view data) {
  while (!data.empty()) {
    ssize_t count = ::write(fd, data.data(), data.size());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) throw SystemError();
    if (count == 0) throw Error("failed to write whole buffer");
    data.remove_prefix(static_cast<std::size_t>(count));
  }
}

void apply_create_options(const CreateOptions& options, int fd, const fs::path& path) {
  if (fchmod(fd, options.mode.value_or(0644)) != 0)
    throw Error("fchmod {} failed: {}", text::quoted(path.native()), named_system_error(errno));
  if (!options.owner && !options.group) return;
  // An id of -1 leaves that one as it is, so owner or group can be set alone.
  if (fchown(fd, options.owner.value_or(-1), options.group.value_or(-1)) != 0)
    throw Error("fchown {} failed: {}", text::quoted(path.native()), named_system_error(errno));
}

static constexpr std::string_view kTemporary = ".tmp_XXXXXX";

TemporaryFile::TemporaryFile(fs::path target, const CreateOptions& options)
    : target_(std::move(target)), guarded_(target_), path_(fs::path(guarded_.c_str()).replace_extension(kTemporary)) {
  struct stat status;
  do {
    // mkostemp() fills in the letters in `name` alone, so path_ keeps the pattern until the call
    // succeeds; a second round starts from the pattern again.
    std::string name = path_.replace_extension(kTemporary);
    fd_ = Fd(has_nul(target_) ? (errno = EINVAL, -1) : mkostemp(name.data(), O_CLOEXEC));
    if (!fd_) throw Error("mkstemp {} failed: {}", text::quoted(path().native()), named_system_error(errno));
    path_ = name;
    flock(fd_.get(), LOCK_EX);
  } while (fstat(fd_.get(), &status) == 0 && status.st_nlink == 0);  // taken for abandoned before it was locked
  // No destructor runs for an object whose constructor throws, so the file has to be removed here.
  try {
    apply_create_options(options, fd_.get(), path_);
  } catch (...) {
    unlink(path_.c_str());
    throw;
  }
}

// Empties the other path, or its destructor would remove the file that now belongs to this object.
TemporaryFile::TemporaryFile(TemporaryFile&& other) noexcept
    : target_(std::move(other.target_)),
      guarded_(std::move(other.guarded_)),
      path_(std::exchange(other.path_, {})),
      fd_(std::move(other.fd_)) {}

TemporaryFile::~TemporaryFile() {
  if (!path_.empty()) unlink(path_.c_str());
}

void TemporaryFile::write(std::string_view data, bool sync) {
  try {
    write_all(fd_.get(), data);
  } catch (const Error& error) {
    throw Error("write failed: {}", error.message());
  }
  if (sync && fsync(fd_.get()) != 0) throw Error("fsync failed: {}", named_system_error(errno));
}

void TemporaryFile::replace() {
  if (rename(path_.c_str(), guarded_.c_str()) != 0)
    throw Error("Atomic rename failed for file {} - {}", text::quoted(target_.native()), text::system_error(errno));
  path_.clear();
}

Fd TemporaryFile::create(int* error) {
  *error = rename_no_replace(path_, guarded_.c_str());
  if (*error) return {};
  path_.clear();
  // The caller may lock the file for itself, and the lock of the writing phase would keep other
  // processes out.
  flock(fd_.get(), LOCK_UN);
  return std::move(fd_);
}

bool is_temporary_name(const fs::path& name) {
  const std::string extension = name.extension();
  // ".tmp_a1b2c3" has eleven characters like the pattern and counts; ".tmp_x" has six and doesn't.
  return extension.starts_with(".tmp_") && extension.size() == kTemporary.size();
}

void remove_abandoned_files(const fs::path& directory) {
  std::error_code ignored;
  fs::recursive_directory_iterator entries(directory, fs::directory_options::skip_permission_denied, ignored);
  for (; entries != fs::recursive_directory_iterator(); entries.increment(ignored)) {
    const fs::path& path = entries->path();
    if (!is_temporary_name(path)) continue;
    const Fd file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    // A living writer's exclusive lock makes this fail at once. Shared locks get along, so several
    // processes can clean up together.
    if (file && flock(file.get(), LOCK_SH | LOCK_NB) == 0) unlink(path.c_str());
  }
}

void replace_file_atomically(const fs::path& path, std::string_view data, const CreateOptions& options, bool sync) {
  TemporaryFile file(path, options);
  file.write(data, sync);
  file.replace();
}

void write_config_file(const fs::path& path, std::string_view data) {
  replace_file_atomically(path, data, get_api_create_options(), true);
}

int rename_no_replace(const fs::path& from, const fs::path& to) {
  if (has_nul(from) || has_nul(to)) return EINVAL;
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL) return errno;
  // link() fails with EEXIST for a taken name too, so the target isn't overwritten here either.
  // Its error is kept before unlink() can change errno.
  int error = link(from.c_str(), to.c_str()) == 0 ? 0 : errno;
  unlink(from.c_str());
  return error;
}

Fd open_or_create_file(const fs::path& path, const CreateOptions& options) {
  for (int attempt = 0;; ++attempt) {
    Fd found = has_nul(path) ? (errno = EINVAL, Fd()) : open_guarded(path, O_RDWR | O_APPEND | O_CLOEXEC);
    if (found) return found;
    // A file that exists and is missing may be moved away by a rotation just now; a link to nowhere stays like that.
    if (errno != ENOENT || attempt == 10)
      throw Error("open {} failed - {}", text::quoted(path.native()), named_system_error(errno));
    TemporaryFile temporary(path, options);
    // Others append to the same file from now on, and so must whoever created it.
    fcntl(temporary.fd(), F_SETFL, O_APPEND);
    int error = 0;
    if (Fd file = temporary.create(&error)) return file;
    // Somebody else was faster: the next round opens his file, and the destructor drops this one.
    if (error != EEXIST)
      throw Error("failed to move file at {} into place at {} - {}", text::quoted(temporary.path().native()),
                  text::quoted(path.native()), named_system_error(error));
  }
}

}  // namespace sys
