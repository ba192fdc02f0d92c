/*
 * Changes the networks of several clusters in steps: lock each in turn, edit all, then either roll
 * all back or apply all, and wait for the reloads. The token that a lock returns goes with each
 * later change, and both applying and rolling back also release the lock. Failures of a step are
 * collected or logged for each remote, so that the others are still dealt with. An abort is looked
 * at between steps up to the applying; after that it ends only the waiting.
 */
#include "server/remotes/sdn_transaction.hpp"

#include "client/client_error.hpp"
#include "daemon/state.hpp"
#include "logging/log.hpp"
#include "server/remotes/connections.hpp"
#include "vxq-client/nodes.hpp"
#include "vxq-client/sdn.hpp"

using namespace std::chrono_literals;
using client::ClientError;
using vxq::VxqClient;

namespace server {
namespace {

constexpr auto kPause = 3s;    // before each question whether a reload still runs
constexpr auto kCutOff = 60s;  // the longest time for which it may cut its node off

struct Locked {
  SdnEdit edit;
  VxqClient cluster;
  std::string token;

  const std::string& remote() const { return edit.remote; }
};

// Logged before the first lock is taken, because this process may die, and wherever one may have stayed.
void explain_locks() {
  logging::info(
      "to end the sdn lock of a remote by hand, run 'vxqsh delete /cluster/sdn/lock --force 1' there and then roll "
      "back its pending changes");
}

bool is_given_up(const daemons::WorkerTask& task) {
  return task.abort_requested.is_set() || daemons::stop_latch().is_set();
}
void check_goes_on(const daemons::WorkerTask& task) {
  if (is_given_up(task)) throw Error("task aborted");
}

Async<Locked> lock(SdnEdit edit) {
  // Connecting stays outside the try: no lock has been asked for yet, so a failure here needs no
  // hint about locks.
  const VxqClient cluster = connect_to_cluster(edit.remote);
  logging::info("acquiring lock for remote {}", edit.remote);
  try {
    // The edit is moved only after the answer has come, so the handler below can still name the
    // remote.
    std::string token = co_await cluster(vxq::lock_sdn_config, {.allow_pending = false});
    co_return Locked{std::move(edit), cluster, std::move(token)};
  } catch (const ClientError& error) {
    if (error.kind == ClientError::Api && error.api_status == 501)
      throw Error("remote {} does not support the sdn locking api, please upgrade to VXQ 9 or newer!", edit.remote);
    // The answer may have been lost after the cluster took the lock. Then nobody here has its
    // token, and only the way by hand is left.
    if (error.may_have_acted()) explain_locks();
    throw with_context("could not lock sdn configuration for remote " + edit.remote);
  }
}

// Throws nothing on a failed request, so that lock_all goes on to the next remote and can still
// rethrow the failure that made it give up.
Async<void> release(const Locked& at) {
  logging::info("releasing lock for remote {}", at.remote());
  try {
    co_await at.cluster(vxq::unlock_sdn_config, {.force = false, .lock_token = at.token});
  } catch (...) {
    logging::error("could not release lock for remote {}: {}", at.remote(), chain(std::current_exception()));
    explain_locks();
  }
}

// Locks one remote after the other. When one can't be locked, none stays so.
Async<std::vector<Locked>> lock_all(std::shared_ptr<const daemons::WorkerTask> task, std::vector<SdnEdit> edits) {
  std::vector<Locked> locked;
  // Kept for later because a catch block can't contain co_await, and releasing the locks needs it.
  std::exception_ptr failure;
  try {
    for (SdnEdit& edit : edits) {
      check_goes_on(*task);
      locked.push_back(co_await lock(std::move(edit)));
    }
    // Catches an abort that came during the last lock, while releasing is still enough because
    // nothing has been edited.
    check_goes_on(*task);
  } catch (...) {
    failure = std::current_exception();
  }
  if (failure) {
    logging::info("encountered an error when locking a remote, releasing all locks");
    for (const Locked& at : locked) co_await release(at);
    std::rethrow_exception(failure);
  }
  // From here on the order is by name, whatever the order of the edits. edit_all pairs results
  // with remotes by index, so the list must not change while it runs.
  std::ranges::sort(locked, {}, &Locked::remote);
  co_return locked;
}

// Whether the edit was made on all of them.
Async<bool> edit_all(const std::vector<Locked>& locked) {
  const auto results =
      co_await async::on_all(locked, [](const Locked& at) { return at.edit.make(at.cluster, at.token); });
  for (std::size_t i = 0; i < locked.size(); ++i) {
    if (results[i])
      logging::info("successfully executed transaction on remote {}", locked[i].remote());
    else
      logging::error("failed to execute transaction on remote {}: {}", locked[i].remote(), chain(results[i].error()));
  }
  co_return std::ranges::all_of(results, [](const auto& result) { return result.has_value(); });
}

Async<void> roll_back(const Locked& at) {
  try {
    co_await at.cluster(vxq::rollback_sdn_config, {.lock_token = at.token, .release_lock = true});
  } catch (...) {
    // What can't be read was an answer all the same.
    const auto* error = find_error<ClientError>(std::current_exception());
    if (!error || error->kind != ClientError::BadApi) {
      logging::error(
          "could not rollback and unlock configuration for remote {} - configuration needs to be manually unlocked via "
          "'vxqsh delete /cluster/sdn/lock --force 1'",
          at.remote());
      explain_locks();
      co_return;
    }
  }
  logging::info("successfully rolled back configuration for remote {}", at.remote());
}

// Refers to an element of the list of locked remotes in run_sdn_transaction, which must stay alive
// and unchanged until the waiting is over.
struct Reload {
  const Locked& at;
  vxq::VxqUpid task;
};

Async<std::optional<Reload>> apply(const Locked& at) {
  try {
    // The answer names a task that goes on running on the cluster, so success here means only that
    // the reload has been started.
    vxq::VxqUpid task = co_await at.cluster(vxq::apply_sdn_config, {.lock_token = at.token, .release_lock = true});
    logging::info("successfully applied sdn config on remote {}", at.remote());
    co_return Reload{at, std::move(task)};
  } catch (...) {
    logging::error("failed to apply sdn configuration on remote {}: {}, not reloading", at.remote(),
                   chain(std::current_exception()));
    explain_locks();
  }
  co_return std::nullopt;
}

Async<void> wait_for(const Reload& reload) {
  const VxqClient cluster = reload.at.cluster.unhurried();
  // The time allowed for silence counts from the last answer, not from the start: a reload of ten
  // minutes is waited for as long as answers keep coming.
  auto last_answer = Clock::now();
  while (true) {
    co_await async::sleep(kPause);
    try {
      const auto status = co_await cluster(vxq::get_node_task_status, reload.task.node, reload.task.text);
      last_answer = Clock::now();
      if (status.status == "running") continue;
      // This is no ClientError, so the handler below doesn't take it and the waiting ends at once.
      if (status.exitstatus != "OK") throw Error("task did not finish successfully on remote {}", reload.at.remote());
      co_return;
    } catch (const ClientError&) {  // nobody answers while it is cut off, or other nodes say so
      // Silence is put up with for up to kCutOff: a question that fails 57 s after the last answer
      // is asked again, one that fails after 61 s ends the waiting. Errors that aren't silence end
      // it right away.
      if (!is_silence(std::current_exception()) || Clock::now() - last_answer > kCutOff) throw;
    }
  }
}

Async<void> wait_for_all(const std::vector<Reload>& reloads, const daemons::WorkerTask& task) {
  // Set by whichever remote fails and looked at only after all have finished, so one bad reload
  // doesn't cut short the waiting for the others.
  bool failed = false;
  co_await async::on_all(reloads, [&](const Reload& reload) -> Async<void> {
    try {
      co_await wait_for(reload);
      logging::info("successfully reloaded configuration on remote {}", reload.at.remote());
    } catch (...) {
      // Once the task is given up, the error is passed on without being logged as a failed reload
      // of this remote.
      if (is_given_up(task)) throw;
      logging::error("could not reload configuration on remote {}: {}", reload.at.remote(),
                     chain(std::current_exception()));
      failed = true;
    }
  });
  if (failed) throw Error("failed to apply configuration on at least one remote");
}

// Ends only by throwing, so in the race with wait_for_all it can turn the outcome into an abort
// but never into a success.
Async<void> until_given_up(const daemons::WorkerTask& task) {
  co_await async::race(task.abort_requested.wait(), daemons::stop_latch().wait());
  throw Error("task aborted");
}

}  // namespace

// What changes a remote is never cancelled: an abort is looked at between the steps. Once the first change is applied,
// all of them are, and only the waiting for reloads can be given up.
Async<void> run_sdn_transaction(std::shared_ptr<const daemons::WorkerTask> task, std::vector<SdnEdit> edits) {
  if (!edits.empty()) explain_locks();
  const std::vector<Locked> locked = co_await lock_all(task, std::move(edits));
  const bool is_done = co_await edit_all(locked);
  if (!is_done || is_given_up(*task)) {
    // Remotes whose edit worked are rolled back too. This has to come before the throws below,
    // which would otherwise leave the locks in place. An abort is then reported as such, even if
    // an edit failed as well.
    co_await async::on_all(locked, roll_back);
    check_goes_on(*task);
    throw Error("running the transaction failed on at least one remote!");
  }
  std::vector<Reload> reloads;
  for (auto& reload : co_await async::on_all(locked, apply))
    if (*reload) reloads.push_back(std::move(**reload));
  logging::info("Waiting for reload tasks to finish on all remotes, this can take awhile");
  co_await async::race(wait_for_all(reloads, *task), until_given_up(*task));
}

}  // namespace server
