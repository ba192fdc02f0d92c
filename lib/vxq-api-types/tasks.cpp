#include "vxq-api-types/tasks.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

constinit const RecordOf<ListNodeTasks> ListNodeTasks::record{
    members<&ListNodeTasks::errors, &ListNodeTasks::limit, &ListNodeTasks::since, &ListNodeTasks::source,
            &ListNodeTasks::start, &ListNodeTasks::statusfilter, &ListNodeTasks::typefilter, &ListNodeTasks::until,
            &ListNodeTasks::userfilter, &ListNodeTasks::vmid>};
constinit const RecordOf<LogQuery> LogQuery::record{members<&LogQuery::download, &LogQuery::limit, &LogQuery::start>};

static constexpr Fields kTask{field<&Task::id>("The task id."),
                              field<&Task::node>("The task's node."),
                              field<&Task::pid>("The task process id."),
                              field<&Task::pstart>("The task's proc start time."),
                              field<&Task::starttime>("The task's start time."),
                              field<&Task::type>("The task type."),
                              field<&Task::upid>("The task's UPID."),
                              field<&Task::user>("The task owner's user id.")};

static constexpr Fields kListTasksResponse{kTask, field<&ListTasksResponse::endtime>("The task's end time."),
                                           field<&ListTasksResponse::status>("The task's status.")};
constinit const RecordOf<ListTasksResponse> ListTasksResponse::record{kListTasksResponse};

static constexpr Fields kTaskStatus{kTask, field<&TaskStatus::exitstatus>("The task's exit status."),
                                    field<&TaskStatus::status>("A guest's run state.")};
constinit const RecordOf<TaskStatus> TaskStatus::record{kTaskStatus};

static constexpr Fields kTaskLogLine{field<&TaskLogLine::n>("Line number"), field<&TaskLogLine::t>("Line text")};
constinit const RecordOf<TaskLogLine> TaskLogLine::record{kTaskLogLine, {.description = "One line in the task log."}};
