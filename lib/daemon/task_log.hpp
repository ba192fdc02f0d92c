// The log file of one worker task: a line for each message, each with its time, the last one says how the task ended.
#pragma once
#include <filesystem>
#include <mutex>

#include "daemon/task_state.hpp"
#include "logging/log.hpp"
#include "sys/file.hpp"

namespace daemons {

class TaskLogFile final : public logging::TaskLog {
 public:
  // The file must not exist yet.
  TaskLogFile(const std::filesystem::path& path, const sys::CreateOptions& options);

  void write(logging::Level level, std::string_view message) override;

  // How the task ends with this error or none, which beats warnings; errors that were only logged count as some.
  TaskState end_state(std::int64_t endtime, const std::exception_ptr& error);
  TaskState write_end(std::int64_t endtime, const std::exception_ptr& error);

 private:
  void write_line(std::string_view text);

  std::mutex mutex_;
  sys::Fd file_;
  std::uint64_t warnings_ = 0;
};

// What the last lines of a task's log say; `starttime` counts where no line has a time.
TaskState read_end_state(const std::filesystem::path& log, std::int64_t starttime);

}  // namespace daemons
