/*
 * Creates directories, either a whole path or a single one that may already exist and is then
 * checked. `create_path` walks down part by part and keeps each directory open, so the next step
 * starts from that directory itself and not from a name that may have changed meaning. Both ways
 * use `make_directory`, which prepares a directory under a temporary name and reports a taken name
 * as false. System errors are turned into messages with the caller's path at the outer functions.
 */
#include "sys/directory.hpp"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/stat.h>
#include <vector>

#include "logging/log.hpp"
#include "sys/guarded_path.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

namespace fs = std::filesystem;
using text::named_system_error;

// A new directory has its mode and owner before it has its name: nobody could tell one that a crash left half made from
// somebody else's. False where the name is taken.
static bool make_directory(const fs::path& path, const CreateOptions& options) {
  struct stat status;
  // A link counts as taken too, even one that leads nowhere. This only spares work: a name taken
  // after this check is noticed by the rename.
  if (lstat(path.c_str(), &status) == 0) return false;
  std::string temporary = path.native() + ".tmp_XXXXXX";
  if (!mkdtemp(temporary.data())) throw SystemError();
  const Fd directory(open(temporary.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  const auto take_name = [&] {
    // A plain rename would replace an empty directory. The fallback can do so, but fails with
    // ENOTEMPTY on a full one, which counts as taken below.
    if (renameat2(AT_FDCWD, temporary.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE) == 0) return true;
    return errno == EINVAL && rename(temporary.c_str(), path.c_str()) == 0;  // not all file systems know the other one
  };
  // An owner or group of -1 leaves it unchanged. `fchmod` sets the mode exactly, whatever the
  // umask.
  if (directory && fchown(directory.get(), options.owner.value_or(-1), options.group.value_or(-1)) == 0 &&
      fchmod(directory.get(), options.mode.value_or(0755)) == 0 && take_name())
    return true;
  // Saved first, since `rmdir` may overwrite it.
  const int error = errno;
  rmdir(temporary.c_str());
  if (error == EEXIST || error == ENOTEMPTY) return false;
  throw SystemError(error);
}

static bool create_parts(const fs::path& path, const CreateOptions& above, const CreateOptions& last) {
  Fd here(open(path.is_absolute() ? "/" : ".", O_DIRECTORY | O_CLOEXEC));
  bool created = false;
  std::vector<fs::path> parts;
  for (const fs::path& part : path.relative_path())
    if (!part.empty() && part != ".") parts.push_back(part);
  for (const fs::path& part : parts) {
    const fs::path next = fmt::format("/proc/self/fd/{}/{}", here.get(), part.native());
    // Compared by address, because in "a/a" both parts have the same text. `created` is set anew
    // for each part, so the result speaks of the last one only.
    created = part != ".." && make_directory(next, &part == &parts.back() ? last : above);
    // What was just made can't be a link, so one found here is refused. The parent closes only
    // after the child is open, as `next` names it by its descriptor.
    here = Fd(open(next.c_str(), O_DIRECTORY | O_CLOEXEC | (created ? O_NOFOLLOW : refused_links(here.get()))));
    if (!here) throw SystemError();
  }
  return created;
}

bool create_path(const fs::path& path, const CreateOptions& above, const CreateOptions& last) {
  if (path.empty()) throw Error("create_path on empty path?");
  try {
    return create_parts(path, above, last);
  } catch (const SystemError& error) {
    throw Error("{} - {}", text::quoted(path.native()), named_system_error(error.code));
  }
}

// Throws for another owner. Returns what is wrong with the mode, if anything.
static std::string check_directory(const Fd& directory, const fs::path& path, const CreateOptions& options) {
  struct stat status;
  if (fstat(directory.get(), &status) != 0)
    throw with_context("failed to stat " + text::quoted(path.native()), std::make_exception_ptr(SystemError()));
  if (options.owner && status.st_uid != *options.owner)
    throw Error("bad owner on {} ({} != {})", text::quoted(path.native()), status.st_uid, *options.owner);
  if (options.group && status.st_gid != *options.group)
    throw Error("bad group on {} ({} != {})", text::quoted(path.native()), status.st_gid, *options.group);
  // Drops the file type: 040755 becomes 0755, while set-id and sticky bits still count.
  mode_t mode = status.st_mode & 07777;
  const mode_t wanted = options.mode.value_or(0755);
  if (mode == wanted) return {};
  return fmt::format("bad permissions on {} (0o{:o} != 0o{:o})", text::quoted(path.native()), mode, wanted);
}

void create_directory_checked(const fs::path& path, const CreateOptions& options, bool fail_on_mismatch) {
  // Follows the work, so that the message below names the step that failed.
  const char* step = "create";
  try {
    const GuardedPath guarded(path);
    if (make_directory(guarded.c_str(), options)) return;
    step = "open created";
    // The checks and the later `fchmod` use this one descriptor, so they concern the same
    // directory even if the name changes meanwhile.
    const Fd directory(open(guarded.c_str(), O_DIRECTORY | O_CLOEXEC | guarded.no_links()));
    if (!directory) throw SystemError();
    const std::string wrong_mode = check_directory(directory, path, options);
    if (wrong_mode.empty()) return;
    if (fail_on_mismatch) throw Error("{}", wrong_mode);
    logging::warn("{}: it gets the right ones", wrong_mode);
    step = "set mode for";
    if (fchmod(directory.get(), options.mode.value_or(0755)) != 0) throw SystemError();
  } catch (const SystemError& error) {
    throw Error("unable to {} directory {} - {}", step, text::quoted(path.native()), named_system_error(error.code));
  }
}

}  // namespace sys
