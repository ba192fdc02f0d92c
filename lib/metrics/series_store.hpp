// The store of all metric series, one file each below a directory. A value is safe once it is in the journal. Memory
// holds only what the files lack, and what new values are judged by.
//   metrics::SeriesStore series("/var/lib/…/rrdb", file_options, directory_options);
//   series.open();
//   series.add_value("nodes/localhost/mem-used", now, 17.0, metrics::DataSourceType::gauge);
// Everything may be called from several threads. Where the clock was ahead for a while, the series go on from now, and
// what was measured then is dropped, unless it is in the files already.
#pragma once
#include <atomic>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_map>

#include "metrics/journal.hpp"
#include "text/error.hpp"
#include "text/hash.hpp"

namespace metrics {

inline constexpr std::int64_t kMostAhead = 600;  // seconds by which the clocks of remotes may be before ours

// No series can have this name, whenever one tries.
struct BadName : Error {
  using Error::Error;
};

class SeriesStore {
 public:
  SeriesStore(std::filesystem::path directory, const sys::CreateOptions& files, const sys::CreateOptions& directories);
  ~SeriesStore() { close(); }

  // Takes in what the journals hold from before. False where another process has the store still open, and
  // after close(). Until then and after that, the series can only be read.
  bool open();
  void close();

  // Values that are not newer than the last one of their series, and those that can't follow it, are dropped without an
  // error. The first two parts of the path name the owner of the series, who may have 100,000: one more is a BadName.
  // Any other error is a shortage, and the value may be given again.
  void add_value(std::string_view path, double time, double value, DataSourceType type);

  // What was stored so far survives a power failure.
  void sync() const { Journal::sync(directory_); }

  // Nothing where there is no such series. While open() works, it is what the files hold.
  std::optional<RrdSeries> read_series(const std::string& path, ConsolidationFunction cf, std::uint64_t resolution,
                                       std::uint64_t start, std::uint64_t end) const;

  // Brings the files up to date and drops the journals that are no longer needed; throws where some must stay. Values
  // may come meanwhile.
  void write_back();

  // Removes all series of the owners that are none of these and had no value since then. Of these, the series go that
  // had their last value a year before the owner's newest one. Where he has nearly as many as he may, a day is enough,
  // and those with the oldest values go first.
  void remove_old(const std::set<std::string>& owners, std::filesystem::file_time_type since);

 private:
  struct Series {
    DataSource source;
    std::vector<Point> pending;  // not yet in the file, the oldest first
    bool changed = false;        // since the file was written

    bool is_news(double time);  // others are dropped
    void add(double time, double value);
    void merge_into(Database& database) const;  // what is pending
  };
  struct Write;

  [[noreturn]] static void fail(int error);  // of the system, which may mean a bad name
  std::optional<Database> load(const std::string& path) const;
  std::unique_lock<std::mutex> lock_for(std::string_view path);
  Series& find_or_load(std::string_view path, DataSourceType type);
  std::size_t replay(const Journal& journal);
  void write_file(Write& write);
  void put_in_place(const Write& write) const;
  void write_files(std::vector<Write>& writes);
  void make_room(const std::string& owner);

  const std::filesystem::path directory_;
  const sys::CreateOptions files_, directories_;
  sys::Fd directory_file_;  // locked by the process that writes

  mutable std::mutex mutex_;  // of the next three; never held while files are written back
  std::optional<Journal> journal_;
  std::unordered_map<std::string, Series, text::Hash, std::equal_to<>> series_;
  std::unordered_map<std::string, std::size_t> counts_;  // of the series of each owner that may get new ones

  std::mutex write_back_mutex_;  // held by whoever works on all files
  std::atomic<bool> closing_ = false, replaying_ = false;
};

}  // namespace metrics
