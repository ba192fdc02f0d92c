// Tasks of a backup server.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace dqz {

struct TaskListItem {
  std::string upid, node;
  std::int64_t pid;
  std::uint64_t pstart;
  std::int64_t starttime;
  std::string worker_type;
  std::optional<std::string> worker_id;
  std::string user;
  std::optional<std::int64_t> endtime;
  std::optional<std::string> status;  // how the task ended

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<TaskListItem> record;
};

enum class RunState : std::uint8_t { running, stopped };
constexpr auto words(RunState) { return schema::enumeration({{"running"}, {"stopped"}}); }

struct TaskStatus {
  std::optional<std::string> exitstatus, id;
  std::string node;
  std::int64_t pid, pstart, starttime;
  RunState status;
  std::string type, upid, user;

  static const schema::RecordOf<TaskStatus> record;
};

struct TaskLogLine {
  std::int64_t n;
  std::string t;

  static const schema::RecordOf<TaskLogLine> record;
};

}  // namespace dqz
