/*
 * Follows tasks on the remotes and brings their task lists into the cache. A pass of
 * follow_remote_tasks polls the tracked tasks, and where one has finished, fetch_remote_tasks
 * lists what the nodes of that remote have; every ten minutes a full round lists all remotes and
 * gives up tasks that were already in doubt before it. The pass waits ten seconds at most, and
 * slow work goes on behind it. So the coroutines own copies of what they use, and the shared name
 * sets tell later passes what is still under way, in doubt or failing.
 */
#include "server/remotes/tasks/refresh.hpp"

#include "dqz-client/node.hpp"
#include "logging/log.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/parallel_fetcher.hpp"
#include "server/remotes/shared_names.hpp"
#include "server/remotes/tasks/task_cache.hpp"
#include "sys/time.hpp"
#include "vxq-client/nodes.hpp"

using namespace std::chrono_literals;

namespace server::remote_tasks {
namespace {

using zek::RemoteType, zek::RemoteUpid;
using zek_config::Remote, zek_config::Remotes;

constexpr std::uint64_t kMostTasks = 5000;       // of one node at a time
constexpr std::size_t kLongestText = 500;        // of what they say of a task: all of it is kept for a week
constexpr std::size_t kMostBytes = 64 << 20;     // of all tasks of a remote at a time; its other nodes come next time
constexpr std::size_t kToldFailures = 20;        // of its nodes at a time
constexpr std::int64_t kFirstFetch = 7 * 86400;  // how far back a new node is asked
constexpr auto kFullRound = 10min;               // between two passes that ask all remotes
constexpr auto kPatience = 10s;                  // of a pass with its remotes; those that are silent go on behind it

// Both finished and poll_failed put a task in doubt, but only finished is a reason to list the
// remote's tasks at once.
enum class TrackedTaskOutcome : std::uint8_t { running, finished, poll_failed };

// The tasks that the console follows.

Async<bool> has_ended(Remote remote, RemoteUpid task) {
  // Checked before the connection is made, so that a task isn't asked for at a remote it doesn't
  // belong to.
  task.check_owner(remote.id, remote.type);
  const auto requester = connect_to_remote(remote);
  if (remote.type == RemoteType::dqz) {
    const auto status = co_await dqz::DqzClient(requester)(dqz::get_dqz_task_status, task.upid);
    co_return status.exitstatus.has_value();
  }
  const std::string node = task.vxq_upid().node;
  const auto status = co_await vxq::VxqClient(requester)(vxq::get_node_task_status, node, task.upid);
  co_return status.exitstatus.has_value();
}

// Remotes and nodes whose failure the log has told. It tells the next one once their tasks could be listed again, but
// whoever has asked for the tasks himself is told each time.
SharedNames failing;

logging::Level level_of_failure(const std::string& name) {
  // The insertion comes first, so the name is noted even where a task log makes the level kError
  // anyway.
  return failing.insert(name) || logging::current_task_log ? logging::Level::kError : logging::Level::kDebug;
}

Async<TrackedTaskOutcome> poll_tracked_task(Remote remote, RemoteUpid task, async::Semaphore polls) {
  using enum TrackedTaskOutcome;
  // Held until this coroutine ends, which bounds how many polls of a remote run side by side.
  const auto permit = co_await polls.acquire();
  logging::debug("polling tracked task {}", task.to_string());
  try {
    co_return co_await has_ended(std::move(remote), task) ? finished : running;
  } catch (const std::exception&) {
    // The remote may have been moved from by now, so its name is taken from the task.
    logging::log(level_of_failure(task.remote), "could not get status from remote: {} - {}", task.remote,
                 chain(std::current_exception()));
    co_return poll_failed;
  }
}

// What the nodes list.

// Running tasks too: they tell how early the next fetch must start to see their end.
// `room` is what the nodes of the remote share.
Async<std::vector<TaskCacheItem>> fetch_node_tasks(Remote remote, std::string node, std::int64_t since,
                                                   std::shared_ptr<std::size_t> room) {
  const auto requester = connect_to_remote(remote);
  std::vector<TaskCacheItem> tasks;
  // Tasks beyond the count limit or with an overlong UPID are left out without taking room. A
  // status of 800 ASCII letters is cut to 500 first, and the size counts the 500.
  const auto add = [&](auto& task) {
    if (tasks.size() == kMostTasks || task.upid.size() > kLongestText) return;
    if (task.status && task.status->size() > kLongestText)
      task.status = fmt::format("{:.{}}", *task.status, kLongestText);
    const std::size_t size = sizeof(TaskCacheItem) + task.upid.size() + (task.status ? task.status->size() : 0);
    // This fails the node's whole list, so its cutoff isn't raised and the next fetch asks for the
    // same span again. The other nodes keep what they have listed.
    if (size > *room) throw Error("its remote lists too many tasks at once");
    *room -= size;
    tasks.push_back(
        {{remote.id, std::move(task.upid), remote.type}, task.starttime, std::move(task.status), task.endtime});
  };
  if (remote.type == RemoteType::dqz) {
    auto listed = co_await dqz::DqzClient(requester)(dqz::list_dqz_node_tasks, kMostTasks, since);
    std::ranges::for_each(listed, add);
  } else {
    const vxq::ListNodeTasks filters{.limit = kMostTasks, .since = since, .source = vxq::ListTasksSource("all")};
    auto listed = co_await vxq::VxqClient(requester)(vxq::list_node_tasks, node, filters);
    std::ranges::for_each(listed, add);
  }
  co_return tasks;
}

Async<void> add_to_cache(FetchedTasks fetched, std::set<RemoteUpid> settled) {
  // Nothing to store, so the cache needn't be opened for writing.
  if (fetched.empty() && settled.empty()) co_return;
  co_await async::blocking([fetched = std::move(fetched), settled = std::move(settled)] {
    add_tasks_to_cache(WritableTaskCache(), fetched, settled);
  });
}

// Takes in what the remote lists, and stops following the settled tasks whatever it says.
Async<void> fetch_remote_tasks(Remote remote, std::shared_ptr<const State> state, async::Semaphore calls,
                               std::set<RemoteUpid> settled = {}) {
  const std::int64_t first = sys::epoch_i64() - kFirstFetch;
  // The nodes draw on one counter, and a new fetch starts with a full one.
  const auto room = std::make_shared<std::size_t>(kMostBytes);
  const auto results = co_await run_on_nodes(
      remote,
      [=](Remote of, std::string node) {
        // A node without a usable cutoff is asked for the last seven days. The id is read here
        // because the next line moves the remote away.
        const std::int64_t since = state->cutoff(of.id, node).value_or(first);
        return fetch_node_tasks(std::move(of), std::move(node), since, room);
      },
      calls);
  FetchedTasks fetched;
  // An error here concerns the remote as a whole. Then fetched stays empty and just the settled
  // tasks reach the cache.
  if (results) {
    failing.erase(remote.id);
    std::size_t failures = 0;
    for (const auto& [node, listed, duration] : *results) {
      const std::string name = fmt::format("{}/{}", remote.id, node);
      if (listed) {
        failing.erase(name);
        // Nodes that failed aren't added, so their cutoffs stay where they were and nothing is
        // skipped next time.
        fetched.add(remote.id, node, *listed);
      } else if (++failures <= kToldFailures) {
        logging::log(level_of_failure(name), "could not fetch tasks from remote '{}', node {}: {}", remote.id, node,
                     chain(listed.error()));
      }
    }
  } else {
    logging::log(level_of_failure(remote.id), "could not fetch tasks from remote '{}': {}", remote.id,
                 chain(results.error()));
  }
  co_await add_to_cache(std::move(fetched), std::move(settled));
}

std::set<RemoteUpid> active_tasks() {
  TaskArchiveIterator tasks(ReadableTaskCache(), true);
  std::set<RemoteUpid> active;
  while (auto task = tasks.next()) active.insert(std::move(task->upid));
  return active;
}

// Shared and constant, as fetches that outlive their pass still read it.
std::shared_ptr<const State> read_state() { return std::make_shared<const State>(read_task_cache_state()); }

// The job.

SharedNames ended_tasks;       // those not known to run, until the next fetch from all remotes
SharedNames followed_remotes;  // whose tasks are asked for right now

// Where a task has ended, the remote is asked for its list.
Async<void> follow_tasks(Remote remote, std::set<RemoteUpid> tasks, std::shared_ptr<const State> state,
                         async::Semaphore calls) {
  const async::Semaphore polls(kCallsAtOncePerRemote);
  // poll_tracked_task turns its errors into poll_failed, which is why the outcomes below are read
  // without a check.
  const auto outcomes =
      co_await async::on_all(tasks, [&](const RemoteUpid& task) { return poll_tracked_task(remote, task, polls); });
  bool any_finished = false;
  for (auto outcome = outcomes.begin(); const RemoteUpid& task : tasks) {
    // A task that is seen running again loses its mark, so one failed poll doesn't lead to its
    // being given up.
    if (**outcome == TrackedTaskOutcome::running)
      ended_tasks.erase(task.to_string());
    else
      ended_tasks.insert(task.to_string());
    // This also advances the iterator, so it must stay the last use of outcome in the loop.
    any_finished |= **outcome++ == TrackedTaskOutcome::finished;
  }
  // No settled tasks are passed: one that the list doesn't show stays followed until a full round
  // gives it up.
  if (any_finished) co_await fetch_remote_tasks(std::move(remote), std::move(state), std::move(calls));
}

void log_failure(std::exception_ptr error) { logging::error("error when fetching remote tasks: {}", chain(error)); }

Async<void> follow_once(Remote remote, std::set<RemoteUpid> tasks, std::shared_ptr<const State> state,
                        async::Semaphore calls) {
  // Kept aside because the remote is moved away before the name is erased.
  const std::string id = remote.id;
  // The name is still there while the work of an earlier pass is waiting for this remote; a second
  // poll would only pile up behind it.
  if (!followed_remotes.insert(id)) co_return;  // it is silent
  try {
    co_await follow_tasks(std::move(remote), std::move(tasks), std::move(state), std::move(calls));
  } catch (const std::exception&) {
    // Logged rather than passed on, so that the erase below is reached. A name left behind would
    // keep later passes from following this remote.
    log_failure(std::current_exception());
  }
  followed_remotes.erase(id);
}

Async<void> run_all(std::vector<Async<void>> members, async::Latch ended) {
  for (const auto& result : co_await async::all(std::move(members)))
    if (!result) log_failure(result.error());
  // Set once all the work has ended, which may be long after the pass has stopped waiting.
  ended.set();
}

}  // namespace

Async<void> track_remote_task(RemoteUpid task) {
  // The start comes from the UPID itself, so no remote has to be asked. The entry has no endtime,
  // and that is what lists it as running.
  const std::int64_t start = std::visit([](const auto& upid) { return upid.starttime; }, task.parse_upid());
  co_await async::blocking([task = std::move(task), start] {
    add_tracked_task_to_cache(WritableTaskCache(), {.upid = task, .starttime = start, .status = {}, .endtime = {}});
  });
}

Async<void> refresh_task_cache(std::vector<Remote> remotes) {
  const auto state = co_await async::blocking(read_state);
  const async::Semaphore calls(kCallsAtOnce);
  for (const auto& result :
       co_await async::on_all(remotes, [&](const Remote& remote) { return fetch_remote_tasks(remote, state, calls); }))
    if (!result) std::rethrow_exception(result.error());
}

void forget_running_tasks(const std::string& remote) {
  std::set<RemoteUpid> tasks = active_tasks();
  // A task can be in the active file, in the tracked set or in both, and it must go from both.
  tasks.merge(read_task_cache_state().tracked_tasks);
  std::erase_if(tasks, [&](const RemoteUpid& task) { return task.remote != remote; });
  if (!tasks.empty()) add_tasks_to_cache(WritableTaskCache(), {}, std::move(tasks));
}

Async<void> follow_remote_tasks() {
  const Remotes remotes = co_await async::blocking([] { return zek_config::remotes_config().value; });
  const auto state = co_await async::blocking(read_state);
  std::set<RemoteUpid> followed = state->tracked_tasks;
  // It starts at the epoch of the clock, so the first pass is a full round. After one that starts
  // at minute 0, a pass at minute 9 polls tracked tasks only, and the one at minute 10 asks all
  // remotes again.
  static std::chrono::steady_clock::time_point next_full_round;
  const auto now = std::chrono::steady_clock::now();
  const bool all_remotes = now >= next_full_round;
  if (all_remotes) {
    followed.merge(co_await async::blocking(active_tasks));
    next_full_round = now + kFullRound;
  }

  std::map<std::string, std::set<RemoteUpid>> tasks;
  std::set<RemoteUpid> settled;
  for (const RemoteUpid& task : followed) {
    if (remotes.find(task.remote)) {
      tasks[task.remote].insert(task);
    } else {
      logging::info("remote {} does not exist any more, dropping tracked task", task.remote);
      settled.insert(task);
    }
  }
  // Their remotes are gone, so these are dropped before the waiting begins.
  co_await add_to_cache({}, std::move(settled));

  // With a semaphore of its own, the listing after a finished task doesn't queue behind the full
  // round.
  const async::Semaphore calls(kCallsAtOnce), calls_for_all(kCallsAtOnce);
  // Taken before this pass polls, so what it marks itself waits for the next round. A task marked
  // at minute 3 is given up in the round at minute 10, one marked during that round at minute 20.
  const std::set<std::string> ended = all_remotes ? ended_tasks.take() : std::set<std::string>();
  std::vector<Async<void>> work;
  for (const auto& [id, remote] : remotes) {
    const std::set<RemoteUpid>& own = tasks[id];
    if (all_remotes) {
      std::set<RemoteUpid> given_up;  // after this last chance to see how they ended
      std::ranges::copy_if(own, std::inserter(given_up, given_up.end()),
                           [&](const RemoteUpid& task) { return ended.contains(task.to_string()); });
      // fetch_remote_tasks stores the list and settles the given up tasks in one step, so an end
      // that is listed now is still recorded.
      work.push_back(fetch_remote_tasks(remote, state, calls_for_all, std::move(given_up)));
    }
    if (!own.empty()) work.push_back(follow_once(remote, own, state, calls));
  }
  const async::Latch done;
  // Spawned rather than awaited, as the race below may end first and the work must survive that.
  async::spawn(co_await boost::asio::this_coro::executor, run_all(std::move(work), done));
  co_await async::race(done.wait(), async::sleep(kPatience));
}

Async<void> keep_task_archives() {
  return async::blocking([] {
    logging::debug("checking if remote task archive should be rotated");
    const WritableTaskCache cache;
    // Rotation needs archives to start from. Where they are created just now, the newest begins
    // now and no rotation is due.
    create_initial_archives(cache, sys::epoch_i64());
    if (rotate_task_archives(cache, sys::epoch_i64())) logging::info("rotated remote task archive");
    // A rotation applies the journal itself; this call is for the passes in which none was due.
    apply_task_journal(cache);
  });
}

}  // namespace server::remote_tasks
