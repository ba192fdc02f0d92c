// Tasks of a hypervisor cluster's nodes.
#pragma once
#include "vxq-api-types/enumerations.hpp"
#include "vxq-api-types/upid.hpp"

namespace vxq {

// Narrows `list_node_tasks`, whose path carries none of these; every member is optional, so a
// default-built value sets no filter at all.
struct ListNodeTasks {
  std::optional<bool> errors;  // only failed ones
  std::optional<std::uint64_t> limit;
  std::optional<std::int64_t> since;
  std::optional<ListTasksSource> source;
  std::optional<std::uint64_t> start;
  std::optional<std::vector<std::string>> statusfilter;
  std::optional<std::string> typefilter;
  std::optional<std::int64_t> until;
  std::optional<std::string> userfilter;
  std::optional<std::uint32_t> vmid;

  static const schema::RecordOf<ListNodeTasks> record;
};

// Which lines of a task's log.
struct LogQuery {
  std::optional<bool> download;
  std::optional<std::uint64_t> limit, start;

  static const schema::RecordOf<LogQuery> record;
};

// Shared by the two answers below. `upid` stays plain text here, the form that
// `get_node_task_status` and `stop_node_task` take.
struct Task {
  std::string id, node;
  std::int64_t pid, pstart, starttime;
  std::string type, upid, user;
};

struct ListTasksResponse : Task {
  std::optional<std::int64_t> endtime;
  std::optional<std::string> status;  // how it ended

  static const schema::RecordOf<ListTasksResponse> record;
};

// `status` here is an `IsRunning`, not the ending text that `ListTasksResponse` has under the same
// name.
struct TaskStatus : Task {
  std::optional<std::string> exitstatus;
  IsRunning status;

  static const schema::RecordOf<TaskStatus> record;
};

// Also the line type of the firewall logs of nodes and guests, so a change here reaches them.
struct TaskLogLine {
  std::int64_t n;
  std::string t;

  static const schema::RecordOf<TaskLogLine> record;
};

}  // namespace vxq
