/*
 * Keeps the tasks of the remotes in one locked directory: running ones in the active file, newly
 * ended ones in the journal, older ones in archives split by start time, and cutoffs and tracked
 * tasks in the state file. add_tasks_to_cache appends to the journal, apply_task_journal merges
 * that into the archives, and rotate_task_archives starts new archives and removes surplus ones.
 * TaskArchiveIterator reads them back as one list, newest first. This relies on is_newer as the
 * common order and on writes that can be repeated: a step that was cut short leaves duplicates,
 * which later steps drop.
 */
#include "server/remotes/tasks/task_cache.hpp"

#include <algorithm>
#include <ranges>
#include <unistd.h>

#include "config/cached_file.hpp"
#include "logging/complaints.hpp"
#include "server/remotes/connections.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"
#include "text/system_error.hpp"

using namespace schema;

namespace fs = std::filesystem;

namespace server::remote_tasks {

static constexpr Fields kNodeState{field<&NodeState::cutoff>()};
constinit const RecordOf<NodeState> NodeState::record{kNodeState};
static constexpr Fields kRemoteState{field<&RemoteState::node_state>().named("node-state")};
constinit const RecordOf<RemoteState> RemoteState::record{kRemoteState};
// These names are the keys in the stored file. As both are defaulted, a renamed key would read as
// empty and forget what was stored under the old one.
static constexpr Fields kState{field<&State::remote_state>().named("remote-state").defaulted(),
                               field<&State::tracked_tasks>().named("tracked-tasks").defaulted()};
constinit const RecordOf<State> State::record{kState};

namespace {

constexpr std::ptrdiff_t kMostFollowed = 5000;  // of one remote

void raise_cutoff(std::map<std::string, RemoteState>& remotes, const std::string& remote, const std::string& node,
                  std::int64_t start) {
  std::int64_t& cutoff = remotes[remote].node_state.try_emplace(node, start).first->second.cutoff;
  // A cutoff normally moves forward only: 900 and a start of 950 give 950, 900 and 850 stay at
  // 900. One that lies in the future is replaced, or it would hide tasks until that time has come.
  cutoff = sys::is_past(cutoff) ? std::max(cutoff, start) : start;
}

void write_state(const WritableTaskCache& cache, const State& state) {
  sys::replace_file_atomically(cache.file("state"), schema::to_value(state).dump(2), cache.config.options, true);
}

Tasks read_active(const ReadableTaskCache& cache) {
  return read_tasks(cache.file("active"), "could not read task from archive file");
}

void write_active(const WritableTaskCache& cache, Tasks tasks) {
  sort_tasks(tasks);
  TaskWriter out(cache.file("active"), cache.config.options);
  for (const TaskCacheItem& task : tasks) out.write(task);
  out.replace();
}

// It may hold tens of thousands of tasks, and every list begins with it: it is parsed only when others have changed it.
config::CachedFile<Tasks> journal_content;

std::shared_ptr<const Tasks> read_journal(const ReadableTaskCache& cache) {
  const fs::path path = cache.file("journal");
  return journal_content.get(path.c_str(), [&] {
    Tasks tasks = read_tasks(path, "could not read task from journal file");
    // The file is in the order of the additions. The sorted form is what contains() and the
    // iterator need.
    sort_tasks(tasks);
    return tasks;
  });
}

void append_to_journal(const WritableTaskCache& cache, const Tasks& tasks) {
  // Copied before the file changes, since afterwards the cached content would no longer match it
  // and the whole file would be parsed again.
  Tasks content = *read_journal(cache);
  const fs::path path = cache.file("journal");
  const sys::Fd file = sys::open_or_create_file(path, cache.config.options);
  // This also leaves the file offset at the end, where write_all continues; the pread below
  // doesn't move it.
  const off_t size = lseek(file.get(), 0, SEEK_END);
  char last = '\n';
  if (size > 0 && pread(file.get(), &last, 1, size - 1) != 1) throw SystemError();
  std::string lines(last == '\n' ? "" : "\n");  // somebody died while writing
  for (const TaskCacheItem& task : tasks) lines += to_line(task);
  sys::write_all(file.get(), lines);
  // The tasks must be on disk before the caller takes them out of the active file and raises the
  // cutoffs.
  if (fsync(file.get()) != 0) throw SystemError();

  content.insert(content.end(), tasks.begin(), tasks.end());
  sort_tasks(content);
  journal_content.put(path.c_str(), std::move(content));
}

bool contains(const Tasks& sorted, const TaskCacheItem& task) {
  // Requires the order of sort_tasks. Two tasks count as the same where neither is newer than the
  // other.
  return std::ranges::binary_search(sorted, task, is_newer);
}

bool has_readable_upid(const TaskCacheItem& task, logging::Complaints& complaints) {
  try {
    task.upid.parse_upid();
    return true;
  } catch (const Error& error) {
    // Such a task is left out by itself; the others of the same fetch are still stored.
    complaints.add(
        [&] { return fmt::format("could not parse VXQ UPID - not saving to task cache: {}", chain(error)); });
    return false;
  }
}

// The archived form of a task stays as it is.
void merge_into_archive(const WritableTaskCache& cache, std::span<const TaskCacheItem> tasks, const fs::path& archive) {
  if (tasks.empty()) return;
  TaskReader archived(archive, "could not read task cache item while merging");
  TaskWriter out(archive, cache.config.options);
  auto next = tasks.begin();
  while (const auto old = archived.next()) {
    while (next != tasks.end() && is_newer(*next, *old)) out.write(*next++);
    // Neither is newer, so it is the same task and the new copy is skipped. An archive with starts
    // 9 and 5 that takes in 7 and the same 5 becomes 9, 7, 5.
    if (next != tasks.end() && !is_newer(*old, *next)) ++next;
    out.write(*old);
  }
  while (next != tasks.end()) out.write(*next++);
  // The old archive stays in place until here, so an error on the way leaves it whole.
  out.replace();
}

ArchiveFile create_archive(const WritableTaskCache& cache, std::int64_t starttime, bool compressed) {
  const fs::path path = archive_path(cache.config.directory, starttime, compressed);
  // Replacing without having written a task creates an empty archive.
  TaskWriter(path, cache.config.options).replace();
  return {path, starttime};
}

sys::FileLockGuard lock_directory(const TaskCacheConfig& config, sys::LockKind kind) {
  create_cache_directory(config);  // caches may be deleted at any time
  return sys::open_file_locked(config.directory / ".lock", std::chrono::seconds(10), kind, config.options);
}

}  // namespace

void create_cache_directory(const TaskCacheConfig& config) {
  sys::CreateOptions options = config.options;
  // The options are meant for files; a directory needs the execute bits to be entered.
  options.mode = 0750;
  sys::create_path(config.directory, {}, options);
}

ReadableTaskCache::ReadableTaskCache(TaskCacheConfig configuration, sys::LockKind kind)
    : config(std::move(configuration)), lock_(lock_directory(config, kind)) {}

TaskArchiveIterator::TaskArchiveIterator(const ReadableTaskCache& cache, bool active_only, std::int64_t since) try
    : journal_(active_only ? std::make_shared<Tasks>() : read_journal(cache)) {
  auto files = active_only ? std::vector<ArchiveFile>() : list_archive_files(cache.config.directory);
  // The active file stands in front as if it were the newest archive, with end_ as its start, so
  // finishing it doesn't narrow the range of the files after it.
  files.insert(files.begin(), {cache.file("active"), end_});
  std::int64_t end = end_;
  for (const auto& [path, start] : files) {
    // A file reaches up to the start of the one before it. With archives from 300, 200 and 100 and
    // a since of 250, those from 300 and 200 are opened, and the one from 100 is not, as it ends
    // at 200.
    if (end <= since) break;
    end = start;
    // An archive that can't be opened is left out, and the rest are still listed.
    try {
      files_.try_emplace(start, path, "could not read task from archive file");
    } catch (const Error& error) {
      logging::error("could not create archive iterator while iteration over task archive files, skipping: {}",
                     chain(error));
    }
  }
} catch (const std::exception&) {
  throw with_context("failed to create task archive iterator");
}

std::optional<TaskCacheItem> TaskArchiveIterator::next() {
  // The next archived task is held back until it is the newer of the two sources, so that one
  // merged order comes out.
  if (!archived_) archived_ = next_archived();
  if (position_ < journal_->size() && (!archived_ || is_newer((*journal_)[position_], *archived_)))
    return (*journal_)[position_++];
  return std::exchange(archived_, std::nullopt);
}

// What is in the journal or belongs to a newer archive comes from there.
std::optional<TaskCacheItem> TaskArchiveIterator::next_archived() {
  while (!files_.empty()) {
    const auto newest = files_.begin();
    auto task = newest->second.next();
    if (task && task->starttime < end_ && !contains(*journal_, *task)) return task;
    if (task) continue;
    // From here on, older files yield only what started before this one. With archives from 300
    // and 200, a task of 310 that is still in the older file is passed over; rotation leaves such
    // copies behind.
    end_ = newest->first;
    files_.erase(newest);
  }
  return std::nullopt;
}

std::optional<std::int64_t> State::cutoff(const std::string& remote, const std::string& node) const {
  const auto nodes = remote_state.find(remote);
  if (nodes == remote_state.end()) return std::nullopt;
  const auto known = nodes->second.node_state.find(node);
  // A cutoff in the future counts as none, and the caller falls back to its own first date.
  if (known == nodes->second.node_state.end() || !sys::is_past(known->second.cutoff)) return std::nullopt;
  // Where the node's clock was set back, tasks start before the cutoff, and the console must see how its own ones end.
  std::int64_t cutoff = known->second.cutoff;
  const std::string on_node = fmt::format("UPID:{}:", node);
  // The set is ordered by remote first, so the tasks of this one are adjacent. With a cutoff of
  // 1000 and a tracked task that started at 940, the result is 940.
  for (auto task = tracked_tasks.lower_bound({remote, {}, {}}); task != tracked_tasks.end(); ++task) {
    if (task->remote != remote) break;
    // A dqz remote is listed without a node name, so its tracked tasks all count.
    if (task->remote_type == zek::RemoteType::dqz || task->upid.starts_with(on_node))
      cutoff = std::min(cutoff, std::visit([](const auto& upid) { return upid.starttime; }, task->parse_upid()));
  }
  return cutoff;
}

State read_task_cache_state(const TaskCacheConfig& config) {
  try {
    const auto text = sys::read_file_if_exists(config.directory / "state");
    return text ? schema::read_json<State>(*text) : State{};
  } catch (const Error& error) {
    logging::error("could not read state file: {}", chain(error));
    // With an empty state the nodes are asked as if they were new. Tasks that were stored before
    // are recognised when they come in again.
    return {};
  }
}

// The cutoff is the start of the oldest running task, or else of the newest one listed. Ended
// tasks of 100 and 120 with a running one of 110 give 110; without it they give 120. An empty list
// leaves the cutoff alone, and running tasks themselves aren't stored.
void FetchedTasks::add(const std::string& remote, const std::string& node, std::vector<TaskCacheItem> listed) {
  std::optional<std::int64_t> newest, oldest_running;
  for (TaskCacheItem& task : listed) {
    newest = std::max(newest.value_or(task.starttime), task.starttime);
    if (task.endtime)
      ended_.push_back(std::move(task));
    else
      oldest_running = std::min(oldest_running.value_or(task.starttime), task.starttime);
  }
  // What the node starts from now on must be seen even if its clock was ahead for a while.
  if (newest) raise_cutoff(cutoffs_, remote, node, std::min(oldest_running.value_or(*newest), sys::epoch_i64()));
}

void add_tasks_to_cache(const WritableTaskCache& cache, FetchedTasks fetched, std::set<zek::RemoteUpid> settled) {
  Tasks& ended = fetched.ended_;
  sort_tasks(ended);
  // In sorted order, a neighbour that isn't older is the same task listed twice.
  const auto repeated =
      std::ranges::unique(ended, [](const auto& one, const auto& next) { return !is_newer(one, next); });
  ended.erase(repeated.begin(), repeated.end());
  // Before the filter below, so that a task which is already in the journal or has an unreadable
  // UPID stops being followed too.
  for (const TaskCacheItem& task : ended) settled.insert(task.upid);
  // Every fetch starts with tasks that the last one had already.
  logging::Complaints complaints(logging::Level::kError);
  std::erase_if(ended, [&, known = read_journal(cache)](const TaskCacheItem& task) {
    return contains(*known, task) || !has_readable_upid(task, complaints);
  });
  // The journal comes before the active file and the state. If this is cut short in between, the
  // cutoff is still the old one, and the tasks are fetched again and found to be known.
  if (!ended.empty()) append_to_journal(cache, ended);
  auto active = read_active(cache);
  if (std::erase_if(active, [&](const TaskCacheItem& task) { return settled.contains(task.upid); }) > 0)
    write_active(cache, std::move(active));

  const State before = read_task_cache_state(cache.config);
  State state = before;
  std::erase_if(state.tracked_tasks, [&](const auto& task) { return settled.contains(task); });
  for (const auto& [remote, nodes] : fetched.cutoffs_) {
    auto& nodes_before = state.remote_state[remote].node_state;
    if (nodes_before.size() > kMostNodes) nodes_before.clear();  // it invents new ones each time
    for (const auto& [node, known] : nodes.node_state) raise_cutoff(state.remote_state, remote, node, known.cutoff);
  }
  if (state != before) write_state(cache, state);

  if (ended.empty()) return;
  const auto size = fs::file_size(cache.file("journal"));
  if (size <= cache.config.journal_size_limit) return;
  logging::info("task cache journal size {} bytes, applying early", size);
  apply_task_journal(cache);
}

void add_tracked_task_to_cache(const WritableTaskCache& cache, TaskCacheItem task) {
  State state = read_task_cache_state(cache.config);
  state.tracked_tasks.insert(task.upid);
  auto active = read_active(cache);
  active.push_back(std::move(task));
  // A remote may say for ever that they run.
  auto own = active | std::views::filter([remote = active.back().upid.remote](const TaskCacheItem& each) {
               return each.upid.remote == remote;
             });
  // A call adds one task, so removing one is enough to stay within the limit. It goes from the
  // tracked set as well, or it would still be polled.
  if (std::ranges::distance(own) > kMostFollowed) {
    const auto oldest = std::ranges::min_element(own, {}, &TaskCacheItem::starttime).base();
    state.tracked_tasks.erase(oldest->upid);
    active.erase(oldest);
  }
  write_active(cache, std::move(active));
  write_state(cache, state);
}

void apply_task_journal(const WritableTaskCache& cache) {
  if (!fs::exists(cache.file("journal"))) return;
  const auto begin = std::chrono::steady_clock::now();
  logging::info("applying task cache journal");
  create_initial_archives(cache, sys::epoch_i64());  // what has no archive to go to would be lost
  const auto journal = read_journal(cache);

  // An addition that was cut short may have left its tasks there.
  auto active = read_active(cache);
  if (std::erase_if(active, [&](const TaskCacheItem& task) { return contains(*journal, task); }) > 0)
    write_active(cache, std::move(active));

  // The journal is newest first and so are the archives, so each takes the front of what is left.
  // With archives from 300 and 200, tasks of 350 and 300 go to the first and 250 to the second.
  std::span<const TaskCacheItem> left = *journal;
  for (const ArchiveFile& archive : list_archive_files(cache.config.directory)) {
    const auto older = std::ranges::find_if(
        left, [&](std::int64_t start) { return start < archive.starttime; }, &TaskCacheItem::starttime);
    const auto count = static_cast<std::size_t>(older - left.begin());
    try {
      merge_into_archive(cache, left.first(count), archive.path);
    } catch (const std::exception&) {
      // The journal is still untouched here. The next attempt merges all of it again, and archives
      // that were done already skip their copies.
      throw with_context(fmt::format("failed to merge archive file {}", archive.path.native()));
    }
    left = left.subspan(count);
  }
  // Last, once the archives hold the tasks.
  if (truncate(cache.file("journal").c_str(), 0) != 0) {
    // Built at once, before another call can change errno.
    const SystemError cause;
    throw with_context("failed to truncate journal file", std::make_exception_ptr(cause));
  }
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
  logging::info("committed {} tasks in {:.3f}.s to task cache archive", journal->size(), time.count());
}

void create_initial_archives(const WritableTaskCache& cache, std::int64_t now) {
  const auto archives = list_archive_files(cache.config.directory);
  // The last archive is the oldest. If even that one starts in the future, new ones are needed for
  // the tasks of today. With three archives, a period of 100 and a now of 1000, they start at 800,
  // 900 and 1000.
  if (!archives.empty() && archives.back().starttime <= now) return;
  // The oldest comes first: whenever this is cut short, what exists takes tasks of all these days.
  for (std::size_t i = cache.config.archives; i-- > 0;)
    create_archive(cache, now - static_cast<std::int64_t>(i) * cache.config.rotation_period,
                   i >= cache.config.plain_archives);
}

bool rotate_task_archives(const WritableTaskCache& cache, std::int64_t now) {
  auto archives = list_archive_files(cache.config.directory);
  // The newest archive that doesn't start in the future; those in front of it date from a clock
  // that was ahead.
  const auto newest =
      std::ranges::find_if(archives, [&](std::int64_t start) { return start <= now; }, &ArchiveFile::starttime);
  // With a period of 100 and the newest archive from 900, rotation isn't due at 1000 but is at
  // 1001.
  const bool due = newest == archives.end() || newest->starttime < now - cache.config.rotation_period;
  if (due || newest != archives.begin()) {
    // Some tasks may have started later than now, as the clocks of their nodes have it. They belong to the newest
    // archive.
    Tasks ahead;
    for (auto archive = archives.begin(); archive != archives.end() && archive <= newest; ++archive) {
      TaskReader tasks(archive->path, "could not read task from archive file");
      // The files are newest first, so reading stops at the first task that started before now.
      for (auto task = tasks.next(); task && task->starttime >= now; task = tasks.next()) ahead.push_back(*task);
    }
    // The tasks are in the journal before their archives are removed, so being cut short here
    // doesn't lose them.
    append_to_journal(cache, ahead);
    if (due) create_archive(cache, now, cache.config.plain_archives == 0);
    // These must be gone before the journal is applied, or the tasks would go straight back into
    // them.
    for (auto archive = archives.begin(); archive != newest; ++archive) fs::remove(archive->path);
    apply_task_journal(cache);
    // Read again, as archives have been added or removed above.
    archives = list_archive_files(cache.config.directory);
  }
  for (; archives.size() > cache.config.archives; archives.pop_back()) fs::remove(archives.back().path);
  // The newest archives up to plain_archives stay plain. Those that have moved beyond that place
  // are compressed under the same start time.
  for (std::size_t i = cache.config.plain_archives; i < archives.size(); ++i) {
    if (archives[i].compressed()) continue;
    sys::compress_file(archives[i].path, archive_path(cache.config.directory, archives[i].starttime, true),
                       cache.config.options);
  }
  return due;
}

}  // namespace server::remote_tasks
