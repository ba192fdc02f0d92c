/*
 * Checks on each call whether the logs have to be rotated, and if so spawns a worker task for it.
 * The JobRun with its lock is taken before the task exists and kept until the result is written,
 * so a call in the meantime starts no second one. The task rotates the task archive first, then
 * the access and the auth log, each followed by word to both daemons. Former remotes' series come
 * next, and old task logs last, if the archive was rotated.
 */
#include "server/jobs/log_rotation.hpp"

#include "daemon/task_list.hpp"
#include "daemon/worker_task.hpp"
#include "logging/log.hpp"
#include "server/host/daemons.hpp"
#include "server/jobs/scheduled_job.hpp"
#include "server/metric_collection/store.hpp"
#include "sys/rotation.hpp"

namespace server {
namespace {

constexpr const char *kType = "logrotate", *kId = "access-log_and_task-archive", *kSchedule = "00:00";
// The first two are one byte short of 512 KiB and 32 MiB, 524287 and 33554431. The third is 1 GiB,
// and a log is huge only above it.
constexpr std::uint64_t kMostArchiveBytes = (512 << 10) - 1, kMostLogBytes = (32 << 20) - 1, kHugeLog = 1 << 30;

// Both daemons write to these logs. Each is told, whatever becomes of the other: it would go on with the old file.
Async<void> reopen_log(std::string command) {
  constexpr std::array<std::pair<const char*, const char*>, 2> kDaemons{
      {{"zek-apid", kApiPidFile}, {"zek-privd", kPrivilegedPidFile}}};
  const auto results =
      co_await async::on_all(kDaemons, [&](const auto& daemon) { return tell_daemon(daemon.second, command); });
  // Each entry brings its own leading space, so the text reads "reopen commands failed, zek-apid:
  // …; zek-privd: …".
  std::string failures;
  for (std::size_t i = 0; i < results.size(); ++i)
    if (!results[i])
      failures +=
          fmt::format("{} {}: {}", failures.empty() ? "" : ";", kDaemons[i].first, message_of(results[i].error()));
  if (!failures.empty()) throw Error("reopen commands failed,{}", failures);
}

std::filesystem::path http_log(const std::string& name) { return fmt::format("{}/{}.log", kHttpLogDirectory, name); }

// Somebody is filling it, and the disk might not last until midnight.
bool is_huge(const std::string& name) {
  // With an error the size is the largest possible number, so the error has to be looked at first.
  // A log that doesn't exist is not huge.
  std::error_code missing;
  const std::uintmax_t size = std::filesystem::file_size(http_log(name), missing);
  return !missing && size > kHugeLog;
}

sys::LogRotate archives(const std::filesystem::path& log) {
  return {.base = log, .max_files = 14, .options = sys::get_api_create_options()};
}

// What somebody has filled gets archives of its own, "access-full.log" and so on, and pushes out none of the nights.
bool rotate(const std::string& name) {
  if (!is_huge(name)) return sys::rotate_log_files(archives(http_log(name)), kMostLogBytes);
  const std::filesystem::path full = http_log(name + "-full");
  // The last "-full" log has to move on first, because the rename replaces a file that has this
  // name. The daemons keep writing to the renamed file until they are told to reopen, hence the
  // true at the end.
  sys::force_rotate_log_files(archives(full));
  std::filesystem::rename(http_log(name), full);
  return true;
}

Async<void> rotate_http_log(std::string name, std::string title) {
  const bool rotated = co_await async::blocking([=] { return rotate(name); });
  if (rotated) {
    logging::info("rotated {} log, telling daemons to re-open log file", name);
    // For "access" the command is "api-access-log-reopen". If it fails, the whole task ends here
    // and the steps after it are left out.
    co_await reopen_log("api-" + name + "-log-reopen");
  }
  logging::info("API {} log was {}rotated", title, rotated ? "" : "not ");
}

// A log that was rotated must be opened again, so only between two logs can this be stopped.
Async<void> rotate_all(const daemons::WorkerTask& task) {
  logging::info("starting task log rotation");
  bool rotated = co_await async::blocking(
      [] { return daemons::rotate_task_log_archive(kMostArchiveBytes, true, 20, sys::get_api_create_options()); });
  logging::info("task log archive was {}rotated", rotated ? "" : "not ");
  for (const auto& [name, title] : {std::pair("access", "access"), std::pair("auth", "authentication")}) {
    task.check_goes_on();
    co_await rotate_http_log(name, title);
  }
  task.check_goes_on();
  // Failing to remove series or old task logs is only a warning and doesn't make the task fail.
  try {
    co_await metric_collection::remove_old_series();
  } catch (const std::exception& error) {
    logging::warn("could not remove the curves of former remotes: {}", error.what());
  }
  if (!rotated) co_return;
  task.check_goes_on();
  logging::info("cleaning up old task logs");
  try {
    co_await async::blocking([] { daemons::cleanup_old_task_logs(true); });
  } catch (const std::exception& error) {
    logging::warn("could not completely cleanup old tasks: {}", error.what());
  }
}

// The state "started" is on disk before any log is touched. An exception is kept aside because a
// catch block can't co_await; finish has to run either way, and then the rethrow makes the task
// itself fail.
Async<void> run_job(std::shared_ptr<const daemons::WorkerTask> task, std::shared_ptr<JobRun> job) {
  co_await async::blocking([=] { job->start(task->upid.to_string()); });
  std::exception_ptr error;
  try {
    co_await rotate_all(*task);
  } catch (...) {
    error = std::current_exception();
  }
  co_await async::blocking([=] { job->finish(daemons::create_task_state(error)); });
  if (error) std::rethrow_exception(error);
}

void start_if_due() {
  if (!is_job_due(kType, kId, kSchedule) && !is_huge("access") && !is_huge("auth")) return;
  std::shared_ptr<JobRun> job;
  try {
    // Waits up to 10 s for the lock. Taking it here, ahead of the spawn, means that no task
    // appears just to find the job busy.
    job = std::make_shared<JobRun>(kType, kId);
  } catch (const Error&) {
    return;  // the last one still runs
  }
  daemons::spawn_worker_task({.worker_type = kType, .worker_id = {}, .auth_id = "root@pam"},
                             [job](auto task) { return run_job(std::move(task), job); });
}

}  // namespace

// Reading the state and waiting for the lock would hold up everything else on the event loop, so
// they run elsewhere.
Async<void> start_log_rotation_if_due() { return async::blocking(start_if_due); }

}  // namespace server
