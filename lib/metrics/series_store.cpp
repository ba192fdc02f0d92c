/*
 * Takes values of time series into a journal and into memory, reads them merged with the file of
 * each series, and removes files that have grown old. open() replays the journals before
 * add_value() takes anything. Series are counted for each owner, the first two parts of a path:
 * lock_for() provides the count and find_or_load() enforces the limit. Values may be stamped ahead
 * of the clock, which is_news() and merge_into() deal with. Series marked as changed are spared by
 * the removal.
 */
#include "metrics/series_store.hpp"

#include <algorithm>
#include <chrono>
#include <fcntl.h>
#include <sys/file.h>

#include "logging/log.hpp"
#include "sys/directory.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace metrics {
namespace {

constexpr std::size_t kMostSeries = 100'000;  // of one remote: ten thousand guests have as many
// Above this number, make_room() removes files after a day rather than after 365.
constexpr std::size_t kManySeries = 80'000;   // the rest is for a day's new ones

// Parts of names come from remotes. Files of the store itself begin with "rrd.".
bool is_series_path(std::string_view path) {
  // Paths are joined to directory_, so the parts must not lead out of it, as ".." or a leading
  // slash would.
  if (path.starts_with("rrd.") || !text::is_utf8(path) || text::has_control_character(path)) return false;
  return std::ranges::all_of(text::split(path, '/'), [](std::string_view part) {
    return !part.empty() && part != "." && part != ".." && part.size() <= 200;
  });
}

// Gives "a/b" for "a/b/c" and for "a/b" itself. For "a" the inner search gives npos, which wraps
// to 0 when 1 is added, and the result is "a".
std::string owner_of(std::string_view path) { return std::string(path.substr(0, path.find('/', path.find('/') + 1))); }

// What disappears meanwhile doesn't count.
std::size_t count_files(const std::filesystem::path& directory) {
  std::size_t count = 0;
  std::error_code gone;
  // A missing directory gives the end iterator at once and thus a count of 0, as for an owner that
  // has no files yet.
  std::filesystem::recursive_directory_iterator entry(directory, gone);
  for (; entry != end(entry); entry.increment(gone)) count += entry->is_regular_file(gone);
  return count;
}

// Whoever lacks something now may try again later.
bool is_shortage(int error) { return error == EMFILE || error == ENFILE || error == ENOMEM; }

// No value is newer, unless the clock was ahead when it came.
double latest_time() { return sys::epoch_f64() + static_cast<double>(kMostAhead); }

}  // namespace

SeriesStore::SeriesStore(std::filesystem::path directory, const sys::CreateOptions& files,
                         const sys::CreateOptions& directories)
    : directory_(std::move(directory)), files_(files), directories_(directories) {
  try {
    sys::create_path(directory_, directories_, directories_);
  } catch (const Error& error) {
    throw Error("unable to create rrdb stat dir - {}", error.message());
  }
  directory_file_ = sys::Fd(::open(directory_.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!directory_file_) throw SystemError();
}

bool SeriesStore::open() {
  const std::lock_guard turn(write_back_mutex_);  // close() waits until the journals are taken in
  if (closing_) return false;
  // Held by another process, the store isn't opened and false is returned; other errors throw. The
  // lock lasts until close() resets directory_file_.
  if (flock(directory_file_.get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno == EWOULDBLOCK) return false;
    throw SystemError();
  }
  const auto start = std::chrono::steady_clock::now();
  Journal journal(directory_, files_);
  // Meanwhile read_series() answers from the files alone and doesn't compete for mutex_, which
  // replay() takes for line after line.
  replaying_ = true;
  const std::size_t entries = replay(journal);
  replaying_ = false;
  journal.rotate(sys::epoch_i64());
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  logging::info("applied rrd journal ({} entries in {:.3} seconds)", entries, time.count());
  const std::lock_guard lock(mutex_);
  journal_ = std::move(journal);
  return true;
}

void SeriesStore::close() {
  // Set before waiting, so an open() that gets its turn later sees it and leaves the store closed.
  // One that is running, or a remove_old(), is waited for.
  closing_ = true;
  const std::scoped_lock locks(write_back_mutex_, mutex_);
  journal_.reset();
  directory_file_.reset();
}

std::size_t SeriesStore::replay(const Journal& current) {
  std::size_t entries = 0;
  std::vector<std::filesystem::path> journals = Journal::rotated(directory_);
  // Goes last, because is_news() would refuse the older values after the newer ones.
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
      // A plain lock on mutex_ wouldn't do: find_or_load() needs the count of the owner for a new
      // series.
      const auto lock = lock_for(line->path);
      try {
        find_or_load(line->path, line->type).add(line->time, line->value);
      } catch (const SystemError& error) {
        // Not the fault of this line: the replay stops and open() fails, rather than going on
        // without the value.
        if (is_shortage(error.code)) throw;
        skip(error);
      } catch (const BadName& error) {
        // A path that collides with another series, or one too many for its owner, costs this line
        // and not the whole replay.
        skip(error);
      }
    });
    entries += number;
  }
  return entries;
}

