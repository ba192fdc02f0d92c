/*
 * Keeps the local task cache in step with the remotes. One pass of follow_remote_tasks does the
 * upkeep of the archive that is due, polls the followed tasks, fetches the task lists of remotes
 * where one has ended, or of all remotes when that is due, and stores the lists together with the
 * tasks that need no more following. track_remote_task adds a task to those polled, and
 * refresh_task_cache does the fetching and storing alone. Inside the coroutines, work on the cache
 * runs through async::blocking.
 */
#include "server/remote_tasks/refresh.hpp"

#include "dqz-client/dqz_client.hpp"
#include "logging/log.hpp"
#include "server/connections.hpp"
#include "server/parallel_fetcher.hpp"
#include "server/remote_tasks/task_cache.hpp"
#include "sys/directory.hpp"
#include "sys/time.hpp"

using namespace std::chrono_literals;

namespace server::remote_tasks {
namespace {

using zek::RemoteType, zek::RemoteUpid;
using zek_config::Remote, zek_config::Remotes;

constexpr std::uint64_t kMostTasks = 5000;       // of one node at a time
constexpr std::int64_t kFirstFetch = 7 * 86400;  // how far back a new node is asked
constexpr std::size_t kPollsAtOnce = 20;

enum class TrackedTaskOutcome : std::uint8_t { running, finished, poll_failed, remote_removed };
using Outcomes = std::map<RemoteUpid, TrackedTaskOutcome>;

class Timer {
 public:
  explicit Timer(std::chrono::seconds interval) : interval_(interval) {}
  // A timer that was never restarted is due, so the first pass does everything. Where the restart
  // follows the work, an exception skips it, and the next pass tries again.
  bool due() const { return !last_ || std::chrono::steady_clock::now() - *last_ > interval_; }
  void restart() { last_ = std::chrono::steady_clock::now(); }

