// A file's content that many requests read: parsed when the file changes, shared while it doesn't.
#pragma once
#include <cerrno>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <sys/stat.h>

#include "sys/blocking.hpp"
#include "sys/time.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace config {

// Which version of a file this is. The time alone doesn't tell: two replacements often share it.
struct FileVersion {
  ino_t inode = 0;
  off_t size = 0;
  std::chrono::nanoseconds changed{0};  // since 1970

  static FileVersion of(const char* path) {
    struct stat status;
    if (stat(path, &status) == 0)
      return {status.st_ino, status.st_size,
              std::chrono::seconds(status.st_mtim.tv_sec) + std::chrono::nanoseconds(status.st_mtim.tv_nsec)};
    if (errno == ENOENT) return {};
    throw Error("unable to stat '{}' - {}", path, text::system_error(errno));
  }
  bool operator==(const FileVersion&) const = default;

  // File systems count time in steps, and the next file but one may get the inode of this one: only after a while does
  // every change make another version.
  bool is_settled() const {
    const auto age = sys::now().time_since_epoch() - changed;
    return std::chrono::abs(age) > std::chrono::milliseconds(20);  // the clock may have been set back since
  }
};

template <class T>
class CachedFile {
 public:
  // The content of `path`, read anew with `read` if the file is another than last time, on an event loop too. One
  // thread does so for all who come meanwhile. When that fails the content from before stays for the next try.
  std::shared_ptr<const T> get(const char* path, auto&& read) {
    if (auto known = find(FileVersion::of(path))) return known;
    const std::lock_guard turn(reading_);
    const FileVersion version = FileVersion::of(path);
    const bool settled = version.is_settled();
    if (auto known = find(version)) return known;
    const sys::MayBlock once_for_each_change;
    return keep(settled ? std::optional(version) : std::nullopt, read());
  }

  // What the file holds now, from whoever has just written it and lets nobody else write.
  void put(const char* path, T content) { keep(FileVersion::of(path), std::move(content)); }

 private:
  std::shared_ptr<const T> find(const FileVersion& version) {
    const std::shared_lock lock(mutex_);
    return version_ == version ? content_ : nullptr;
  }

  std::shared_ptr<const T> keep(std::optional<FileVersion> version, T content) {
    auto fresh = std::make_shared<const T>(std::move(content));
    std::lock_guard lock(mutex_);
    version_ = version;
    return content_ = std::move(fresh);
  }

  std::mutex reading_;
  std::shared_mutex mutex_;
  std::shared_ptr<const T> content_;
  std::optional<FileVersion> version_;  // of the content, if that may serve again
};

}  // namespace config
