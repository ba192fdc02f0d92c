#include "sys/directory.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <vector>

#include "logging/log.hpp"
#include "sys/guarded_path.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

namespace fs = std::filesystem;
using text::named_system_error;

static Fd open_directory(int at, const char* name, int flags = 0) {
  Fd directory(openat(at, name, O_DIRECTORY | O_CLOEXEC | flags));
  if (!directory) throw Error("{}", named_system_error(errno));
  return directory;
}

static bool create_parts(const fs::path& path, const CreateOptions& above, const CreateOptions& last) {
  Fd here = open_directory(AT_FDCWD, path.is_absolute() ? "/" : ".");
  bool created = false;
  std::vector<fs::path> parts;
  for (const fs::path& part : path.relative_path())
    if (!part.empty() && part != ".") parts.push_back(part);
  for (const fs::path& part : parts) {
    bool is_last = &part == &parts.back();
    const CreateOptions& options = is_last ? last : above;
    created = part != ".." && mkdirat(here.get(), part.c_str(), options.mode.value_or(0755)) == 0;
    if (part != ".." && !created && errno != EEXIST) throw Error("{}", named_system_error(errno));
    here = open_directory(here.get(), part.c_str(), created ? O_NOFOLLOW : refused_links(here.get()));
    if (created && (options.owner || options.group) &&
        fchown(here.get(), options.owner.value_or(-1), options.group.value_or(-1)) != 0)
      throw Error("{}", named_system_error(errno));
  }
  return created;
}

bool create_path(const fs::path& path, const CreateOptions& above, const CreateOptions& last) {
  if (path.empty()) throw Error("create_path on empty path?");
  try {
    return create_parts(path, above, last);
  } catch (const Error& error) {
    throw Error("{} - {}", text::quoted(path.native()), error.message());
  }
}

// Throws for another owner. Returns what is wrong with the mode, if anything.
static std::string check_directory(const fs::path& path, const CreateOptions& options) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0)
    throw with_context("failed to stat " + text::quoted(path.native()), std::make_exception_ptr(SystemError()));
  if (options.owner && status.st_uid != *options.owner)
    throw Error("bad owner on {} ({} != {})", text::quoted(path.native()), status.st_uid, *options.owner);
  if (options.group && status.st_gid != *options.group)
    throw Error("bad group on {} ({} != {})", text::quoted(path.native()), status.st_gid, *options.group);
  mode_t mode = status.st_mode & 07777;
  const mode_t wanted = options.mode.value_or(0755);
  if (mode == wanted) return {};
  return fmt::format("bad permissions on {} (0o{:o} != 0o{:o})", text::quoted(path.native()), mode, wanted);
}

void create_directory_checked(const fs::path& path, const CreateOptions& options, bool fail_on_mismatch) {
  auto refuse = [&](std::string_view format) {
    throw Error("{} {} - {}", format, text::quoted(path.native()), named_system_error(errno));
  };
  if (mkdir(path.c_str(), options.mode.value_or(0755)) != 0) {
    if (errno != EEXIST) refuse("unable to create directory");
    const std::string wrong_mode = check_directory(path, options);
    if (wrong_mode.empty()) return;
    if (fail_on_mismatch) throw Error("{}", wrong_mode);
    logging::warn("{}: it gets the right ones", wrong_mode);
  }
  Fd directory(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!directory) refuse("unable to open created directory");
  if (fchmod(directory.get(), options.mode.value_or(0755)) != 0) refuse("unable to set mode for directory");
  if (fchown(directory.get(), options.owner.value_or(-1), options.group.value_or(-1)) != 0)
    refuse("unable to set ownership for directory");
}

}  // namespace sys
