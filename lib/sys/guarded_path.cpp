/*
 * Opens the directories on root's way one at a time, each relative to the descriptor of the one
 * before, so that a directory swapped meanwhile can't divert the rest. refused_links() decides at
 * each step whether a link is followed, and the path handed out goes through the last descriptor
 * under /proc/self/fd. For processes that aren't root's the path stays unchanged.
 */
#include "sys/guarded_path.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

int refused_links(int directory) {
  struct stat status;
  if (geteuid() != 0) return 0;
  const bool only_root = fstat(directory, &status) == 0 && status.st_uid == 0 && (status.st_mode & 022) == 0;
  return only_root ? 0 : O_NOFOLLOW;
}

GuardedPath::GuardedPath(const std::filesystem::path& path) : path_(path) {
  if (geteuid() != 0 || path_.contains('\0')) return;
  directory_ = Fd(open(path.is_absolute() ? "/" : ".", O_PATH | O_DIRECTORY | O_CLOEXEC));
  for (const auto& part : path.parent_path().relative_path()) {
    if (!directory_) break;
    if (part.empty()) continue;
    const int flags = O_PATH | O_DIRECTORY | O_CLOEXEC | refused_links(directory_.get());
    directory_ = Fd(openat(directory_.get(), part.c_str(), flags));
  }
  if (!directory_ && errno != ENOENT) throw SystemError();
  if (directory_) flags_ = refused_links(directory_.get());
  path_ = fmt::format("/proc/self/fd/{}/{}", directory_.get(), path.filename().native());  // -1 is never there
}

Fd open_guarded(const std::filesystem::path& path, int flags) {
  const GuardedPath guarded(path);
  if (!guarded.no_links()) return Fd(open(guarded.c_str(), flags));
  // Without O_NONBLOCK, opening a pipe for reading would wait for a writer before its type could
  // be checked.
  Fd file(open(guarded.c_str(), flags | guarded.no_links() | O_NONBLOCK));
  struct stat status;
  if (file && (fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)))
    throw Error("{} is no ordinary file", text::quoted(path.native()));
  return file;
}

}  // namespace sys
