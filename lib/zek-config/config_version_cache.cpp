/*
 * Maps one small file on tmpfs into memory, so that an atomic increment in one process is seen by
 * all others that map it. The constructor joins the existing file or publishes a new one, and the
 * counter functions then work on the mapped page without system calls. open_config_version_cache()
 * creates the instance that the process shares.
 */
#include "zek-config/config_version_cache.hpp"

#include <atomic>
#include <fcntl.h>
#include <linux/magic.h>
#include <mutex>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include "logging/log.hpp"
#include "sys/directory.hpp"
#include "text/system_error.hpp"

namespace zek_config {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kSize = 4096;
constexpr std::uint64_t kMagic = 0x838F849AE6A8C619;
// Indexes of 8-byte words: the counter at 3 lies at bytes 24 to 31. Processes share this layout,
// so moving a word would make old and new programs disagree about the same file.
constexpr std::size_t kMagicWord = 0, kRemoteMappingWord = 3;  // the words between them are reserved

// MAP_SHARED is what lets other processes see the increments. The mapping outlasts the descriptor,
// so callers needn't keep the file open.
std::uint64_t* map(const sys::Fd& file) {
  void* page = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_NORESERVE | MAP_POPULATE, file.get(), 0);
  if (page == MAP_FAILED) throw SystemError();
  return static_cast<std::uint64_t*>(page);
}

std::uint64_t* map_existing(const sys::Fd& file) {
  struct stat status;
  if (fstat(file.get(), &status) != 0) throw SystemError();
  // Behind the end of a file that is too short, memory can't be touched.
  std::uint64_t* page = status.st_size == kSize ? map(file) : nullptr;
  // A wrong length leaves the pointer null and ends in the same error as a wrong magic number.
  if (page && page[kMagicWord] == kMagic) return page;
  if (page) munmap(page, kSize);
  throw Error("detected wrong types in mmaped files: ConfigVersionCache: wrong magic number");
}

// An empty result means only that the file doesn't exist yet. Other failures throw, among them a
// symbolic link at this path, because of O_NOFOLLOW.
sys::Fd open_existing(const fs::path& path) {
  sys::Fd file(open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW));
  if (!file && errno != ENOENT) throw Error("open {} failed - {}", path.native(), text::system_error(errno));
  return file;
}

}  // namespace

ConfigVersionCache::ConfigVersionCache(const fs::path& directory) {
  sys::SystemUser user = sys::lookup_api_user();
  sys::CreateOptions for_directory{0770, user.uid, user.gid}, for_file{0660, user.uid, user.gid};
  sys::create_path(directory, for_directory, for_directory);
  struct statfs file_system;
  if (statfs(directory.c_str(), &file_system) != 0) throw SystemError();
  if (file_system.f_type != TMPFS_MAGIC) throw Error("path {} is not on tmpfs", directory.native());

  fs::path path = directory / "config-versions";
  // Another process may create the file after the open has missed it. Then linkat fails with
  // EEXIST and the next round opens that file.
  while (true) {
    if (sys::Fd file = open_existing(path)) {
      page_ = map_existing(file);
      return;
    }
    // The file appears complete or not at all; who comes second takes the first one's.
    sys::Fd file(open(directory.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0));
    if (!file) throw Error("open tmpfile in {} failed - {}", directory.native(), text::system_error(errno));
    // Owner, mode, length and magic number are all set while the file has no name. The new length
    // reads as zeros, so the counter starts at 0.
    sys::apply_create_options(for_file, file.get(), directory);
    if (ftruncate(file.get(), kSize) != 0) throw SystemError();
    std::uint64_t* page = map(file);
    page[kMagicWord] = kMagic;
    std::string unnamed = fmt::format("/proc/self/fd/{}", file.get());
    if (linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0) {
      page_ = page;
      return;
    }
    // Saved first, as munmap may overwrite errno.
    int error = errno;
    munmap(page, kSize);
    if (error != EEXIST) throw SystemError(error);
  }
}

ConfigVersionCache::~ConfigVersionCache() {
  if (page_) munmap(page_, kSize);
}

std::uint64_t ConfigVersionCache::remote_mapping_generation() const {
  return std::atomic_ref(page_[kRemoteMappingWord]).load();
}

std::uint64_t ConfigVersionCache::increase_remote_mapping_generation() const {
  // fetch_add returns the old value. Two callers that meet at 4 get 5 and 6, never the same
  // number.
  return std::atomic_ref(page_[kRemoteMappingWord]).fetch_add(1) + 1;
}

const ConfigVersionCache* open_config_version_cache() {
  static std::mutex mutex;
  static std::atomic<const ConfigVersionCache*> ready = nullptr;  // kept until the process ends
  if (const ConfigVersionCache* cache = ready) return cache;
  std::lock_guard lock(mutex);
  // Looked at again under the lock, since another thread may have opened it while this one waited.
  if (!ready) {
    try {
      ready = new ConfigVersionCache("/run/quorvex-fleet-console/shmem");
    } catch (const Error& error) {
      logging::error("failed to open config version cache - {}", error.message());
    }
  }
  return ready;
}

}  // namespace zek_config
