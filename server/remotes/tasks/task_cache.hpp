// What the console remembers of the tasks on all remotes, so that nobody has to ask them. In its directory are
//   active         tasks that have not ended
//   journal        ended tasks, as they were fetched since the last merge
//   archive.START  ended tasks that started at START or later, but before the next archive; older ones end in .zst
//   state          where the next fetch of each node begins, and which tasks the console follows
// Whenever a process dies, no ended task is lost or listed twice. Everything here blocks.
#pragma once
#include <set>

#include "server/remotes/tasks/task_files.hpp"
#include "sys/lock.hpp"

namespace server::remote_tasks {

struct TaskCacheConfig {
  std::filesystem::path directory = "/var/cache/quorvex-fleet-console/remote-tasks";
  sys::CreateOptions options = sys::get_api_create_options();
  std::uint64_t journal_size_limit = 5 << 20;  // a larger one is merged early
  std::int64_t rotation_period = 86400;
  std::size_t archives = 7, plain_archives = 2;
};

// Locking a cache does so as well, but the daemon is not to start where it can't.
void create_cache_directory(const TaskCacheConfig& config = {});

// Whoever holds the lock of the cache: many may read, or one may write.
class ReadableTaskCache {
 public:
  explicit ReadableTaskCache(TaskCacheConfig configuration = {})
      : ReadableTaskCache(std::move(configuration), sys::LockKind::kShared) {}

  const TaskCacheConfig config;

  std::filesystem::path file(std::string_view name) const { return config.directory / name; }

 protected:
  ReadableTaskCache(TaskCacheConfig configuration, sys::LockKind kind);

 private:
  sys::FileLockGuard lock_;
};

class WritableTaskCache : public ReadableTaskCache {
 public:
  explicit WritableTaskCache(TaskCacheConfig configuration = {})
      : ReadableTaskCache(std::move(configuration), sys::LockKind::kExclusive) {}
};

// The tasks as they are now, from the newest on; without the ended ones on demand, and without most that started before
// `since`. Whoever reads on need not keep the cache locked: others replace its files, but what was opened here stays.
class TaskArchiveIterator {
 public:
  TaskArchiveIterator(const ReadableTaskCache& cache, bool active_only, std::int64_t since = INT64_MIN);
  std::optional<TaskCacheItem> next();

 private:
  std::optional<TaskCacheItem> next_archived();

  std::shared_ptr<const Tasks> journal_;
  std::size_t position_ = 0;
  std::map<std::int64_t, TaskReader, std::greater<>> files_;  // by where they start; active tasks come first
  std::int64_t end_ = std::numeric_limits<std::int64_t>::max();
  std::optional<TaskCacheItem> archived_;  // read ahead
};

struct NodeState {
  std::int64_t cutoff;  // the next fetch asks for tasks that started then or later

  bool operator==(const NodeState&) const = default;
  static const schema::RecordOf<NodeState> record;
};
struct RemoteState {
  std::map<std::string, NodeState> node_state;

  bool operator==(const RemoteState&) const = default;
  static const schema::RecordOf<RemoteState> record;
};
struct State {
  std::map<std::string, RemoteState> remote_state;
  std::set<zek::RemoteUpid> tracked_tasks;

  std::optional<std::int64_t> cutoff(const std::string& remote, const std::string& node) const;
  bool operator==(const State&) const = default;

  static const schema::RecordOf<State> record;
};

// Needs no lock. Without a readable file nothing is known.
State read_task_cache_state(const TaskCacheConfig& config = {});

// What the nodes of remotes have listed since their cutoffs.
class FetchedTasks {
 public:
  // Running tasks are not kept, but the next fetch will start early enough to see their end.
  void add(const std::string& remote, const std::string& node, Tasks listed);

  bool empty() const { return ended_.empty(); }

 private:
  friend void add_tasks_to_cache(const WritableTaskCache&, FetchedTasks, std::set<zek::RemoteUpid>);

  Tasks ended_;
  std::map<std::string, RemoteState> cutoffs_;
};

// Takes ended tasks in, and stops following them and the settled ones. Without news, nothing is written.
void add_tasks_to_cache(const WritableTaskCache& cache, FetchedTasks fetched, std::set<zek::RemoteUpid> settled);

// From now on the console follows this task, which it has just started: the 5,000 newest ones of each remote.
void add_tracked_task_to_cache(const WritableTaskCache& cache, TaskCacheItem task);

// Moves all tasks from the journal to their archives.
void apply_task_journal(const WritableTaskCache& cache);

// Archives for the tasks of the last days, where there is none up to now: in a new cache, and where the clock was
// ahead.
void create_initial_archives(const WritableTaskCache& cache, std::int64_t now);

// Starts a new archive once the newest is old enough, and returns whether it did. Drops the oldest archives and
// compresses all but the newest. Archives from ahead give their tasks to the newest one up to now.
bool rotate_task_archives(const WritableTaskCache& cache, std::int64_t now);

}  // namespace server::remote_tasks