// Can change the series, not just answer. Without that, a value from a clock far ahead would shut
// out the right ones until that time came. If the latest allowed time is 1000, the last update
// 5000 and the pending times are 900 and 5000, then a value at 950 removes the point at 5000, sets
// the last update to 900 and is news.
bool SeriesStore::Series::is_news(double time) {
  if (time <= source.last_update && source.last_update > latest_time()) {
    std::erase_if(pending, [latest = latest_time()](const Point& point) { return point.time > latest; });
    // Only the type and a time are carried over, since the rest of the state comes from the values
    // just dropped. With nothing pending the time starts from 0.
    source = {source.dst, pending.empty() ? 0 : pending.back().time};
  }
  return time > source.last_update;
}

void SeriesStore::Series::add(double time, double value) {
  // Asked here too, although add_value() has done so, because replay() comes here directly. It
  // also keeps pending in order of time, which the binary search in merge_into() needs.
  if (!is_news(time)) return;
  changed = true;
  if (const auto stored = source.accept(time, value))
    pending.push_back({time, *stored});
  else
    logging::error("rrd update failed: {}", stored.error());
}

// Values from ahead wait until the clock has come to them.
void SeriesStore::Series::merge_into(Database& database) const {
  const double latest = latest_time();
  const auto end = std::ranges::upper_bound(pending, latest, {}, &Point::time);
  // The file itself may end ahead of the clock, and would then skip the pending values; it is set
  // back only if there are some to add. With a latest time of 1000 and pending 900, 950 and 4000,
  // the first two are merged and the third stays out.
  if (end != pending.begin() && database.source.last_update > latest) database.set_back(pending.front().time);
  database.add({pending.begin(), end});
}

void SeriesStore::fail(int error) {
  // These errors come from the path itself and will come again, so they become BadName, which
  // replay() skips and read_series() takes for no file. The others say nothing about the name.
  // This method doesn't return.
  if (error == ENOTDIR || error == EISDIR || error == ENAMETOOLONG || error == ELOOP)
    throw BadName(text::system_error(error));
  throw SystemError(error);
}

// Nothing where there is no file, or a damaged one, which the next one takes the place of. One that can't be read just
// now is an error: its history must stay.
std::optional<Database> SeriesStore::load(const std::string& path) const {
  std::optional<std::string> content;
  try {
    content = sys::read_file_if_exists(directory_ / path);
  } catch (const SystemError& error) {
    fail(error.code);
  }
  if (!content) return std::nullopt;
  try {
    return decode(*content);
  } catch (const Error& error) {
    logging::warn("overwriting RRD file {}, because of load error: {}", path, error.message());
    return std::nullopt;
  }
}

// Remotes name their series, which are kept for good, so those of each owner are counted. Nobody else waits for that:
// there may be as many files.
std::unique_lock<std::mutex> SeriesStore::lock_for(std::string_view path) {
  // Returns with mutex_ held, and then either the series is known or its owner has a count. The
  // caller must keep the lock until find_or_load() is done, as remove_old() may erase both.
  std::unique_lock lock(mutex_);
  if (series_.contains(path)) return lock;
  const std::string owner = owner_of(path);
  if (counts_.contains(owner)) return lock;
  lock.unlock();
  const std::size_t count = count_files(directory_ / owner);
  lock.lock();
  // Another thread may have counted the same owner meanwhile and even added series since; its
  // number is the newer one and stays.
  counts_.try_emplace(owner, count);
  return lock;
}

SeriesStore::Series& SeriesStore::find_or_load(std::string_view path, DataSourceType type) {
  if (const auto known = series_.find(path); known != series_.end()) return known->second;
  // For "a/b/c" this looks for "a" and "a/b". They may have no file yet, so the file system alone
  // wouldn't show the conflict.
  for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1))
    if (series_.contains(path.substr(0, end))) fail(ENOTDIR);  // it will be a file

  const std::string name(path);
  Series series;
  if (const auto database = load(name)) {
    series.source = database->source;
  } else {
    const std::string owner = owner_of(path);
    // Throws if the owner has no count, so the lock must come from lock_for().
    std::size_t& count = counts_.at(owner);
    // The 100,000th series is still taken, the next one is not. Series that have a readable file
    // don't get here and are taken even at the limit.
    if (count >= kMostSeries) throw BadName("{} has {} series already", owner, kMostSeries);
    ++count;
    series.source.dst = type;
    // Marks a series that has no file yet, which also keeps make_room() and remove_old() from
    // dropping it.
    series.changed = true;
  }
  return series_.emplace(name, std::move(series)).first->second;
}

