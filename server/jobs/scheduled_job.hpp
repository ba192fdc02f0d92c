// A job with a schedule. Its last run is kept in a file, so that a restart neither repeats nor forgets one.
#pragma once
#include <string>

#include "daemon/task_state.hpp"
#include "sys/lock.hpp"

namespace server {

// Whether the schedule had a point in time since the last run; also where there was no run yet.
bool is_job_due(const std::string& type, const std::string& id, const char* schedule);

// One run, by a worker task. Only one at a time goes on for each job, whatever the process.
class JobRun {
 public:
  JobRun(std::string type, std::string id);  // throws when another one goes on for 10 s

  void start(std::string upid);
  void finish(const daemons::TaskState& state);  // and lets the next one begin

 private:
  void write(const std::string& state) const;

  std::string type_, id_, upid_;
  sys::FileLockGuard lock_;
};

}  // namespace server
