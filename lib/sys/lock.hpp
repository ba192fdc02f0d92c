// Locks between all processes of the system, each on a file of its own.
#pragma once
#include <chrono>

#include "sys/file.hpp"

namespace sys {

// Held until it is destroyed, also when its process dies. Who locks a file twice waits for himself.
using FileLockGuard = Fd;

enum class LockKind { kShared, kExclusive };

// Blocks the calling thread until the lock is granted. Without a time limit that may be for ever; with 0 it never
// waits.
void lock_file_with_timeout(int fd, LockKind kind, std::optional<std::chrono::milliseconds> limit);

FileLockGuard open_file_locked(const std::filesystem::path& path, std::chrono::milliseconds limit, LockKind kind,
                               const CreateOptions& options);

}  // namespace sys
