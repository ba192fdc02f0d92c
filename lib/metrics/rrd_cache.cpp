/*
 * Keeps time series in memory in front of one database file each, with a journal for what the
 * files lack so far. update_rrd_value() appends a value to the journal and then to the pending
 * ones of its series; extract_cached_rrd_data() merges those with the file. write_back() rotates
 * the journal, writes new files for the changed series and removes the rotated journals once all
 * of them are on the disk. Updates need a successful open(), which replays what an earlier run
 * left. Where both mutexes are held one after the other, write_back_mutex_ comes before mutex_,
 * which isn't kept during the writing of files.
 */
#include "metrics/rrd_cache.hpp"

#include <algorithm>
#include <chrono>
#include <fcntl.h>
#include <span>
#include <sys/file.h>
#include <thread>

#include "logging/log.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace metrics {
namespace {

// With 10,000 changed series there are batches of 4096, 4096 and 1808 files, each synced once
// before its renames.
constexpr std::size_t kFilesPerSync = 4096;
constexpr std::size_t kMostSeries = 100'000;  // of one remote: ten thousand guests have as many
constexpr std::size_t kLoggedFailures = 10;   // of one pass; a full disk would fail them all

double seconds_since(std::chrono::steady_clock::time_point start) {
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Parts of names come from remotes. Files of the store itself begin with "rrd.".
bool is_series_path(std::string_view path) {
  // No part may be empty or "..": directory_ / path would drop directory_ for a path with a
  // leading slash, and ".." would lead out of it.
  if (path.starts_with("rrd.") || !text::is_utf8(path) || text::has_control_character(path)) return false;
  return std::ranges::all_of(text::split(path, '/'), [](std::string_view part) {
    return !part.empty() && part != "." && part != ".." && part.size() <= 200;
  });
}

// Whoever lacks something now may try again later.
bool is_shortage(int error) { return error == EMFILE || error == ENFILE || error == ENOMEM; }

// Returns when all items are done, as the threads are joined before next goes away. An exception
// that left work() would end the process, so callers catch theirs inside.
void in_parallel(auto&& items, auto&& work) {
  // An unknown number of processors is reported as 0, which still gives one thread; 16 give 4.
  const unsigned count = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 4U);  // others want to run as well
  std::atomic<std::size_t> next = 0;
  std::vector<std::jthread> threads;
  for (unsigned i = 0; i < count; ++i)
    threads.emplace_back([&] {
      for (std::size_t item; (item = next++) < items.size();) work(items[item]);
    });
}

}  // namespace

