/*
 * Tests the series store, the encoding of a Database and the lines of the journal, mostly on real
 * files in temporary directories that are opened again to see what lasted. A long random run
 * compares the store with PlainSeries, which keeps every accepted value and computes slots from
 * scratch. The other tests prepare one trouble each: damaged lines and files, paths that are
 * blocked, a file size limit, a clock that ran ahead, a full directory, or a writer that is
 * killed. Tests that reopen a directory let go of the first store beforehand, except where a
 * second one is meant to fail or only reads files.
 */
#include <cmath>
#include <fstream>
#include <gmock/gmock.h>
#include <map>
#include <random>
#include <sys/mman.h>
#include <sys/resource.h>

#include "cbor/writer.hpp"
#include "metrics/series_store.hpp"
#include "sys/read.hpp"
#include "sys/testing.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "text/testing.hpp"

using testing::ElementsAre;

namespace metrics {
namespace {

// A whole minute, so that kNow + 60 * k is the start of the k-th slot after it.
constexpr std::uint64_t kNow = 1'700'000'400;
constexpr auto kAverage = ConsolidationFunction::average, kMaximum = ConsolidationFunction::maximum;

// With one argument the store is not opened, which serves for reading files beside an open store.
// With two it is opened at once and the result is checked.
struct Store : SeriesStore {
  explicit Store(const std::filesystem::path& directory) : SeriesStore(directory, {.mode = 0640}, {.mode = 0750}) {}
  explicit Store(const std::filesystem::path& directory, bool expected) : Store(directory) {
    EXPECT_EQ(open(), expected);
  }

  std::optional<std::vector<double>> minutes(const std::string& path, std::uint64_t start, std::uint64_t end) const {
    auto series = read_series(path, kAverage, 60, start, end);
    return series ? std::optional(series->data) : std::nullopt;
  }
  // Start and end are the same, so there is exactly one value. A series that doesn't exist and an
  // empty minute both give nullopt.
  std::optional<double> value_at(const std::string& path, std::uint64_t time) const {
    auto found = minutes(path, time, time);
    return found && !std::isnan(found->at(0)) ? std::optional(found->at(0)) : std::nullopt;
  }
};

// Everything that a series was given, from which every slot can be worked out anew.
class PlainSeries {
 public:
  explicit PlainSeries(DataSourceType type) : type_(type) {}

  // Applies the rules of DataSource::accept and Database::add in one place: old times, NaN and a
  // counter's negative values change nothing.
  void add(double time, double value) {
    if (time <= last_time_ || std::isnan(value)) return;
    bool first = std::isnan(last_value_);
    if (type_ == DataSourceType::counter && !first && value < 0) return;
    double rate = first ? 0 : (value - last_value_) / (time - last_time_);
    // A fall stores no rate, but the lines below still make it the base for the next one.
    if (type_ == DataSourceType::gauge || first || value >= last_value_)
      values_.emplace(time, type_ == DataSourceType::gauge ? value : rate);
    last_time_ = time;
    last_value_ = value;
  }

  double slot(std::uint64_t number, std::uint64_t resolution, std::uint64_t slots, bool maximum) const {
    auto newest = static_cast<std::uint64_t>(last_time_) / resolution;
    // The ring holds the newest slot and those before it: with 3 slots and 10 as the newest, 8 to
    // 10 remain. Adding on the left avoids a subtraction that would wrap near the epoch.
    if (number > newest || number + slots <= newest) return kNothing;
    double sum = 0, highest = -INFINITY;
    int count = 0;
    // The lower end belongs to the slot and the upper one to the next, so a value counts once, and
    // 59.75 still lies in minute 0.
    for (auto value = values_.lower_bound(static_cast<double>(number * resolution));
         value != values_.end() && value->first < static_cast<double>((number + 1) * resolution); ++value, ++count) {
      sum += value->second;
      highest = std::max(highest, value->second);
    }
    if (count == 0) return kNothing;
    return maximum ? highest : sum / count;
  }

  double last_time() const { return last_time_; }
  // 0 for a new series gives the random values below a number to start from.
  double last_value() const { return std::isnan(last_value_) ? 0 : last_value_; }

