#include "vxq-api-types/tasks.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kListNodeTasks{
    field<&ListNodeTasks::errors>("errors"),         field<&ListNodeTasks::limit>("limit"),
    field<&ListNodeTasks::since>("since"),           field<&ListNodeTasks::source>("source"),
    field<&ListNodeTasks::start>("start"),           field<&ListNodeTasks::statusfilter>("statusfilter"),
    field<&ListNodeTasks::typefilter>("typefilter"), field<&ListNodeTasks::until>("until"),
    field<&ListNodeTasks::userfilter>("userfilter"), field<&ListNodeTasks::vmid>("vmid")};
constinit const RecordOf<ListNodeTasks> ListNodeTasks::record{"ListNodeTasks", "", kListNodeTasks};

static constexpr Fields kListTasksResponse{
    field<&ListTasksResponse::endtime>("endtime", "When the task ended."),
    field<&ListTasksResponse::id>("id", "What the task works on."),
    field<&ListTasksResponse::node>("node", "The node that runs the task."),
    field<&ListTasksResponse::pid>("pid", "The task's process."),
    field<&ListTasksResponse::pstart>("pstart", "When that process started, in the node's own count."),
    field<&ListTasksResponse::starttime>("starttime", "When the task started."),
    field<&ListTasksResponse::status>("status", "How the task ended."),
    field<&ListTasksResponse::type>("type", "Kind of the task."),
    field<&ListTasksResponse::upid>("upid", "Identifies the task."),
    field<&ListTasksResponse::user>("user", "Who started the task.")};
constinit const RecordOf<ListTasksResponse> ListTasksResponse::record{
    "ListTasksResponse", "A task in a node's list.", kListTasksResponse, {.lenient = true}};

static constexpr Fields kTaskStatus{
    field<&TaskStatus::exitstatus>("exitstatus", "How the task ended."),
    field<&TaskStatus::id>("id", "What the task works on."),
    field<&TaskStatus::node>("node", "The node that runs the task."),
    field<&TaskStatus::pid>("pid", "The task's process."),
    field<&TaskStatus::pstart>("pstart", "When that process started, in the node's own count."),
    field<&TaskStatus::starttime>("starttime", "When the task started."),
    field<&TaskStatus::status>("status", "Whether the task still runs."),
    field<&TaskStatus::type>("type", "Kind of the task."),
    field<&TaskStatus::upid>("upid", "Identifies the task."),
    field<&TaskStatus::user>("user", "Who started the task.")};
constinit const RecordOf<TaskStatus> TaskStatus::record{
    "TaskStatus", "The state of a task.", kTaskStatus, {.lenient = true}};

static constexpr Fields kTaskLogLine{field<&TaskLogLine::n>("n", "Line number."),
                                     field<&TaskLogLine::t>("t", "Line text.")};
constinit const RecordOf<TaskLogLine> TaskLogLine::record{
    "TaskLogLine", "A line of a log.", kTaskLogLine, {.lenient = true}};