RrdCache::RrdCache(std::filesystem::path directory, const sys::CreateOptions& files,
                   const sys::CreateOptions& directories)
    : directory_(std::move(directory)), files_(files), directories_(directories) {
  try {
    sys::create_path(directory_, directories_, directories_);
  } catch (const Error& error) {
    throw Error("unable to create rrdb stat dir - {}", error.message());
  }
  // Stays open until close(): it carries the flock and tells syncfs() which file system is meant.
  directory_file_ = sys::Fd(::open(directory_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!directory_file_) throw SystemError();
}

bool RrdCache::open() {
  const std::lock_guard turn(write_back_mutex_);  // close() waits until the journals are taken in
  if (closing_) return false;
  // False means that another process has the store, and the caller may try again. The lock comes
  // before the journals are touched, as two processes must not replay and rotate the same ones.
  if (flock(directory_file_.get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno == EWOULDBLOCK) return false;
    throw SystemError();
  }
  const auto start = std::chrono::steady_clock::now();
  Journal journal(directory_, files_);
  // The journals stay where they are after this: the values are only pending in memory, and if the
  // process dies before a write_back(), the next open() can read them again.
  const std::size_t entries = replay(journal);
  journal.rotate(sys::epoch_i64());
  logging::info("applied rrd journal ({} entries in {:.3} seconds)", entries, seconds_since(start));
  // Taken only now because replay() takes it for each line. Until journal_ is set,
  // update_rrd_value() throws.
  const std::lock_guard lock(mutex_);
  journal_ = std::move(journal);
  return true;
}

void RrdCache::close() {
  // Set before waiting for the locks, so that a running write_back() gives up its remaining files
  // instead of finishing them. Nothing here sets it back, so open() returns false from now on.
  closing_ = true;
  const std::scoped_lock locks(write_back_mutex_, mutex_);
  journal_.reset();
  directory_file_.reset();
}

std::size_t RrdCache::replay(const Journal& current) {
  std::size_t entries = 0;
  std::vector<std::filesystem::path> journals = current.rotated();
  // The current journal comes last: Series::add() drops what isn't newer than the last value, so
  // reading it first would lose the values of the older ones.
  journals.push_back(current.path());
  for (const std::filesystem::path& journal : journals) {
    const std::string name = journal.filename();
    if (journal != current.path()) logging::info("apply old journal log {}", name);
    std::size_t number = 0;
    const auto skip = [&](const Error& error) {
      logging::warn("unable to parse rrd journal '{}' line {} (skip) - {}", name, number, error.message());
    };
    Journal::replay(journal, [&](std::string_view text) {
      ++number;
      std::optional<JournalLine> line;
      try {
        line = JournalLine::parse(text);
        if (!is_series_path(line->path)) throw Error("invalid path");
      } catch (const Error& error) {
        return skip(error);
      }
      const std::lock_guard lock(mutex_);
      try {
        find_or_load(line->path, line->type).add(line->time, line->value);
      } catch (const SystemError& error) {
        // A shortage ends the whole replay, and open() with it. Skipping the line would lose its
        // value for good once the journal is removed, while an error like ENOTDIR concerns this
        // path alone.
        if (is_shortage(error.code)) throw;
        skip(error);
      }
    });
    entries += number;
  }
  return entries;
}

void RrdCache::Series::add(double time, double value) {
  // Also makes a replay harmless for values that have reached the file already: with a last update
  // at 100, those at 90 and 100 are dropped and one at 110 is taken. Written this way round, it
  // refuses a NaN as well.
  if (!(time > source.last_update)) return;
  changed = true;
  if (const auto stored = source.accept(time, value))
    pending.push_back({time, *stored});
  else
    logging::error("rrd update failed: {}", stored.error());
}

// Nothing where there is no file, or a damaged one, which the next one takes the place of. One that can't be read just
// now is an error: its history must stay.
std::optional<Database> RrdCache::load(const std::string& path) const {
  const auto content = sys::read_file_if_exists(directory_ / path);
  if (!content) return std::nullopt;
  try {
    return decode(*content);
  } catch (const Error& error) {
    logging::warn("overwriting RRD file {}, because of load error: {}", path, error.message());
    return std::nullopt;
  }
}

// The caller holds mutex_ and keeps it as long as it uses the reference.
RrdCache::Series& RrdCache::find_or_load(std::string_view path, DataSourceType type) {
  if (const auto known = series_.find(path); known != series_.end()) return known->second;
  for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1))
    if (series_.contains(path.substr(0, end))) throw SystemError(ENOTDIR);  // it will be a file

  const std::string name(path);
  Series series;
  if (const auto database = load(name)) {
    // Only the state of the source is kept in memory, not the stored history; write_file() and
    // extract_cached_rrd_data() load that again when they need it.
    series.source = database->source;
  } else {
    // Counted before the directories are made, so a refused series leaves none behind. They are
    // made here because the rename in write_files() needs them.
    count_new_series(path);
    if (const std::size_t end = path.rfind('/'); end != path.npos)
      sys::create_path(directory_ / path.substr(0, end), directories_, directories_);
    series.source.dst = type;
    // Gets a file at the next write_back() even if its first value is not accepted.
    series.changed = true;
  }
  return series_.emplace(name, std::move(series)).first->second;
}

// Remotes name their series, which are kept for good.
void RrdCache::count_new_series(std::string_view path) {
  // The owner is the first two parts: "a/b" for "a/b/c/d". A path with fewer slashes is its own
  // owner, since npos + 1 is 0 and the second search then finds nothing either.
  const std::string owner(path.substr(0, path.find('/', path.find('/') + 1)));
  const auto [count, is_first] = counts_.try_emplace(owner);
  // Files are counted once for each owner, when its first new series comes; after that the number
  // is kept up in memory.
  if (is_first && is_directory(directory_ / owner))
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory_ / owner))
      count->second += entry.is_regular_file();
  if (count->second >= kMostSeries) throw Error("{} has {} series already", owner, kMostSeries);
  ++count->second;
}

void RrdCache::update_rrd_value(std::string_view path, double time, double value, DataSourceType type) {
  if (!is_series_path(path)) throw Error("invalid path when trying to update value: {}", path);
  const std::string line = JournalLine{time, value, type, path}.to_string();
  const std::lock_guard lock(mutex_);
  if (!journal_) throw Error("metric store is closed");
  // Comes before the journal, so a path that is refused or can't be loaded leaves no line there.
  Series& series = find_or_load(path, type);
  // Gets the value as it came, not the one source.accept() returns, because a replay sends it
  // through Series::add() again. If this throws, the value isn't pending either.
  journal_->append(line);
  series.add(time, value);
}

std::optional<RrdSeries> RrdCache::extract_cached_rrd_data(const std::string& path, ConsolidationFunction cf,
                                                           std::uint64_t resolution, std::uint64_t start,
                                                           std::uint64_t end) const {
  if (!is_series_path(path)) return std::nullopt;
  // A copy, so that the file is read without the lock. Were the file read first, a write-back
  // could finish in between and take its values out of pending, and they would be missing from
  // both.
  std::optional<Series> known;
  {
    const std::lock_guard lock(mutex_);
    if (const auto found = series_.find(path); found != series_.end()) known = found->second;
  }
  // The file comes second: what a write-back puts into it meanwhile is skipped below.
  std::optional<Database> database;
  try {
    database = load(path);
  } catch (const SystemError& error) {
    // The path leads through a file or names a directory, so there is no file of this series.
    if (error.code != ENOTDIR && error.code != EISDIR) throw;
  }
  if (!database && !known) return std::nullopt;
  if (!database) database = create_metric_rrd(known->source.dst);
  if (known) database->add(known->pending);
  return database->extract(cf, resolution, start, end);
}

