// How a worker task ended, and the words for it in task logs and task lists.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace daemons {

struct TaskState {
  enum Kind : std::uint8_t { kOk, kWarning, kError, kUnknown };

  Kind kind = kUnknown;
  std::int64_t endtime = 0;
  std::uint64_t warnings = 0;  // of kWarning
  std::string message = {};    // of kError

  std::string text() const;  // "OK", "WARNINGS: 3", the message of an error, "unknown"
};

// Takes the text of a task list and of a task log, where errors begin with "ERROR: ".
TaskState parse_task_end_status(std::int64_t endtime, std::string_view text);

}  // namespace daemons
