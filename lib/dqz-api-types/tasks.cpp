#include "dqz-api-types/tasks.hpp"

#include "identity/upid.hpp"

using namespace schema;
using namespace dqz;

static constexpr Fields kTaskListItem{
    field<&TaskListItem::upid>("upid", "Unique Process/Task Identifier", describe<identity::Upid>::text),
    field<&TaskListItem::node>("node", "The node name where the task is running on."),
    field<&TaskListItem::pid>("pid", "The Unix PID"),
    field<&TaskListItem::pstart>("pstart", "The task start time (Epoch)", IntegerSchema{.minimum = 0}),
    field<&TaskListItem::starttime>("starttime", "The task start time (Epoch)"),
    field<&TaskListItem::worker_type>("worker_type", "Worker type (arbitrary ASCII string)"),
    field<&TaskListItem::worker_id>("worker_id", "Worker ID (arbitrary ASCII string)").null_when_unset(),
    field<&TaskListItem::user>("user", "The authenticated entity who started the task"),
    field<&TaskListItem::endtime>("endtime", "The task end time (Epoch)"),
    field<&TaskListItem::status>("status", "Task end status")};
constinit const RecordOf<TaskListItem> TaskListItem::record{"TaskListItem", "Task properties.", kTaskListItem};

static constexpr Fields kTaskStatus{
    field<&TaskStatus::exitstatus>("exitstatus", "Exit status, if available.").null_when_unset(),
    field<&TaskStatus::id>("id", "Task id.").null_when_unset(),
    field<&TaskStatus::node>("node", "Node the task is running on."),
    field<&TaskStatus::pid>("pid", "The Unix PID"),
    field<&TaskStatus::pstart>("pstart", "The task start time (Epoch)"),
    field<&TaskStatus::starttime>("starttime", "The task's start time."),
    field<&TaskStatus::status>("status", "Whether a task is still running."),
    field<&TaskStatus::type>("type", "The task type."),
    field<&TaskStatus::upid>("upid", "The task's UPID."),
    field<&TaskStatus::user>("user", "The authenticated entity who started the task.")};
constinit const RecordOf<TaskStatus> TaskStatus::record{"TaskStatus", "Status if a task.", kTaskStatus};

static constexpr Fields kTaskLogLine{field<&TaskLogLine::n>("n", "Line number"),
                                     field<&TaskLogLine::t>("t", "Line text")};
constinit const RecordOf<TaskLogLine> TaskLogLine::record{"TaskLogLine", "One line in the task log.", kTaskLogLine};
