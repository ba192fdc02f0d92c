/*
 * Runs a fixed table of jobs, each in a loop of timed passes, and lets a command ask for a pass in
 * between. At the start every job gets a Place, which ties it to one event loop and a semaphore
 * with one permit. Timed and requested passes both go through run_in_turn on that loop, so the
 * later one waits for the earlier. Both are raced against the shutdown latch. A job can be
 * requested by name only after start_background_jobs has made its place.
 */
#include "server/jobs/jobs.hpp"

#include "async/semaphore.hpp"
#include "async/shared.hpp"
#include "daemon/state.hpp"
#include "logging/log.hpp"
#include "server/jobs/log_rotation.hpp"
#include "server/jobs/node_mapping.hpp"
#include "server/jobs/resource_refresh.hpp"
#include "server/metric_collection/collection.hpp"
#include "server/metric_collection/host.hpp"
#include "server/metric_collection/store.hpp"
#include "server/remotes/ceph/sweep.hpp"
#include "server/remotes/tasks/fetch.hpp"
#include "server/remotes/tasks/follow.hpp"
#include "server/remotes/tasks/task_cache.hpp"
#include "server/remotes/updates/summary.hpp"

using namespace std::chrono_literals;
using enum async::First;

namespace server {
namespace {

// They start in this order.
constexpr Job kJobs[] = {
    {"log-rotation", 1min, kAligned, start_log_rotation_if_due, "unable to start task log rotation"},
    {"metric-store", 30min, kAtOnce, metric_collection::write_back_metrics, "rrd journal commit failed"},
    {"metric-collection", 10min, kAtOnce, metric_collection::collect_all_metrics,
     "failed to collect metrics, could not read remotes.cfg"},
    {"host-metrics", 10s, kAtOnce, metric_collection::collect_host_metrics, "could not collect host metrics"},
    {"node-mapping", 1min, kAtOnce, update_node_mapping, "failed to load remote config, not updating cache"},
    {"resource-cache", 910s, kAtOnce, refresh_resources, "could not update resource cache"},
    {"remote-tasks", 10s, kAligned, remote_tasks::follow_remote_tasks, "error when fetching remote tasks"},
    {"remote-task-lists", 10min, kAtOnce, remote_tasks::fetch_remote_tasks, "error when fetching remote tasks"},
    {"remote-task-archives", 1h, kAtOnce, remote_tasks::keep_task_archives, "could not keep the remote task archives"},
    {"remote-updates", 6h, kAtOnce, remote_updates::refresh_all_remote_updates,
     "could not refresh remote update cache"},
    {"ceph-detection", 5min, kAtOnce, ceph::detect_ceph_clusters, "ceph auto-detection sweep failed"},
};

// Each job has a loop of its own choice; all its passes run there, one after the other.
struct Place {
  async::Loop loop = async::next_loop();
  async::Semaphore turn{1};
};
// A std::map never moves its elements, so the references that the running loops hold stay valid.
// The keys are views of the literals in kJobs, which last as long as the program.
std::map<std::string_view, Place>& places() {
  static std::map<std::string_view, Place> places;
  return places;
}

// The permit is held until this coroutine ends, so a pass that throws gives it back as well.
Async<void> run_in_turn(const Job& job, const Place& place) {
  const auto turn = co_await place.turn.acquire();
  co_await job.pass();
}

// A failed pass is logged and the next one still comes. The lambdas borrow `job` and `place`,
// which lie in static storage and outlive this loop.
Async<void> run_periodically(const Job& job, const Place& place) {
  auto pass = [&] { return run_in_turn(job, place); };
  auto failed = [&](std::exception_ptr error) { logging::error("{}: {}", job.failure, chain(error)); };
  co_await async::race(async::every(job.period, job.first, pass, failed), daemons::shutdown_latch().wait());
}

// The answer carries no data. It comes after the pass has ended, and what the pass throws becomes
// the failure of the command.
Async<JsonValue> run_named_job(std::optional<JsonValue> name) {
  if (!name || !name->is_string()) throw Error("the argument is the name of a job");
  co_await run_background_job(name->get<std::string>());
  co_return JsonValue();
}

}  // namespace

void start_background_jobs() {
  remote_tasks::create_cache_directory();
  metric_collection::start_metric_collection();
  // All places are made before the first loop is spawned, so the map no longer changes when
  // run_background_job looks something up in it.
  for (const Job& job : kJobs) places().try_emplace(job.name);
  for (const Job& job : kJobs) {
    const Place& place = places().at(job.name);
    async::spawn(place.loop, run_periodically(job, place));
  }
}

Async<void> run_background_job(std::string name) {
  // For an unknown name this is the end of the table. It is used only after a place was found, and
  // places are made from this same table.
  const auto* job = std::ranges::find(kJobs, name, &Job::name);
  const auto place = places().find(name);
  if (place == places().end()) throw Error("no background job '{}' is running", name);
  // Started on the job's loop rather than the caller's, since passes of one job may share what
  // they remember without a lock.
  const auto run =
      async::start(place->second.loop, async::race(run_in_turn(*job, place->second), daemons::shutdown_latch().wait()));
  co_await run->ended.wait();
  // Hands the exception of the pass, if there was one, to whoever asked for it.
  run->value();
}

void register_job_command(daemons::CommandSocket& commands) {
  commands.register_waiting_command("run-job", run_named_job);
}

}  // namespace server
