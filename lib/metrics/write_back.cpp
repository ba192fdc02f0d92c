// Brings the files of all series up to date.
#include <algorithm>
#include <chrono>
#include <fcntl.h>
#include <span>
#include <thread>

#include "logging/log.hpp"
#include "metrics/series_store.hpp"
#include "sys/directory.hpp"
#include "sys/time.hpp"
#include "text/system_error.hpp"

namespace metrics {
namespace {

// Also bounds the temporary names, which start again at 0 with each batch: 10,000 changed series
// make batches of 4096, 4096 and 1808.
constexpr std::size_t kFilesPerSync = 4096;
constexpr std::size_t kMostRefused = 100;    // values that wait until their series gets its place
constexpr std::size_t kLoggedFailures = 10;  // of one pass; a full disk would fail them all

// The threads draw indexes from one shared counter, so no item is worked on twice. The jthreads
// join when they are destroyed, hence this returns only after the last item. The work must not
// throw, since an exception that leaves a thread ends the process.
void in_parallel(auto&& items, auto&& work) {
  const unsigned count = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 4U);  // others want to run as well
  std::atomic<std::size_t> next = 0;
  std::vector<std::jthread> threads;
  for (unsigned i = 0; i < count; ++i)
    threads.emplace_back([&] {
      for (std::size_t item; (item = next++) < items.size();) work(items[item]);
    });
}

}  // namespace

// The pointers lead into series_. They outlast a growing map, whose elements stay where they are,
// but none of these series may be erased during a pass.
struct SeriesStore::Write {
  const std::string* path;
  Series* series;
  std::filesystem::path temporary = {};
  double last_update = 0;  // the file holds all values up to then
  enum : std::uint8_t { failed, refused, done } outcome = failed;
};

void SeriesStore::write_file(Write& write) {
  Series series;
  {
    const std::lock_guard lock(mutex_);
    series = *write.series;
    // Cleared under the lock that guards the copy, so a value that arrives during the slow work
    // below can mark the series again.
    write.series->changed = false;
  }
  auto database = load(*write.path);
  if (!database) database = create_metric_rrd(series.source.dst);
  series.merge_into(*database);
  write.last_update = database->source.last_update;
  // A rate must not begin at a value that the file lacks.
  if (series.source.last_update != write.last_update) series.source = {series.source.dst, write.last_update};
  database->source = series.source;

  const sys::Fd file(::open(write.temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!file) throw SystemError();
  sys::apply_create_options(files_, file.get(), write.temporary);
  sys::write_all(file.get(), encode(*database));
}

// Readers find either the old file or the new one whole, as rename replaces it in one step. Where
// the directory of the series is missing, it is made and the rename tried once more.
void SeriesStore::put_in_place(const Write& write) const {
  const std::filesystem::path file = directory_ / *write.path;
  if (rename(write.temporary.c_str(), file.c_str()) == 0) return;
  if (errno != ENOENT) fail(errno);
  sys::create_path(file.parent_path(), directories_, directories_);
  if (rename(write.temporary.c_str(), file.c_str()) != 0) fail(errno);
}

// New files are on the disk before they take the place of the old ones. Many are synced at once, which takes a
// hundredth of the time.
void SeriesStore::write_files(std::vector<Write>& writes) {
  // Below directory_, since rename can't move a file to another file system.
  const std::filesystem::path temporary = directory_ / "rrd.new";
  std::filesystem::remove_all(temporary);  // left by a process that was killed
  sys::create_path(temporary, directories_, directories_);
  std::atomic<std::size_t> failed = 0;
  const auto attempt = [&](Write& write, auto&& step) {
    // Set back first, so a file that was written, but whose second step fails or is skipped while
    // closing, doesn't count as done.
    write.outcome = Write::failed;
    if (closing_) return;
    try {
      step();
      write.outcome = Write::done;
    } catch (const std::exception& error) {
      if (dynamic_cast<const BadName*>(&error)) write.outcome = Write::refused;
      if (failed++ < kLoggedFailures) logging::error("unable to save rrd {}: {}", *write.path, error.what());
    }
  };
  for (std::size_t start = 0; start < writes.size(); start += kFilesPerSync) {
    const auto batch = std::span(writes).subspan(start, std::min(kFilesPerSync, writes.size() - start));
    for (std::size_t i = 0; i < batch.size(); ++i) batch[i].temporary = temporary / std::to_string(i);
    in_parallel(batch, [&](Write& write) { attempt(write, [&] { write_file(write); }); });
    if (syncfs(directory_file_.get()) != 0) throw SystemError();
    in_parallel(batch, [&](Write& write) {
      if (write.outcome == Write::done) attempt(write, [&] { put_in_place(write); });
    });
  }
  std::filesystem::remove_all(temporary);
  // The renames must be on the disk as well before write_back removes the journals.
  if (syncfs(directory_file_.get()) != 0) throw SystemError();
}

void SeriesStore::write_back() {
  const std::lock_guard alone(write_back_mutex_);
  const auto start = std::chrono::steady_clock::now();
  std::vector<std::filesystem::path> journals;
  std::vector<Write> writes;
  {
    const std::lock_guard lock(mutex_);
    if (!journal_) return;
    // Done under the same lock as collecting the changed series, so no value comes in between the
    // two.
    journal_->rotate(sys::epoch_i64());
    journals = Journal::rotated(directory_);
    for (auto& [path, series] : series_)
      if (series.changed) writes.push_back({&path, &series});
  }
  std::ranges::sort(writes, {}, [](const Write& write) { return std::string_view(*write.path); });

  std::exception_ptr failure;
  try {
    write_files(writes);
  } catch (...) {
    // Kept for later, because write_file has cleared marks that must be set again first.
    failure = std::current_exception();
  }
  bool complete = true;
  {
    const std::lock_guard lock(mutex_);
    for (const Write& write : writes) {
      // After a failure of the whole pass, even files marked as done may not be on the disk, so
      // nothing pending is dropped.
      if (write.outcome == Write::done && !failure) {
        // Points that came while the file was written stay: with a file up to 120, the point of
        // 130 remains pending.
        std::erase_if(write.series->pending, [&](const Point& point) { return point.time <= write.last_update; });
        continue;
      }
      write.series->changed = true;
      if (write.outcome != Write::refused)
        complete = false;
      else if (write.series->pending.size() > kMostRefused)  // a bad name costs only itself
        write.series->pending.clear();
    }
  }
  // Writes skipped by closing are no error; the journals stay.
  if (closing_) return;
  if (failure) std::rethrow_exception(failure);
  if (!complete) throw Error("errors during rrd flush - unable to commit rrd journal");
  for (const std::filesystem::path& journal : journals) std::filesystem::remove(journal);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  logging::info("rrd journal successfully committed ({} files in {:.3} seconds)", writes.size(), time.count());
}

}  // namespace metrics
