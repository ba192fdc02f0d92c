// The way to a file that root opens, makes or moves. Whoever else may write into a directory on that way could put a
// link there and so lead root to any other file: such links are refused.
//
//   Fd file = open_guarded(path, O_RDONLY | O_CLOEXEC);
#pragma once
#include <filesystem>

#include "sys/fd.hpp"

namespace sys {

class GuardedPath {
 public:
  // A directory that is missing makes the calls with this path fail; a refused link is a SystemError here.
  explicit GuardedPath(const std::filesystem::path& path);

  const char* c_str() const { return path_.c_str(); }
  int no_links() const { return flags_; }  // O_NOFOLLOW where the file itself could be such a link

 private:
  Fd directory_;  // which the path goes through, whatever takes its name meanwhile
  std::string path_;
  int flags_ = 0;
};

// open() for such a path. Where others may write, only ordinary files are opened: a pipe would never end.
Fd open_guarded(const std::filesystem::path& path, int flags);

// O_NOFOLLOW if this process is root and others may write into the directory.
int refused_links(int directory);

}  // namespace sys
