/*
 * Polls the remotes for the tasks that are followed, and decides when to stop. A pass of
 * follow_remote_tasks groups the followed tasks by remote, lets follow ask for their status, and
 * then gives up those that have been in doubt for too long. The doubts outlive a pass: follow
 * opens and clears them, and the end of the pass drops the expired ones. A task that has ended is
 * settled by the list that refresh_task_cache fetches, not by the status answer itself.
 */
#include "server/remotes/tasks/follow.hpp"

#include "client/client_error.hpp"
#include "dqz-client/node.hpp"
#include "server/remotes/tasks/fetch.hpp"
#include "server/remotes/tasks/task_cache.hpp"
#include "vxq-client/nodes.hpp"

namespace server::remote_tasks {
namespace {

using client::ClientError;
using zek::RemoteUpid;
using zek_config::Remote;

// How long a task is followed that isn't known to run: where its remote has answered, its end may still be listed.
constexpr std::chrono::minutes kAfterAnswer(10);
constexpr std::chrono::hours kInSilence(7 * 24);

std::set<RemoteUpid> followed_tasks() {
  // The union of what the state file tracks and what the active file lists; true keeps the
  // iterator from reading the journal and the archives.
  std::set<RemoteUpid> followed = read_task_cache_state().tracked_tasks;
  TaskArchiveIterator active(ReadableTaskCache(), true);
  while (auto task = active.next()) followed.insert(std::move(task->upid));
  return followed;
}

void stop_following(std::set<RemoteUpid> tasks) {
  if (!tasks.empty()) add_tasks_to_cache(WritableTaskCache(), {}, std::move(tasks));
}

Async<bool> has_ended(const Remote& remote, std::shared_ptr<client::ApiRequester> connection, RemoteUpid task) {
  task.check_owner(remote.id, remote.type);
  if (remote.type == zek::RemoteType::dqz)
    co_return (co_await dqz::DqzClient(connection)(dqz::get_dqz_task_status, task.upid)).exitstatus.has_value();
  const std::string node = task.vxq_upid().node;
  co_return (co_await vxq::VxqClient(connection)(vxq::get_node_task_status, node, task.upid)).exitstatus.has_value();
}

// Whether a remote has answered that it doesn't know the task, or that it is no task of its own.
bool is_unknown(const std::exception_ptr& error) {
  // An error without a ClientError in it, such as one from check_owner, counts as an answer too:
  // waiting longer wouldn't change it.
  const auto* failure = find_error<ClientError>(error);
  return !failure || (failure->kind == ClientError::Api && !is_silence(error));
}

// Tasks that aren't known to run: since when, and how long they are followed from then on. Only the job's loop uses it.
struct Doubt {
  Clock::duration limit;
  Clock::time_point start = Clock::now();
};
std::map<RemoteUpid, Doubt> doubts;

Async<void> follow(const Remote& remote, std::set<RemoteUpid> tasks, const Patience& patience) {
  static Failures failures;
  const auto connection = patience.connect(remote);
  // The outcomes come in the order of the set, so the loop below walks both side by side and must
  // advance outcome once per task.
  const auto outcomes =
      co_await async::on_all(tasks, [&](const RemoteUpid& task) { return has_ended(remote, connection, task); });
  bool any_ended = false;
  for (auto outcome = outcomes.begin(); const RemoteUpid& task : tasks) {
    any_ended |= outcome->value_or(false);
    // An answer of some kind allows ten minutes more, silence a week.
    const Clock::duration limit = *outcome || is_unknown(outcome->error()) ? Clock::duration(kAfterAnswer) : kInSilence;
    // An error counts as true here, so only a clear "still running" clears the doubt. The clock
    // restarts when the limit changes: a task that was silent for three days and is then reported
    // as ended gets ten fresh minutes, but further reports of its end don't prolong them.
    if (!outcome->value_or(true))
      doubts.erase(task);
    else if (const auto known = doubts.find(task); known == doubts.end() || known->second.limit != limit)
      doubts.insert_or_assign(task, Doubt{limit});
    if (*outcome)
      failures.end(remote.id);
    else
      logging::log(failures.begin(remote.id, outcome->error()), "could not get status from remote: {} - {}", remote.id,
                   chain(outcome->error()));
    ++outcome;
  }
  // One listing serves however many tasks of this remote have ended.
  if (any_ended) co_await refresh_task_cache({remote}, patience);
}

}  // namespace

Async<void> track_remote_task(RemoteUpid task) {
  // Read before the task is moved into the lambda below.
  const std::int64_t start = std::visit([](const auto& upid) { return upid.starttime; }, task.parse_upid());
  co_await async::blocking([task = std::move(task), start] {
    add_tracked_task_to_cache(WritableTaskCache(), {.upid = task, .starttime = start, .status = {}, .endtime = {}});
  });
}

void forget_running_tasks(const std::string& remote) {
  std::set<RemoteUpid> tasks = followed_tasks();
  std::erase_if(tasks, [&](const RemoteUpid& task) { return task.remote != remote; });
  stop_following(std::move(tasks));
}

Async<void> follow_remote_tasks() {
  const auto remotes = co_await async::blocking([] { return zek_config::remotes_config().value; });
  std::map<std::string, std::set<RemoteUpid>> followed;
  std::set<RemoteUpid> given_up;
  for (const RemoteUpid& task : co_await async::blocking(followed_tasks)) {
    if (remotes.find(task.remote)) {
      followed[task.remote].insert(task);
    } else {
      logging::info("remote {} does not exist any more, dropping tracked task", task.remote);
      given_up.insert(task);
    }
  }
  const Patience patience;
  for (const auto& result : co_await async::on_all(
           followed, [&](const auto& own) { return follow(*remotes.find(own.first), own.second, patience); }))
    if (!result) logging::error("error when fetching remote tasks: {}", chain(result.error()));
  // This comes after the polling, so that a doubt cleared in this pass can't expire in it. Doubts
  // about tasks that others have settled since the last pass go without a message.
  std::erase_if(doubts, [&](const auto& each) {
    const auto& [task, doubt] = each;
    if (!followed[task.remote].contains(task)) return true;
    if (Clock::now() - doubt.start <= doubt.limit) return false;
    logging::info("how {} ended is not known, and it is no longer followed", task.to_string());
    given_up.insert(task);
    return true;
  });
  co_await async::blocking([=] { stop_following(given_up); });
}

}  // namespace server::remote_tasks
