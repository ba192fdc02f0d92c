// The history of one metric as it lies in its file: archives of several resolutions, each a ring of slots that hold all
// values of their time in one.
#pragma once
#include <cstdint>
#include <expected>
#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace metrics {

inline constexpr double kNothing = std::numeric_limits<double>::quiet_NaN();

enum class DataSourceType : std::uint8_t {
  gauge,    // values are stored as they are
  derive,   // their growth in a second is; one that falls has begun anew
  counter,  // the same, and none is negative
};
enum class ConsolidationFunction : std::uint8_t { average, maximum, minimum, last };

struct Point {
  double time;  // seconds since the epoch
  double value;
};

// What a new value is judged by.
struct DataSource {
  DataSourceType dst = DataSourceType::gauge;
  double last_update = 0;
  double last_value = kNothing;  // as it was given

  // The value to store for one that is newer than the last, kNothing where it only begins anew, or why it is refused.
  std::expected<double, std::string_view> accept(double time, double value);
};

struct Archive {
  std::uint64_t resolution;  // seconds
  ConsolidationFunction cf;
  std::uint64_t last_count = 0;  // of values in the slot that was written last
  std::vector<double> data;      // the slot of a time is (time / resolution) % size

  void add(std::uint64_t last_update, std::uint64_t time, double value);
  void clear(std::uint64_t from, std::uint64_t to);  // the slots after that of `from`, up to and with that of `to`
};

// Value k belongs to the time start + k * resolution; kNothing where there is none.
struct RrdSeries {
  std::uint64_t start, resolution;
  std::vector<double> data;
};

struct Database {
  DataSource source;
  std::vector<Archive> rra_list;

  // Files accepted values. Those that are in here already change nothing.
  void add(std::span<const Point> accepted);

  // Forgets what is newer: the next value is to have this time.
  void set_back(double time);

  // From the archive with the largest resolution that is fine enough. Both ends are included; where the archive is
  // shorter, the series begins later.
  RrdSeries extract(ConsolidationFunction cf, std::uint64_t resolution, std::uint64_t start, std::uint64_t end) const;
};

// Averages and maxima by the minute for a day, by half an hour for a month, by 6 hours for a year and by the week for a
// decade.
Database create_metric_rrd(DataSourceType type);

std::string encode(const Database& database);
Database decode(std::string_view file);  // throws where a file is damaged

}  // namespace metrics
