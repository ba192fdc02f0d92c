// The lists of all worker tasks, shared by every process: `active` holds those not yet known to have ended, `archive`
// the others, with older generations behind it. Everything here blocks.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "daemon/task_state.hpp"
#include "identity/upid.hpp"
#include "sys/lock.hpp"

namespace daemons {

struct TaskListEntry {
  identity::Upid upid;
  std::string upid_text;           // as it stood in the list, and is written back
  std::optional<TaskState> state;  // none while it runs
};

TaskListEntry parse_task_list_line(std::string_view line);
std::string format_task_list_line(const TaskListEntry& entry);

// Moves tasks that have ended from `active` to `archive`, and adds a new one.
void refresh_task_lists(const identity::Upid* started = nullptr);

// A task of another living process counts as alive until that process has updated the lists.
bool is_task_alive(const identity::Upid& upid);

TaskState read_task_end_state(const identity::Upid& upid);

// All tasks, roughly the newest first. Keeps the lists from changing until its end, unless only running tasks are
// wanted: don't hold it longer than needed. An archive that can't be read ends it.
class TaskListIterator {
 public:
  explicit TaskListIterator(bool active_only);
  std::optional<TaskListEntry> next();

 private:
  sys::FileLockGuard lock_;
  std::vector<TaskListEntry> pending_;              // taken from the end
  std::vector<std::filesystem::path> generations_;  // the same
};

// Starts a new archive when the current one has more than `max_size` bytes.
bool rotate_task_log_archive(std::uint64_t max_size, bool compress, std::optional<std::size_t> max_files,
                             const sys::CreateOptions& options);

// Removes task logs that are older than everything in the archive.
void cleanup_old_task_logs(bool compressed);

}  // namespace daemons