 private:
  std::chrono::seconds interval_;
  std::optional<std::chrono::steady_clock::time_point> last_;
};

struct RefreshTimers {
  Timer rotation_check{1h}, journal_apply{1h}, full_fetch{10min}, active_poll{10min};
};

// The tasks that the console follows.

Async<bool> has_ended(Remote remote, RemoteUpid task) {
  task.check_owner(remote.id, remote.type);
  const auto requester = connect_to_remote(remote);
  if (remote.type == RemoteType::dqz) {
    const auto status = co_await dqz::DqzClient(requester).get_dqz_task_status(task.upid);
    // There is no exit status as long as the task runs.
    co_return status.exitstatus.has_value();
  }
  const std::string node = task.vxq_upid().node;
  const auto status = co_await vxq::VxqClient(requester).get_node_task_status(node, task.upid);
  co_return status.exitstatus.has_value();
}

// Takes copies, as it runs on after the loop that starts it. An Error becomes poll_failed here, so
// that one remote in trouble doesn't end the polls of the others.
Async<TrackedTaskOutcome> poll_tracked_task(std::optional<Remote> remote, RemoteUpid task, async::Semaphore polls) {
  using enum TrackedTaskOutcome;
  // Held until the poll has ended, which is what bounds the number of requests under way.
  const auto permit = co_await polls.acquire();
  if (!remote) {
    logging::info("remote {} does not exist any more, dropping tracked task", task.remote);
    co_return remote_removed;
  }
  logging::debug("polling tracked task {}", task.to_string());
  try {
    co_return co_await has_ended(std::move(*remote), task) ? finished : running;
  } catch (const Error& error) {
    logging::error("could not get status from remote: {}", chain(error));
    co_return poll_failed;
  }
}

Async<Outcomes> poll_tracked_tasks(std::set<RemoteUpid> tasks, const Remotes& remotes) {
  const async::Semaphore polls(kPollsAtOnce);
  std::vector<Async<TrackedTaskOutcome>> members;
  for (const RemoteUpid& task : tasks) {
    const Remote* remote = remotes.find(task.remote);
    members.push_back(poll_tracked_task(remote ? std::optional(*remote) : std::nullopt, task, polls));
  }
  const auto results = co_await async::all(std::move(members));
  Outcomes outcomes;
  // Matches results to tasks by position: the polls were started in the order of this same set, so
  // the set must not change in between.
  for (auto result = results.begin(); const RemoteUpid& task : tasks) outcomes.emplace(task, (result++)->value());
  co_return outcomes;
}

// What the nodes list.

// Running tasks too: they tell how early the next fetch must start to see their end.
Async<std::vector<TaskCacheItem>> fetch_node_tasks(Remote remote, std::string node, std::int64_t since) {
  const auto requester = connect_to_remote(remote);
  std::vector<TaskCacheItem> tasks;
  // Serves the lists of both clients, whose elements share these field names, and moves the UPID
  // and the status out of them.
  const auto add = [&](auto& task) {
    tasks.push_back(
        {{remote.id, std::move(task.upid), remote.type}, task.starttime, std::move(task.status), task.endtime});
  };
  if (remote.type == RemoteType::dqz) {
    auto listed = co_await dqz::DqzClient(requester).list_dqz_node_tasks(kMostTasks, since);
    std::ranges::for_each(listed, add);
  } else {
    const vxq::ListNodeTasks filters{.limit = kMostTasks, .since = since, .source = vxq::ListTasksSource("all")};
    auto listed = co_await vxq::VxqClient(requester).list_node_tasks(node, filters);
    std::ranges::for_each(listed, add);
  }
  co_return tasks;
}

struct RemoteTasks {
  FetchedTasks fetched;
  std::set<std::string> failed;  // remotes that did not answer, or not for all nodes
};

// Asks each node for what came since its own cutoff. One failed node puts its remote into
// `failed`, but what the other nodes listed is kept.
Async<RemoteTasks> fetch_remote_tasks(std::vector<Remote> remotes, std::shared_ptr<const State> state) {
  const std::int64_t first = sys::epoch_i64() - kFirstFetch;
  // The lambda copies the pointer, so the state lives as long as nodes are still being asked.
  auto results = co_await run_on_all_nodes(std::move(remotes), [=](Remote remote, std::string node) {
    // A node without a cutoff is asked for the last 604800 seconds, which is 7 days.
    const std::int64_t since = state->cutoff(remote.id, node).value_or(first);
    return fetch_node_tasks(std::move(remote), std::move(node), since);
  });
  RemoteTasks tasks;
  for (auto& [remote, result] : results) {
    if (!result.outcome) {
      logging::error("could not fetch tasks from remote '{}': {}", remote, chain(result.outcome.error()));
      tasks.failed.insert(remote);
      continue;
    }
    for (auto& [node, listed, duration] : *result.outcome) {
      if (listed) {
        tasks.fetched.add(remote, node, std::move(*listed));
      } else {
        logging::error("could not fetch tasks from remote '{}', node {}: {}", remote, node, chain(listed.error()));
        tasks.failed.insert(remote);
      }
    }
  }
  co_return tasks;
}

Async<void> add_to_cache(FetchedTasks fetched, std::set<RemoteUpid> settled) {
  // Spares opening the cache for writing when a pass brought nothing.
  if (fetched.empty() && settled.empty()) co_return;
  co_await async::blocking([fetched = std::move(fetched), settled = std::move(settled)] {
    add_tasks_to_cache(WritableTaskCache(), fetched, settled);
  });
}

std::set<RemoteUpid> active_tasks() {
  const ReadableTaskCache cache;
  TaskArchiveIterator tasks(cache, true);
  std::set<RemoteUpid> active;
  while (auto task = tasks.next()) active.insert(std::move(task->upid));
  return active;
}

std::shared_ptr<const State> read_state() { return std::make_shared<const State>(read_task_cache_state()); }

}  // namespace

Async<void> track_remote_task(RemoteUpid task) {
  // Has to be read before `task` is moved into the lambda below.
  const std::int64_t start = std::visit([](const auto& upid) { return upid.starttime; }, task.parse_upid());
  co_await async::blocking([task = std::move(task), start] {
    // Stored without status and end time; these come with the list of its node.
    add_tracked_task_to_cache(WritableTaskCache(), {.upid = task, .starttime = start, .status = {}, .endtime = {}});
  });
}

Async<void> refresh_task_cache(std::vector<Remote> remotes) {
  RemoteTasks tasks = co_await fetch_remote_tasks(std::move(remotes), co_await async::blocking(read_state));
  // Nothing was polled here, so no followed task is settled.
  co_await add_to_cache(std::move(tasks.fetched), {});
}

void create_cache_directory() {
  sys::CreateOptions options = sys::get_api_create_options();
  options.mode = 0750;
  sys::create_path(TaskCacheConfig().directory, {}, options);
}

Async<void> follow_remote_tasks() {
  // Lives as long as the process, so after a restart all timers are due at once.
  static RefreshTimers timers;
  if (timers.rotation_check.due()) {
    logging::debug("checking if remote task archive should be rotated");
    const bool rotated = co_await async::blocking([] {
      const WritableTaskCache cache;
      create_initial_archives(cache, sys::epoch_i64());
      return rotate_task_archives(cache, sys::epoch_i64());
    });
    if (rotated) logging::info("rotated remote task archive");
    timers.rotation_check.restart();
  }
  if (timers.journal_apply.due()) {
    // Comes before the state is read below, so that the state is that of the cache after this
    // upkeep.
    co_await async::blocking([] { apply_task_journal(WritableTaskCache()); });
    timers.journal_apply.restart();
  }

  // One copy serves the whole pass, so polling and fetching agree on which remotes exist.
  const Remotes remotes = co_await async::blocking([] { return zek_config::remotes_config().value; });
  const auto state = co_await async::blocking(read_state);
  std::set<RemoteUpid> followed = state->tracked_tasks;
  const bool all_active = timers.active_poll.due();
  // Tracked tasks are polled in every pass; those the cache knows as active join them once the 10
  // minutes are over.
  if (all_active) followed.merge(co_await async::blocking(active_tasks));
  const Outcomes outcomes = co_await poll_tracked_tasks(std::move(followed), remotes);
  if (all_active) timers.active_poll.restart();

  // These are fetched without waiting for the full fetch, so the end of a followed task soon
  // reaches the cache.
  std::set<std::string> asked;  // remotes where something has ended
  for (const auto& [task, outcome] : outcomes)
    if (outcome == TrackedTaskOutcome::finished) asked.insert(task.remote);
  const bool all_remotes = timers.full_fetch.due();
  // Restarted before the fetch, so a remote that doesn't answer brings no full fetch in the next
  // pass; it waits its 10 minutes like the others.
  if (all_remotes) timers.full_fetch.restart();
  std::vector<Remote> selected;
  for (const auto& [id, remote] : remotes)
    if (all_remotes || asked.contains(id)) selected.push_back(remote);
  RemoteTasks tasks = co_await fetch_remote_tasks(std::move(selected), state);

  // An ended task is followed on until its remote could list it.
  std::set<RemoteUpid> settled;
  // If a task on r1 has finished but one node of r1 didn't answer, the task isn't settled and is
  // polled again in the next pass, which then fetches r1 once more. Running tasks stay in any
  // case.
  for (const auto& [task, outcome] : outcomes)
    if (outcome != TrackedTaskOutcome::running &&
        (outcome != TrackedTaskOutcome::finished || !tasks.failed.contains(task.remote)))
      settled.insert(task);
  // Both go in by one call, so a task stops being followed along with the arrival of the list that
  // shows its end.
  co_await add_to_cache(std::move(tasks.fetched), std::move(settled));
}

}  // namespace server::remote_tasks
