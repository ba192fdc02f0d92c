#include "dqz-api-types/tasks.hpp"

using namespace schema;
using namespace dqz;

static constexpr Fields kTaskListItem{
    field<&TaskListItem::upid>("Unique Process/Task Identifier"),
    field<&TaskListItem::node>("The node name where the task is running on."),
    field<&TaskListItem::pid>("The Unix PID"),
    field<&TaskListItem::pstart>("The task start time (Epoch)", IntegerSchema{.minimum = 0}),
    field<&TaskListItem::starttime>("The task start time (Epoch)"),
    field<&TaskListItem::worker_type>("Worker type (arbitrary ASCII string)"),
    field<&TaskListItem::worker_id>("Worker ID (arbitrary ASCII string)").null_when_unset(),
    field<&TaskListItem::user>("The authenticated entity who started the task"),
    field<&TaskListItem::endtime>("The task end time (Epoch)"),
    field<&TaskListItem::status>("Task end status")};
constinit const RecordOf<TaskListItem> TaskListItem::record{kTaskListItem, {.description = "Task properties."}};

static constexpr Fields kTaskStatus{field<&TaskStatus::exitstatus>("Exit status, if available.").null_when_unset(),
                                    field<&TaskStatus::id>("Task id.").null_when_unset(),
                                    field<&TaskStatus::node>("Node the task is running on."),
                                    field<&TaskStatus::pid>("The Unix PID"),
                                    field<&TaskStatus::pstart>("The task start time (Epoch)"),
                                    field<&TaskStatus::starttime>("The task's start time."),
                                    field<&TaskStatus::status>("Whether a task is still running."),
                                    field<&TaskStatus::type>("The task type."),
                                    field<&TaskStatus::upid>("The task's UPID."),
                                    field<&TaskStatus::user>("The authenticated entity who started the task.")};
constinit const RecordOf<TaskStatus> TaskStatus::record{kTaskStatus, {.description = "Status if a task."}};

static constexpr Fields kTaskLogLine{field<&TaskLogLine::n>("Line number"), field<&TaskLogLine::t>("Line text")};
constinit const RecordOf<TaskLogLine> TaskLogLine::record{kTaskLogLine, {.description = "One line in the task log."}};
