// Where the files of worker tasks are; only for the sources of this folder.
#pragma once
#include <filesystem>

#include "sys/lock.hpp"

namespace daemons {

struct TaskFiles {
  std::filesystem::path directory;
  sys::CreateOptions options;  // of task logs

  std::filesystem::path active() const { return directory / "active"; }
  std::filesystem::path index() const { return directory / "index"; }
  std::filesystem::path archive() const { return directory / "archive"; }

  sys::CreateOptions with_mode(mode_t mode) const { return {mode, options.owner, options.group}; }
  sys::CreateOptions list_options() const { return with_mode(0660); }
  sys::FileLockGuard lock(sys::LockKind kind) const {
    return sys::open_file_locked(directory / ".active.lock", std::chrono::seconds(15), kind, list_options());
  }
};

// An Error before init_worker_tasks().
const TaskFiles& task_files();

}  // namespace daemons