void SeriesStore::add_value(std::string_view path, double time, double value, DataSourceType type) {
  if (!is_series_path(path)) throw BadName("invalid path when trying to update value: {}", path);
  const auto lock = lock_for(path);
  if (!journal_) throw Error("metric store is closed");
  Series& series = find_or_load(path, type);
  // Asked after loading, as the last update may come from the file, and before the journal, which
  // thus gets no lines that a replay would only drop.
  if (!series.is_news(time)) return;
  // Written before the value goes into memory, so that no value is pending that the journal has
  // not taken.
  journal_->append(JournalLine{time, value, type, path}.to_string());
  series.add(time, value);
}

std::optional<RrdSeries> SeriesStore::read_series(const std::string& path, ConsolidationFunction cf,
                                                  std::uint64_t resolution, std::uint64_t start,
                                                  std::uint64_t end) const {
  if (!is_series_path(path)) return std::nullopt;
  // Copied under the lock and merged without it, so a slow disk doesn't hold up add_value().
  std::optional<Series> known;
  if (!replaying_) {
    const std::lock_guard lock(mutex_);
    if (const auto found = series_.find(path); found != series_.end()) known = found->second;
  }
  // The file comes second: what a write-back puts into it meanwhile is skipped below.
  std::optional<Database> database;
  try {
    database = load(path);
  } catch (const BadName&) {
  }
  if (!database && !known) return std::nullopt;
  // A series without a file is read from an empty database of its type plus its pending values.
  if (!database) database = create_metric_rrd(known->source.dst);
  if (known) known->merge_into(*database);
  return database->extract(cf, resolution, start, end);
}

// The time counts from the owner's newest value: while he is away, nothing grows old.
void SeriesStore::make_room(const std::string& owner) {
  std::vector<std::pair<std::filesystem::file_time_type, std::string>> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(directory_ / owner))
    if (entry.is_regular_file())
      files.emplace_back(entry.last_write_time(), entry.path().lexically_relative(directory_));
  // Oldest first, which lets the loop below stop at the first file that is young enough.
  std::ranges::sort(files);
  const auto now = std::filesystem::file_time_type::clock::now();
  // Files dated after now are passed over in the search for the newest, as one of them would make
  // all the others look old. If there are no others, nothing is removed.
  const auto ahead = std::ranges::upper_bound(files, now, {}, [](const auto& file) { return file.first; });
  if (ahead == files.begin()) return;  // the clock was ahead
  const auto newest = std::prev(ahead)->first;
  std::size_t left = files.size();
  for (const auto& [time, path] : files) {
    // Of 80,002 files, the two oldest go if they are more than a day older than the newest; from
    // the third on, left is 80,000 and the limit is 365 days. The limit only grows along the way,
    // so stopping here skips none that should go.
    if (time >= newest - std::chrono::days(left-- > kManySeries ? 1 : 365)) break;
    // Taken for each file anew, so that add_value() gets its turn in between.
    const std::lock_guard lock(mutex_);
    const auto known = series_.find(path);
    if (known != series_.end() && known->second.changed) continue;
    // Memory and file go together: a later value then passes through find_or_load() as a new
    // series and is counted again.
    if (known != series_.end()) series_.erase(known);
    std::filesystem::remove(directory_ / path);
    // An owner without a count needs no change, since lock_for() will count the files that are
    // left.
    if (const auto count = counts_.find(owner); count != counts_.end()) --count->second;
  }
}

void SeriesStore::remove_old(const std::set<std::string>& owners, std::filesystem::file_time_type since) {
  // Keeps open() from filling series_ out of the journals while files are being removed, and
  // close() from finishing before this is done.
  const std::lock_guard alone(write_back_mutex_);
  // When true, the owner is already forgotten in memory as well, so the caller has to remove the
  // directory. One recent file or one changed series is enough to keep everything.
  const auto is_idle = [&](const std::string& owner) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(directory_ / owner))
      if (entry.is_regular_file() && entry.last_write_time() >= since) return false;
    const std::lock_guard lock(mutex_);
    // The slash matters: without it, "a/b" would also match the series of "a/bc".
    const auto is_own = [&](const auto& each) { return each.first.starts_with(owner + "/"); };
    if (std::ranges::any_of(series_, [&](const auto& each) { return is_own(each) && each.second.changed; }))
      return false;
    std::erase_if(series_, is_own);
    // The old number would count files that are about to go; if the owner comes back, lock_for()
    // counts afresh.
    counts_.erase(owner);
    return true;
  };
  for (const auto& kind : std::filesystem::directory_iterator(directory_)) {
    if (!kind.is_directory()) continue;
    for (const auto& entry : std::filesystem::directory_iterator(kind)) {
      // Two levels down, this has the form that owner_of() gives, such as "a/b", and owners must
      // use the same.
      const std::string owner = entry.path().lexically_relative(directory_);
      if (!entry.is_directory()) continue;
      // Owners in the set lose only single old files, the others everything at once if they are
      // idle.
      if (owners.contains(owner)) {
        make_room(owner);
      } else if (is_idle(owner)) {
        std::filesystem::remove_all(entry);
        logging::info("removed the series of '{}', which had no value for long", owner);
      }
    }
  }
}

}  // namespace metrics
