// The store against rrdtool, which is given the same values one by one; then a look at a guest's history.
//   metrics-bench [SERIES]
#include <fstream>
#include <malloc.h>

#include "bench/bench.hpp"
#include "metrics/series_store.hpp"
#include "sys/read.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

using namespace metrics;

// A multiple of 60, so each value of a series falls at the start of a minute slot of its own.
constexpr std::uint64_t kStart = 1'700'000'400;
constexpr int kRounds = 3, kValues = 10;  // of each series in a round
constexpr int kMetrics = 11;              // of each guest

// Eleven numbers in a row are one guest, and 1100 are a cluster of 100 guests: series 1113 is
// vxq/cluster1/lxc/101/metric_2.
static std::string path(int series) {
  return fmt::format("vxq/cluster{}/lxc/{}/metric_{}", series / 1100, 100 + series / kMetrics % 100, series % kMetrics);
}
// Even series are gauges and odd ones derive.
static DataSourceType type(int series) { return static_cast<DataSourceType>(series % 2); }

// In the order in which clusters list them: all series of a minute, then the next minute.
static void each_value(int series, int round, auto&& use) {
  // A round covers 10 values of 60 s, which is the 600 above the next round's start, so rounds
  // follow without a gap.
  for (int value = 0; value < kValues; ++value)
    for (int i = 0; i < series; ++i) {
      const std::uint64_t time = kStart + 600 * round + 60 * value;
      // Scattered but computed from time and series alone, so both sides get the same input.
      use(i, time, static_cast<double>((time * 2654435761 + i) % 1000003) / 7);
    }
}

// The second field of statm counts resident pages, taken here as 4096 bytes each.
static double resident_bytes() {
  const auto status = sys::read_file("/proc/self/statm");
  return 4096 * text::parse_number(text::split(status, ' ')[1]);
}

static void run_rrdtool(const std::filesystem::path& directory, const std::filesystem::path& commands) {
  // The commands name their files relative to this directory.
  const std::string line =
      fmt::format("cd '{}' && rrdtool - < '{}' > /dev/null", directory.native(), commands.native());
  if (std::system(line.c_str()) != 0) throw Error("rrdtool failed");
}

int main(int argc, char** argv) {
  const int series = argc > 1 ? std::atoi(argv[1]) : 4400;
  char name[] = "/var/tmp/metrics-XXXXXX";
  const std::filesystem::path directory = mkdtemp(name), theirs = directory / "rrdtool";
  std::filesystem::create_directory(theirs);
  {
    // The block closes both streams, so the commands are completely on disk before rrdtool reads
    // them.
    std::ofstream create(directory / "create"), update(directory / "update");
    for (int i = 0; i < series; ++i) {
      std::filesystem::create_directories((theirs / path(i)).parent_path());
      create << fmt::format("create {}.rrd --start {} --step 60 DS:v:{}:120:U:U", path(i), kStart - 60,
                            type(i) == DataSourceType::gauge ? "GAUGE" : "DERIVE");
      // Counted in steps of 60 s: 30 is 1800 s and 10080 a week, the same archives as those of
      // create_metric_rrd.
      for (const char* archive : {"1:1440", "30:1440", "360:1440", "10080:570"})
        create << " RRA:AVERAGE:0.5:" << archive << " RRA:MAX:0.5:" << archive;
      create << "\n";
    }
    for (int round = 0; round < kRounds; ++round)
      each_value(series, round, [&](int i, std::uint64_t time, double value) {
        // Cut to whole numbers, as rrdtool takes no fractions for DERIVE.
        update << fmt::format("update {}.rrd {}:{}\n", path(i), time, static_cast<std::int64_t>(value));
      });
  }

  const double before = resident_bytes();
  SeriesStore store(directory / "ours", {}, {});
  store.open();
  // One earlier value for each series and a write-back create the files before the clock runs, as
  // the create commands do for rrdtool.
  for (int i = 0; i < series; ++i) store.add_value(path(i), kStart - 60, 1, type(i));
  store.write_back();
  run_rrdtool(theirs, directory / "create");
  // Returns memory freed during the setup, so that it doesn't count towards the bytes of a series.
  malloc_trim(0);

  double with_values = 0;
  const double ours = bench::seconds([&] {
    for (int round = 0; round < kRounds; ++round)
      each_value(series, round, [&](int i, std::uint64_t time, double value) {
        store.add_value(path(i), static_cast<double>(time), value, type(i));
      });
    // Measured before the write-back, whose own use of memory is not meant here.
    with_values = resident_bytes();
    store.write_back();
  });
  const double reference = bench::seconds([&] { run_rrdtool(theirs, directory / "update"); });
  // The 30 is kRounds * kValues and changes with them.
  bench::report("30 values a series and a write-back / rrdtool", 0.5, ours / reference);
  fmt::print("{:.2f} s for {} series; {:.0f} bytes a series in memory\n", ours, series,
             (with_values - before) / series);

  for (const auto& [title, span, resolution] : {std::tuple{"an hour", 3600, 60}, {"a year", 31536000, 21600}}) {
    double best = 1e9;
    // The fastest of 20 runs counts, which keeps out passing disturbances.
    for (int run = 0; run < 20; ++run)
      best = std::min(best, bench::seconds([&] {
                        // Series 0 to 10 are the first guest. The range ends 60 s after the last
                        // value that was added.
                        for (int i = 0; i < kMetrics; ++i)
                          bench::keep(store.read_series(path(i), ConsolidationFunction::average, resolution,
                                                        kStart + 1800 - span, kStart + 1800));
                      }));
    bench::report(fmt::format("{} of a guest, in ms", title), 5, 1000 * best);
  }
  std::filesystem::remove_all(directory);
  return bench::missed;
}