// Points into series_ while mutex_ is free. That holds because entries are added but not erased in
// this class, and their paths don't change.
struct RrdCache::Write {
  const std::string* path;
  Series* series;
  std::filesystem::path temporary = {};
  std::size_t taken = 0;  // of the pending values
  bool done = false;
};

void RrdCache::write_file(Write& write) {
  Series series;
  {
    const std::lock_guard lock(mutex_);
    series = *write.series;
    // Cleared together with the copy: a value that comes later sets it again and is left for the
    // next write_back().
    write.series->changed = false;
  }
  // New values are appended behind the copied ones. If 3 were copied and 2 came since,
  // write_back() erases the first 3 and keeps the 2.
  write.taken = series.pending.size();
  auto database = load(*write.path);
  if (!database) database = create_metric_rrd(series.source.dst);
  database->add(series.pending);
  database->source = series.source;

  // Opened for the owner alone until the options are applied. Numbers repeat in each batch, so
  // O_TRUNC clears what a failed write left under the same one.
  const sys::Fd file(::open(write.temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!file) throw SystemError();
  sys::apply_create_options(files_, file.get(), write.temporary);
  sys::write_all(file.get(), encode(*database));
}

// New files are on the disk before they take the place of the old ones. Many are synced at once, which takes a
// hundredth of the time.
void RrdCache::write_files(std::vector<Write>& writes) {
  // Inside the store, so that renames stay within one file system and replace a file in one step.
  // No series can have this name, as is_series_path() refuses "rrd.".
  const std::filesystem::path temporary = directory_ / "rrd.new";
  std::filesystem::remove_all(temporary);  // left by a process that was killed
  sys::create_path(temporary, directories_, directories_);
  std::atomic<std::size_t> failed = 0;
  const auto attempt = [&](Write& write, auto&& step) {
    if (closing_) return false;
    try {
      step();
      return true;
    } catch (const std::exception& error) {
      if (failed++ < kLoggedFailures) logging::error("unable to save rrd {}: {}", *write.path, error.what());
      return false;
    }
  };
  for (std::size_t start = 0; start < writes.size(); start += kFilesPerSync) {
    const auto batch = std::span(writes).subspan(start, std::min(kFilesPerSync, writes.size() - start));
    for (std::size_t i = 0; i < batch.size(); ++i) batch[i].temporary = temporary / std::to_string(i);
    in_parallel(batch, [&](Write& write) { write.done = attempt(write, [&] { write_file(write); }); });
    // Must come between writing and renaming; otherwise a power failure could leave the new name
    // with incomplete content and the old file gone.
    if (syncfs(directory_file_.get()) != 0) throw SystemError();
    in_parallel(batch, [&](Write& write) {
      write.done = write.done && attempt(write, [&] { rename(write.temporary, directory_ / *write.path); });
    });
  }
  std::filesystem::remove_all(temporary);
  // Puts the last renames on the disk before write_back() removes the journals that hold the same
  // values.
  if (syncfs(directory_file_.get()) != 0) throw SystemError();
}

void RrdCache::write_back() {
  const std::lock_guard alone(write_back_mutex_);
  const auto start = std::chrono::steady_clock::now();
  std::vector<std::filesystem::path> journals;
  std::vector<Write> writes;
  {
    const std::lock_guard lock(mutex_);
    if (!journal_) return;
    // Rotated under the same lock that picks the changed series, so what the rotated journals hold
    // is in memory by now. Later values go to the new journal; if one still gets into a file, a
    // replay drops it as not newer.
    journal_->rotate(sys::epoch_i64());
    journals = journal_->rotated();
    for (auto& [path, series] : series_)
      if (series.changed) writes.push_back({&path, &series});
  }
  std::ranges::sort(writes, {}, [](const Write& write) { return std::string_view(*write.path); });

  std::exception_ptr failure;
  // An exception is held back until the series are marked below, as write_file() has cleared their
  // flags.
  try {
    write_files(writes);
  } catch (...) {
    failure = std::current_exception();
  }
  bool complete = true;
  {
    const std::lock_guard lock(mutex_);
    for (const Write& write : writes) {
      std::vector<Point>& pending = write.series->pending;
      // After a failed sync, even a renamed file may not be on the disk, so all values stay
      // pending and are written again.
      if (write.done && !failure) {
        pending.erase(pending.begin(), pending.begin() + static_cast<std::ptrdiff_t>(write.taken));
      } else {
        write.series->changed = true;
        complete = false;
      }
    }
  }
  // Stopping halfway is no error when closing: the journals are still there for the next open().
  if (closing_) return;
  if (failure) std::rethrow_exception(failure);
  if (!complete) throw Error("errors during rrd flush - unable to commit rrd journal");
  // One unwritten series keeps all the journals, as each may hold values of any series. The list
  // includes those that an earlier failure left.
  for (const std::filesystem::path& journal : journals) std::filesystem::remove(journal);
  logging::info("rrd journal successfully committed ({} files in {:.3} seconds)", writes.size(), seconds_since(start));
}

}  // namespace metrics