 private:
  DataSourceType type_;
  double last_time_ = 0, last_value_ = kNothing;
  // Nothing is ever dropped from here; slot alone decides what a ring would have forgotten.
  std::map<double, double> values_;
};

TEST(SeriesStore, HoldsWhatAPlainModelDoesThroughWriteBacksAndRestarts) {
  // The clock stands far behind the starting time of 1.7e9, which leaves room for the largest
  // steps below.
  const sys::StoppedClock far_ahead(9e9);
  const sys::TemporaryDirectory directory("/dev/shm");
  auto store = std::make_unique<Store>(directory, true);
  std::vector<PlainSeries> model;
  for (int i = 0; i < 12; ++i) model.emplace_back(static_cast<DataSourceType>(i % 3));
  auto path = [](std::size_t i) { return fmt::format("vxq/remote/lxc/{}/metric", i); };

  // The fixed seed makes a failing step come back at the same number.
  std::mt19937_64 random(17);
  auto any = [&](std::uint64_t below) { return random() % below; };
  // 59, 60 and 61 lie around the border of a minute. The last three are longer than the rings of
  // 86400, 2592000 and 31104000 s, so each of these is overrun completely.
  constexpr std::uint64_t kSteps[] = {0, 1, 7, 59, 60, 61, 600, 1800, 5000, 90000, 3000000, 100000000};
  double clock = kNow;
  for (int step = 0; step < 30000; ++step) {
    const std::size_t i = any(model.size());
    // Of 1000 numbers, 900 add a value, 80 compare a range, 15 write back and 5 restart the store.
    const std::uint64_t action = any(1000);
    if (action < 900) {
      // 99 of 100 draws choose among the first eight steps, up to 1800 s; the long gaps stay rare,
      // or the rings would hardly ever fill.
      double time = std::max(model[i].last_time(), clock) + static_cast<double>(kSteps[any(any(100) ? 8 : 12)]);
      // A time at or before the last one has to be ignored by both sides, unless the quarter of a
      // second below lifts it past that.
      if (any(20) == 0) time = model[i].last_time() - static_cast<double>(any(100));
      if (any(4) == 0) time += 0.25;
      // Mostly grows from the last value, so that derive and counter have rates to store; the
      // division by 7 brings in fractions.
      double value = model[i].last_value() + static_cast<double>(any(1000)) / (any(2) ? 1 : 7);
      // Negative values are refused for a counter but count as a fall for derive. The small
      // numbers after this are mostly falls as well.
      if (any(30) == 0) value = any(2) ? kNothing : -static_cast<double>(any(1000));
      if (any(30) == 0) value = static_cast<double>(any(10));
      store->add_value(path(i), time, value, static_cast<DataSourceType>(i % 3));
      model[i].add(time, value);
      // The common clock follows only now and then, so the series drift apart in time.
      if (any(12) == 0) clock = std::max(clock, model[i].last_time());
    } else if (action < 980) {
      constexpr std::pair<std::uint64_t, std::uint64_t> kArchives[] = {
          {60, 1440}, {1800, 1440}, {21600, 1440}, {604800, 570}};
      const auto [resolution, slots] = kArchives[any(4)];
      const bool maximum = any(2);
      const auto end = static_cast<std::uint64_t>(model[i].last_time()) + any(5000);
      // Up to 1599 slots back is more than a ring has, so the shortened start is tested too, and
      // the end may lie after the newest value.
      const std::uint64_t start = end - std::min(end, resolution * any(1600));
      const auto series = store->read_series(path(i), maximum ? kMaximum : kAverage, resolution, start, end);
      if (!series) {
        // A series may be missing only if none of its values was accepted so far.
        ASSERT_EQ(model[i].last_time(), 0);
        continue;
      }
      ASSERT_EQ(series->data.size(), std::min((end - start) / resolution + 1, slots));
      // Shortening moves the start by whole steps, so the last value keeps its distance to the
      // requested end.
      ASSERT_EQ(series->start + (series->data.size() - 1) * resolution, end - (end - start) % resolution);
      for (std::size_t k = 0; k < series->data.size(); ++k) {
        const double expected = model[i].slot(series->start / resolution + k, resolution, slots, maximum);
        const double found = series->data[k];
        // The archive updates its average value by value while the model sums up first, so the
        // rounding differs. The tolerance is relative, but absolute for numbers below 1.
        ASSERT_TRUE(std::isnan(expected) ? std::isnan(found)
                                         : std::abs(found - expected) <= 1e-9 * std::max(1.0, std::abs(expected)))
            << "step " << step << ", slot " << k << " of " << resolution << " s: " << found << " for " << expected;
      }
    } else if (action < 995) {
      store->write_back();
    } else {
      // The old store has to be gone first: a directory that is open elsewhere can't be opened
      // again.
      store.reset();
      store = std::make_unique<Store>(directory, true);
    }
  }
}

TEST(Database, IsWrittenAsAFileThatOthersCanReadAndReadInAnyEncoding) {
  const std::string file = encode(create_metric_rrd(DataSourceType::gauge));
  // Pins the exact bytes, so a changed order of members or width of numbers in encode shows up
  // here.
  EXPECT_TRUE(text::to_hex(file).starts_with(
      "e0c8e41bef707a9fa266736f75726365a3636473746567617567656b6c6173745f757064617465f900006a6c6173745f76616c7565f97e00"
      "687272615f6c69737488a46a7265736f6c7574696f6e183c62636667617665726167656a6c6173745f636f756e74006464617461"
      "9905a0f97e00f97e00"));

  // Writes the members in another order than encode does, with an unknown one among them that
  // decode has to skip.
  auto write = [](double last_update, std::uint64_t resolution, std::vector<double> data, std::string_view type) {
    std::string other = "\xe0\xc8\xe4\x1b\xef\x70\x7a\x9f";
    cbor::Writer to(other);
    to.map(3), to.text("rra_list"), to.array(1), to.map(4);
    to.text("data"), to.numbers(data), to.text("cf"), to.text("last");
    to.text("last_count"), to.unsigned_integer(1), to.text("resolution"), to.unsigned_integer(resolution);
    to.text("comment"), to.array(1), to.null();
    to.text("source"), to.map(3), to.text("last_value"), to.number(5);
    to.text("last_update"), to.number(last_update), to.text("dst"), to.text(type);
    return other;
  };
  const Database other = decode(write(120, 60, {1, 2, 5}, "counter"));
  EXPECT_EQ(other.source.dst, DataSourceType::counter);
  // Slots of 60 s with a last update at 120 put the three values at 0, 60 and 120.
  EXPECT_THAT(other.extract(ConsolidationFunction::last, 60, 0, 120).data, ElementsAre(1, 2, 5));
  // The only archive is one of last values, so no maximum can be found at any resolution.
  EXPECT_EQ(outcome([&] { other.extract(kMaximum, 30, 0, 1); }), "unable to find RRA suitable (Maximum:30)");

  // Seven bytes are one short of the magic number; eight wrong ones get past the check of the size
  // and fail at the next. The largest resolution fails only because two slots of it would
  // overflow.
  for (const auto& [damaged, message] : std::initializer_list<std::pair<std::string, std::string>>{
           {"", "not an rrd file - file is too small (0)"},
           {file.substr(0, 7), "not an rrd file - file is too small (7)"},
           {"12345678", "not an rrd file - unknown magic number"},
           {file.substr(0, 5000), "unexpected end of CBOR item"},
           {file + "x", "unexpected bytes after the CBOR item"},
           {write(-1, 60, {1}, "gauge"), "rrd file has negative last_update time"},
           {write(1, 60, {1}, "sum"), "unknown variant `sum`"},
           {write(1, 0, {1}, "gauge"), "archive of 1 slots with a resolution of 0"},
           {write(1, 60, {}, "gauge"), "archive of 0 slots with a resolution of 60"},
           {write(1, UINT64_MAX, {1, 2}, "gauge"), "archive of 2 slots with a resolution of 18446744073709551615"}})
    EXPECT_EQ(outcome([&] { decode(damaged); }), message);
}

TEST(Journal, ReadsItsLinesAndSaysWhatIsWrong) {
  // The colon in the path must survive, as only the first three separate components.
  const JournalLine line{1700000000, 12.5, DataSourceType::counter, "a:b"};
  EXPECT_EQ(line.to_string(), "1700000000:12.5:2:a:b");
  EXPECT_EQ(JournalLine::parse(line.to_string()).to_string(), line.to_string());
  // The long time is a readable number but lies beyond kLastTime. 256 would turn into 0, a valid
  // type, if it were cut to 8 bits, so it is refused before the cast.
  for (auto [wrong, message] : std::initializer_list<std::pair<std::string_view, std::string>>{
           {"", "wrong number of components"},
           {"1:2:0", "wrong number of components"},
           {"x:2:0:p", "unable to parse time"},
           {"17000000001700000060:2:0:p", "unable to parse time"},
           {"1:x:0:p", "unable to parse value"},
           {"1:2:x:p", "unable to parse data source type"},
           {"1:2:256:p", "unable to parse data source type"},
           {"1:2:3:p", "got strange value for data source type '3'"}})
    EXPECT_EQ(outcome([&] { JournalLine::parse(wrong); }), message) << wrong;
}

TEST(SeriesStore, ABadLineNameOrFileCostsOnlyItself) {
  const sys::TemporaryDirectory directory("/dev/shm");
  std::filesystem::create_directories(directory / "vxq/r/node");
  std::ofstream(directory / "vxq/r/damaged") << "not a series";
  // The three journals hold one minute of vxq/r/m each. They have to be replayed by number with
  // rrd.journal last, since a value older than the last one is dropped. The last line here has no
  // end and must not count.
  std::ofstream(directory / "rrd.journal-0000000b") << "1700000460:2:0:vxq/r/m\n1700000520:9:0:vxq/r/cut-o";
  std::ofstream(directory / "rrd.journal-0000000a") << "1700000400:1:0:vxq/r/m\n"
                                                    << "\xff\xfe\n\n1:2:0\n1700000400:9:0:vxq/r/\xff\n"
                                                    << "1700000400:9:0:/etc/x\n1700000400:9:0:../x\n"
                                                    << "1700000400:9:0:rrd.journal\n1700000400:9:0:vxq/r/node\n"
                                                    << "1700000400:7:0:vxq/r/damaged\n1700000400:9:0:vxq/r/m/below\n"
                                                    << "1700000400:9:0:" << std::string(201, 'x') << "\n";
  // The second line is older than the first and therefore changes nothing.
  std::ofstream(directory / "rrd.journal") << "1700000520:3:0:vxq/r/m\n1700000460:9:0:vxq/r/m\n";
  {
    Store store(directory, true);
    // The first store still has the directory open, so a second one is turned away.
    EXPECT_FALSE(Store(directory).open());
    EXPECT_THAT(*store.minutes("vxq/r/m", kNow, kNow + 120), ElementsAre(1, 2, 3));
    // The unreadable file doesn't stop the series: it begins anew with the value from the journal.
    EXPECT_EQ(store.value_at("vxq/r/damaged", kNow), 7);
    for (std::string path : {"vxq/r/cut-o", "vxq/r/node", "vxq/r/m/below", "vxq/r/none", "../x"})
      EXPECT_FALSE(store.minutes(path, kNow, kNow)) << path;
    // Empty parts and dots don't make a series path, and a line end would split the journal's
    // line. The last two collide with what is there: m is a file and node a directory.
    for (std::string path : {"", "a//b", "a/", "/a", "a/../b", "a/.", "a/b\nc", "vxq/r/m/below", "vxq/r/node"})
      EXPECT_NE(outcome([&] { store.add_value(path, kNow, 1, DataSourceType::gauge); }), "no error") << path;
    store.write_back();
  }
  EXPECT_EQ(sys::read_file(directory / "rrd.journal"), "");
  std::vector<std::string> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(directory))
    if (entry.is_regular_file()) files.push_back(entry.path().lexically_relative(directory));
  // No numbered journal is left after the write-back, and refused lines have left no files behind.
  EXPECT_THAT(files, testing::UnorderedElementsAre("rrd.journal", "vxq/r/m", "vxq/r/damaged"));
  Store store(directory, true);
  EXPECT_THAT(*store.minutes("vxq/r/m", kNow, kNow + 120), ElementsAre(1, 2, 3));
}

TEST(SeriesStore, WhatCanNotBeWrittenIsKeptAndABadNameCostsOnlyItself) {
  const sys::TemporaryDirectory directory("/dev/shm");
  Store store(directory, true);
  auto add = [&](std::uint64_t minute, double value) {
    for (std::string path : {"a/first", "b/second"})
      store.add_value(path, static_cast<double>(kNow + 60 * minute), value, DataSourceType::gauge);
  };
  add(0, 1);
  store.write_back();
  add(1, 2);
  // A directory now has the name of the first series' file, while the second has lost its
  // directory, which can be created again.
  std::filesystem::rename(directory / "a/first", directory / "a/saved");
  std::filesystem::create_directory(directory / "a/first");  // in its way
  std::filesystem::remove_all(directory / "b");
  store.write_back();
  const auto count_files = [&] { return std::distance(std::filesystem::directory_iterator(directory), {}); };
  // The three are a, b and rrd.journal.
  EXPECT_EQ(count_files(), 3);                                     // no old journal
  EXPECT_EQ(Store(directory).value_at("b/second", kNow + 60), 2);  // from the file alone

  add(2, 3);
  std::filesystem::remove(directory / "a/first");
  std::filesystem::rename(directory / "a/saved", directory / "a/first");
  // Without this the signal would end the process; ignored, it lets a write beyond the limit fail
  // with an error. Only the soft limit is lowered, so it can be raised again below.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit full{100, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_EQ(outcome([&] { store.write_back(); }), "errors during rrd flush - unable to commit rrd journal");
  add(3, 4);
  const std::string refused = outcome([&] {
    // Ends only by the error, once the journal has grown to 100 bytes.
    for (int i = 0;; ++i) store.add_value(fmt::format("a/{}", i), kNow, 5, DataSourceType::gauge);
  });
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(refused, "File too large (os error 27)");
  EXPECT_EQ(count_files(), 4);
  add(4, 5);
  store.write_back();
  store.close();
  EXPECT_EQ(count_files(), 3);
  // Includes minute 1, which the directory kept out of the file at first, and minute 2, whose
  // write-back failed under the limit.
  EXPECT_THAT(*Store(directory).minutes("a/first", kNow, kNow + 240), ElementsAre(1, 2, 3, 4, 5));
}

TEST(SeriesStore, GoesOnFromTodayWhenTheClockWasAhead) {
  // Whether the value from 30 days ahead reached the file before the clock went back makes the
  // difference here.
  for (const bool was_written : {false, true}) {
    const sys::TemporaryDirectory directory("/dev/shm");
    sys::StoppedClock clock(kNow);
    auto store = std::make_unique<Store>(directory, true);
    const auto add = [&](std::uint64_t time, double value) {
      clock.set(static_cast<double>(time));
      store->add_value("nodes/n/m", static_cast<double>(time), value, DataSourceType::gauge);
    };
    // Two slots of six hours earlier, so it has a slot of its own in that archive.
    add(kNow - 2 * 21600, 1);
    add(kNow, 2);
    store->write_back();
    add(kNow + 60, 3);
    add(kNow + 30 * 86400, 99);
    if (was_written) store->write_back();
    clock.set(kNow + 100);
    if (!was_written) store->write_back();
    add(kNow + 120, 4);
    // The first round asks the running store, the second one that was opened anew from the files.
    for (int round = 0; round < 2; ++round) {
      const auto minutes = *store->minutes("nodes/n/m", kNow, kNow + 120);
      EXPECT_EQ(minutes[2], 4);
      // Once written, the jump of 30 days has emptied the ring of minutes, which is only a day
      // long, so the earlier ones can't be expected back.
      if (!was_written) EXPECT_THAT(minutes, ElementsAre(2, 3, 4));
      // 30 days are just 120 of the 1440 slots of six hours, so this value survives in both cases.
      EXPECT_EQ(store->read_series("nodes/n/m", kAverage, 21600, kNow - 2 * 21600, kNow)->data[0], 1);
      store->write_back();
      store.reset();
      store = std::make_unique<Store>(directory, true);
    }
  }
}

TEST(SeriesStore, MakesRoomForNewSeries) {
  const sys::TemporaryDirectory directory("/dev/shm");
  const auto file = [&](int i) { return directory / fmt::format("vxq/r/{}", i); };
  std::filesystem::create_directories(file(0).parent_path());
  // Only series 0 gets real content, as it is the one that is added to. Empty files are enough to
  // fill the directory.
  std::ofstream(file(0)) << encode(create_metric_rrd(DataSourceType::gauge));
  for (int i = 1; i < 100'000; ++i) std::ofstream{file(i)};
  const auto now = std::filesystem::file_time_type::clock::now();
  // The files 0, 1 and 2 were last written 2, 3 and 4 days ago, the others just now.
  for (int i : {0, 1, 2}) last_write_time(file(i), now - std::chrono::days(2 + i));

  Store store(directory, true);
  const auto add = [&](int i) { store.add_value(fmt::format("vxq/r/{}", i), kNow, 1, DataSourceType::gauge); };
  // The series exists already and needs no new place, unlike -1 in the next line.
  add(0);
  EXPECT_EQ(outcome([&] { add(-1); }), "vxq/r has 100000 series already");
  store.remove_old({"vxq/r"}, now);
  // Series 0 has an old file too, but the value just added keeps it.
  for (int i : {0, 1, 2, 3}) EXPECT_EQ(exists(file(i)), i == 0 || i == 3) << i;
  add(-1);
  store.write_back();

  // After three days of silence nobody is old, but what is a year older than the others goes though there is room.
  for (const auto& entry : std::filesystem::directory_iterator(file(0).parent_path()))
    last_write_time(entry, now - std::chrono::days(3));
  last_write_time(file(4), now - std::chrono::days(5));
  // 366 days behind the rest, which is just over a year.
  last_write_time(file(5), now - std::chrono::days(3 + 366));
  store.remove_old({"vxq/r"}, now);
  for (int i : {10, 99'999}) EXPECT_TRUE(exists(file(i))) << i;
  EXPECT_FALSE(exists(file(5)));
}

TEST(SeriesStore, RemovesOwnersThatAreGone) {
  const sys::TemporaryDirectory directory("/dev/shm");
  Store store(directory, true);
  const auto add = [&](const std::string& path) { store.add_value(path, kNow, 1, DataSourceType::gauge); };
  for (const char* path : {"vxq/living/n/m", "vxq/gone/n/m", "dqz/gone/m"}) add(path);
  store.write_back();
  // Added after the write-back, so this owner has a value but no file yet, and must stay although
  // it isn't listed.
  add("dqz/new/m");
  const auto now = std::filesystem::file_time_type::clock::now();
  // With a limit an hour ago the files are too new to go, even without a living owner. An hour
  // ahead they are all old enough, and the list alone protects.
  store.remove_old({"vxq/living"}, now - std::chrono::hours(1));
  EXPECT_TRUE(store.value_at("vxq/gone/n/m", kNow));
  store.remove_old({"vxq/living"}, now + std::chrono::hours(1));
  for (const auto& [path, stays] :
       {std::pair("vxq/living/n/m", true), {"vxq/gone/n/m", false}, {"dqz/gone/m", false}, {"dqz/new/m", true}})
    EXPECT_EQ(store.value_at(path, kNow).has_value(), stays) << path;
}

// Kills the process that writes at any moment. What it had been told to be stored must be there.
TEST(SeriesStore, KeepsEveryValueWhenTheProcessIsKilled) {
  // KILLS in the environment sets another number of rounds, for a longer run.
  const int rounds = std::getenv("KILLS") ? std::atoi(std::getenv("KILLS")) : 15;
  const sys::TemporaryDirectory directory("/dev/shm");
  constexpr int kSeries = 40;
  auto path = [](std::uint64_t i) { return fmt::format("vxq/r/lxc/{}/m", i); };
  // Shared memory outlives the killed writer and starts at zero. It holds the number of values
  // whose add_value has returned, across all rounds.
  auto* stored = static_cast<std::atomic<std::uint64_t>*>(
      mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::mt19937 random(5);
  for (int round = 0; round < rounds; ++round) {
    const pid_t writer = sys::start_process([&] {
      Store store(directory, true);
      // Writes back without a pause, so that many kills hit the rotation or the writing of files.
      std::jthread write_back([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) store.write_back();
      });
      // The count goes up only after the call has returned. A value stored but not yet counted is
      // given again by the next writer, with the same time, and changes nothing.
      for (std::uint64_t next = *stored;; *stored = ++next)
        store.add_value(path(next % kSeries), static_cast<double>(kNow + 60 * (next / kSeries)),
                        static_cast<double>(next), DataSourceType::gauge);
    });
    // Checks that the writer died from the signal and did not end by itself before, for instance
    // through an exception.
    ASSERT_TRUE(WIFSIGNALED(sys::kill_process_after(std::chrono::microseconds(random() % 150'000), writer)));
    // Imitates a line that was cut off in the middle, which must not turn into a value.
    std::ofstream(directory / "rrd.journal", std::ios::app) << "1700000400:1:0:vxq/r/lx";

    Store store(directory, true);
    const std::uint64_t count = *stored;
    // In an early round there may be fewer values than series.
    for (std::uint64_t i = 0; i < std::min<std::uint64_t>(count, kSeries); ++i) {
      // The last minute that series i must have: with a count of 85, series 4 has value 84 at
      // minute 2, but series 5 ends at minute 1. Only the latest 1400 minutes are compared, as the
      // ring has 1440.
      const std::uint64_t minutes = (count - 1 - i) / kSeries, first = minutes - std::min<std::uint64_t>(minutes, 1400);
      const auto values = store.minutes(path(i), kNow + 60 * first, kNow + 60 * minutes);
      ASSERT_TRUE(values) << i;
      for (std::uint64_t k = 0; k < values->size(); ++k)
        ASSERT_EQ((*values)[k], (first + k) * kSeries + i) << "round " << round << ", series " << i << ", " << k;
    }
  }
}

}  // namespace
}  // namespace metrics
