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

static constexpr Fields kTask{field<&Task::id>("id", "The task id."),
                              field<&Task::node>("node", "The task's node."),
                              field<&Task::pid>("pid", "The task process id."),
                              field<&Task::pstart>("pstart", "The task's proc start time."),
                              field<&Task::starttime>("starttime", "The task's start time."),
                              field<&Task::type>("type", "The task type."),
                              field<&Task::upid>("upid", "The task's UPID."),
                              field<&Task::user>("user", "The task owner's user id.")};

static constexpr Fields kListTasksResponse{kTask, field<&ListTasksResponse::endtime>("endtime", "The task's end time."),
                                           field<&ListTasksResponse::status>("status", "The task's status.")};
constinit const RecordOf<ListTasksResponse> ListTasksResponse::record{
    "ListTasksResponse", "Object.", kListTasksResponse, {.lenient = true}};

static constexpr Fields kTaskStatus{kTask, field<&TaskStatus::exitstatus>("exitstatus", "The task's exit status."),
                                    field<&TaskStatus::status>("status", "A guest's run state.")};
constinit const RecordOf<TaskStatus> TaskStatus::record{"TaskStatus", "Object.", kTaskStatus, {.lenient = true}};

static constexpr Fields kTaskLogLine{field<&TaskLogLine::n>("n", "Line number"),
                                     field<&TaskLogLine::t>("t", "Line text")};
constinit const RecordOf<TaskLogLine> TaskLogLine::record{
    "TaskLogLine", "One line in the task log.", kTaskLogLine, {.lenient = true}};
