// A file's content that many requests read: parsed when the file changes, shared while it doesn't.
#pragma once
#include <cerrno>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <sys/stat.h>

#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace config {

// Which version of a file this is. The time alone doesn't tell: two replacements often share it.
struct FileVersion {
  ino_t inode = 0;
  off_t size = 0;
  std::int64_t seconds = 0, nanoseconds = 0;

  static FileVersion of(const char* path) {
    struct stat status;
    if (stat(path, &status) == 0) return {status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
    if (errno == ENOENT) return {};
    throw Error("unable to stat '{}' - {}", path, text::system_error(errno));
  }
  bool operator==(const FileVersion&) const = default;
};

template <class T>
class CachedFile {
 public:
  // The content of `path`, read anew with `read` if the file is another than last time. When that fails the content
  // from before stays for the next try.
  std::shared_ptr<const T> get(const char* path, auto&& read) {
    FileVersion version = FileVersion::of(path);
    {
      std::shared_lock lock(mutex_);
      if (content_ && version_ == version) return content_;
    }
    auto fresh = std::make_shared<const T>(read());
    std::lock_guard lock(mutex_);
    version_ = version;
    return content_ = std::move(fresh);
  }

 private:
  std::shared_mutex mutex_;
  std::shared_ptr<const T> content_;
  FileVersion version_;
};

}  // namespace config
