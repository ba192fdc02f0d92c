// What the API daemon does on its own, beside answering requests: one row a job, in jobs.cpp.
#pragma once
#include "async/async.hpp"
#include "daemon/command_socket.hpp"

namespace server {

struct Job {
  std::string_view name;
  std::chrono::seconds period;  // passes begin at its whole multiples on the clock
  async::First first;           // whether one more begins at once
  Async<void> (*pass)();        // never two at a time, so that what it remembers needs no lock
  std::string_view failure;     // what the log says of a failed pass, before the reason
};

// Starts all background jobs, which go on until a shutdown is requested; what throws here ends the start of the daemon.
void start_background_jobs();

// One pass of a job, now, or after the one that is under way; throws what it ends with.
Async<void> run_background_job(std::string name);

// The command "run-job" does the same, with the job's name as its argument, and answers when the pass has ended.
void register_job_command(daemons::CommandSocket& commands);

}  // namespace server
