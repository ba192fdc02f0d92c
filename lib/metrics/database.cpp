/*
 * Keeps the history of a metric in rings of slots and turns it into CBOR behind a magic number and
 * back. A new value first goes through DataSource::accept, which refuses it or gives the number to
 * store; Database::add then files such points in every archive. The archives work out from
 * last_update which slots have been passed over, so it moves on only after all of them have taken
 * the point. extract chooses one archive and unrolls its ring into a series. decode refuses
 * archives without slots or resolution, since the ring arithmetic divides by both.
 */
#include "metrics/database.hpp"

#include <algorithm>
#include <cmath>

#include "cbor/reader.hpp"
#include "cbor/writer.hpp"
#include "text/error.hpp"

namespace metrics {
namespace {

constexpr std::string_view kMagic = "\xe0\xc8\xe4\x1b\xef\x70\x7a\x9f";
// The order is that of the enumerators: find_word casts a position to the enum and encode uses the
// enum as a position. The same holds for the functions and their titles below.
constexpr std::string_view kTypes[] = {"gauge", "derive", "counter"};
constexpr std::string_view kFunctions[] = {"average", "maximum", "minimum", "last"};
constexpr std::string_view kFunctionTitles[] = {"Average", "Maximum", "Minimum", "Last"};

// The negated comparison sends NaN to 0 along with negative times. Converting 2^64 or more would
// be undefined, hence the upper bound.
std::uint64_t whole_seconds(double time) {
  if (!(time > 0)) return 0;
  return time >= 0x1p64 ? UINT64_MAX : static_cast<std::uint64_t>(time);
}

// Stops at 0 instead of wrapping, as when a ring covers more time than has passed since the epoch.
std::uint64_t distance(std::uint64_t from, std::uint64_t to) { return to > from ? to - from : 0; }

template <class Word, std::size_t N>
Word find_word(const std::string_view (&words)[N], const std::string& word) {
  auto found = std::ranges::find(words, word);
  if (found == std::end(words)) throw Error("unknown variant `{}`", word);
  return static_cast<Word>(found - words);
}

// Reads a map whose members are all required; others are skipped.
template <std::size_t N>
void read_members(cbor::Reader& reader, const std::string_view (&names)[N], auto&& read) {
  bool seen[N] = {};
  reader.each_member([&](std::string_view name) {
    auto found = std::ranges::find(names, name);
    // The value of an unknown member has to be consumed as well, or the reader would stand in the
    // wrong place for the next name.
    if (found == std::end(names)) return reader.skip();
    seen[found - names] = true;
    read(found - names);
  });
  for (std::size_t i = 0; i < N; ++i)
    if (!seen[i]) throw Error("missing field `{}`", names[i]);
}

DataSource read_source(cbor::Reader& reader) {
  DataSource source;
  // The callback gets the position in this list, so the order of members in the file doesn't
  // matter.
  read_members(reader, {"dst", "last_update", "last_value"}, [&](std::ptrdiff_t member) {
    if (member == 0) source.dst = find_word<DataSourceType>(kTypes, reader.text());
    if (member == 1) source.last_update = reader.number();
    if (member == 2) source.last_value = reader.number();
  });
  return source;
}

Archive read_archive(cbor::Reader& reader) {
  Archive archive{};
  read_members(reader, {"resolution", "cf", "last_count", "data"}, [&](std::ptrdiff_t member) {
    if (member == 0) archive.resolution = reader.unsigned_integer();
    if (member == 1) archive.cf = find_word<ConsolidationFunction>(kFunctions, reader.text());
    if (member == 2) archive.last_count = reader.unsigned_integer();
    if (member == 3) archive.data = reader.numbers();
  });
  // Dividing keeps the check itself from overflowing, and the test for empty data has to come
  // before it. Afterwards resolution times slots is at most half the range, so extract can compute
  // a ring's length.
  if (archive.resolution == 0 || archive.data.empty() || archive.resolution > UINT64_MAX / 2 / archive.data.size())
    throw Error("archive of {} slots with a resolution of {}", archive.data.size(), archive.resolution);
  return archive;
}

}  // namespace

// A refusal leaves the source unchanged. Derive and counter give 0 for the first value, kNothing
// for a fall and otherwise the growth per second: 100 at 1000 s and 160 at 1060 s give 1. The time
// must be later than last_update, as their difference is the divisor.
std::expected<double, std::string_view> DataSource::accept(double time, double value) {
  if (std::isnan(value)) return std::unexpected("new value is NAN");
  double stored = value;
  if (dst != DataSourceType::gauge) {
    const bool is_first = std::isnan(last_value);
    if (dst == DataSourceType::counter && value < 0 && !is_first)
      return std::unexpected("got negative value for counter");
    stored = is_first ? 0 : value < last_value ? kNothing : (value - last_value) / (time - last_update);
  }
  // This happens after a fall too, so the next rate is measured from the new beginning.
  last_value = value;
  last_update = time;
  return stored;
}

// Visits each slot at most once, however long the gap. With a resolution of 60, from 0 to 180
// empties slots 1, 2 and 3; within one slot nothing happens.
void Archive::clear(std::uint64_t from, std::uint64_t to) {
  const std::uint64_t slots = data.size(), last = to / resolution;
  std::uint64_t slot = from / resolution;
  for (std::uint64_t i = 0; i < slots && slot < last; ++i) data[++slot % slots] = kNothing;
}

void Archive::add(std::uint64_t last_update, std::uint64_t time, double value) {
  clear(last_update, time);  // what lies there is older than the ring is long
  const std::uint64_t slots = data.size(), slot = time / resolution % slots;
  // The position alone would miss a gap of a whole turn, which ends in the same slot; the time
  // difference catches it.
  if (time - last_update > resolution || slot != last_update / resolution % slots) last_count = 0;
  // NaN isn't counted, but the slots it passed over are already empty.
  if (std::isnan(value)) return;
  double& old = data[slot];
  if (std::isnan(old) || last_count == 0) {
    old = value;
    last_count = 1;
    return;
  }
  // Wrapping to 0 would make the average divide by zero.
  const std::uint64_t count = last_count == UINT64_MAX ? last_count : last_count + 1;
  switch (cf) {
    case ConsolidationFunction::average:
      // The old average weighs as much as its count: 10 from two values and a new 40 give 10 * 2 /
      // 3 + 40 / 3 = 20.
      old = old * static_cast<double>(last_count) / static_cast<double>(count) + value / static_cast<double>(count);
      break;
    case ConsolidationFunction::maximum:
      old = value >= old ? value : old;
      break;
    case ConsolidationFunction::minimum:
      old = value <= old ? value : old;
      break;
    case ConsolidationFunction::last:
      old = value;
      break;
  }
  last_count = count;
}

void Database::add(std::span<const Point> accepted) {
  for (const auto& [time, value] : accepted) {
    // Also skips a NaN time. Archive::add subtracts unsigned times and relies on this order.
    if (!(time > source.last_update)) continue;
    for (Archive& archive : rra_list) archive.add(whole_seconds(source.last_update), whole_seconds(time), value);
    source.last_update = time;
  }
}

void Database::set_back(double time) {
  for (Archive& archive : rra_list) {
    // The slot of `time` itself stays, since it may also hold older values.
    archive.clear(whole_seconds(time), whole_seconds(source.last_update));
    // With 0 the next value in that slot would replace what it holds instead of being combined
    // with it.
    archive.last_count = 1;  // at least
  }
  source.last_update = time - 1;
}

RrdSeries Database::extract(ConsolidationFunction cf, std::uint64_t resolution, std::uint64_t start,
                            std::uint64_t end) const {
  const Archive* best = nullptr;
  // The coarsest archive that isn't coarser than asked: of 60, 1800 and 21600, a request for 3600
  // gets 1800.
  for (const Archive& archive : rra_list)
    if (archive.cf == cf && archive.resolution <= resolution && (!best || archive.resolution > best->resolution))
      best = &archive;
  if (!best) throw Error("unable to find RRA suitable ({}:{})", kFunctionTitles[static_cast<int>(cf)], resolution);

  const std::uint64_t step = best->resolution, slots = best->data.size();
  // The exclusive end of the newest slot: last_update 130 with a step of 60 gives 180.
  const std::uint64_t stored_end = step * (whole_seconds(source.last_update) / step + 1);
  const std::uint64_t stored_start = distance(slots * step, stored_end);
  // Moves the start by whole steps until the series fits the ring. With 3 slots of 60 s, 0 to 300
  // would be 6 values, so it begins at 180.
  if (end >= start && (end - start) / step >= slots) start += ((end - start) / step + 1 - slots) * step;
  RrdSeries series{start, step, {}};
  for (std::uint64_t time = start; time <= end; time += step) {
    // Outside this range the position in the ring belongs to another time.
    bool stored = time >= stored_start && time < stored_end;
    series.data.push_back(stored ? best->data[time / step % slots] : kNothing);
  }
  return series;
}

Database create_metric_rrd(DataSourceType type) {
  constexpr std::pair<std::uint64_t, std::size_t> kArchives[] = {
      {60, 1440}, {1800, 1440}, {21600, 1440}, {604800, 570}};
  Database database{{.dst = type}, {}};
  for (auto [resolution, slots] : kArchives)
    for (ConsolidationFunction cf : {ConsolidationFunction::average, ConsolidationFunction::maximum})
      database.rra_list.push_back({resolution, cf, 0, std::vector(slots, kNothing)});
  return database;
}

std::string encode(const Database& database) {
  std::string file(kMagic);
  cbor::Writer to(file);
  // Maps announce their number of members, so a new member needs the count raised too.
  to.map(2);
  to.text("source"), to.map(3);
  to.text("dst"), to.text(kTypes[static_cast<int>(database.source.dst)]);
  to.text("last_update"), to.number(database.source.last_update);
  to.text("last_value"), to.number(database.source.last_value);
  to.text("rra_list"), to.array(database.rra_list.size());
  for (const Archive& archive : database.rra_list) {
    to.map(4);
    to.text("resolution"), to.unsigned_integer(archive.resolution);
    to.text("cf"), to.text(kFunctions[static_cast<int>(archive.cf)]);
    to.text("last_count"), to.unsigned_integer(archive.last_count);
    to.text("data"), to.numbers(archive.data);
  }
  return file;
}

Database decode(std::string_view file) {
  if (file.size() < kMagic.size()) throw Error("not an rrd file - file is too small ({})", file.size());
  if (!file.starts_with(kMagic)) throw Error("not an rrd file - unknown magic number");
  cbor::Reader reader(file.substr(kMagic.size()));
  Database database;
  read_members(reader, {"source", "rra_list"}, [&](std::ptrdiff_t member) {
    if (member == 0) database.source = read_source(reader);
    if (member == 1) reader.each_element([&] { database.rra_list.push_back(read_archive(reader)); });
  });
  reader.expect_end();
  // Negated so that NaN is refused as well.
  if (!(database.source.last_update >= 0)) throw Error("rrd file has negative last_update time");
  return database;
}

}  // namespace metrics
