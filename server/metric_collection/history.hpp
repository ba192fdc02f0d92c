// The history of nodes, guests, storages, backup servers and the console itself: for each kind one table of what is
// measured, from which the answer and its schema follow.
#pragma once
#include <array>

#include "schema/codec.hpp"
#include "schema/enumeration.hpp"

namespace server::metric_collection {

enum class RrdTimeframe : std::uint8_t { hour, day, week, month, year, decade };
constexpr auto words(RrdTimeframe) {
  return schema::enumeration({{"hour", "Hour"},
                              {"day", "Day"},
                              {"week", "Week"},
                              {"month", "Month"},
                              {"year", "Year"},
                              {"decade", "Decade (10 years)"}});
}
enum class RrdMode : std::uint8_t { MAX, AVERAGE };
constexpr auto words(RrdMode) { return schema::enumeration({{"MAX", "Maximum"}, {"AVERAGE", "Average"}}); }

struct Span {
  std::uint64_t length, resolution;  // seconds
};
Span span_of(RrdTimeframe timeframe);

struct Metric {
  std::string_view name, description;
  bool is_stored = true;
};

// The series of remotes are called like the metrics, but with underscores.
enum class Names : std::uint8_t { own, of_remotes };

template <std::size_t N>
struct Measured {
  std::string_view list, point;  // descriptions
  Names names;
  std::array<Metric, N> metrics;  // sorted, with the time among them

  consteval Measured(std::string_view list_text, std::string_view point_text, Names kind, const Metric (&rows)[N])
      : list(list_text), point(point_text), names(kind), metrics(std::to_array(rows)) {
    if (!std::ranges::is_sorted(metrics, {}, &Metric::name)) throw "the metrics must be sorted by name";
  }
};

inline constexpr Metric kTime{"time", "Timestamp (UNIX epoch)", false};

// One value for each metric of the table, where there is one.
struct Point {
  std::uint64_t time;
  std::vector<double> values;
};

// For every slot of the time span, in their order.
template <const auto& kMeasured>
struct History {
  std::vector<Point> points;
};

std::vector<Point> read_datapoints(const std::string& base, RrdTimeframe timeframe, RrdMode mode, Names names,
                                   std::span<const Metric> metrics);

template <const auto& kMeasured>
History<kMeasured> read_history(const std::string& base, RrdTimeframe timeframe, RrdMode mode) {
  return {read_datapoints(base, timeframe, mode, kMeasured.names, kMeasured.metrics)};
}

void write_datapoints(json::Writer& out, std::span<const Metric> metrics, const std::vector<Point>& points);

}  // namespace server::metric_collection

template <const auto& kMeasured>
struct schema::ValueCodec<server::metric_collection::History<kMeasured>> {
  static constexpr std::size_t kSize = kMeasured.metrics.size();
  static constexpr auto kSchemas = [] {
    std::array<Schema, kSize> schemas;
    for (std::size_t i = 0; i < kSize; ++i) {
      const auto& metric = kMeasured.metrics[i];
      if (metric.name == "time")
        schemas[i] = {IntegerSchema{.description = metric.description, .minimum = 0}};
      else
        schemas[i] = {NumberSchema{.description = metric.description}};
    }
    return schemas;
  }();
  static constexpr auto kProperties = [] {
    std::array<SchemaPropertyEntry, kSize> properties;
    for (std::size_t i = 0; i < kSize; ++i)
      properties[i] = {kMeasured.metrics[i].name, kMeasured.metrics[i].name != "time", &kSchemas[i]};
    return properties;
  }();
  static constexpr Schema kPoint{ObjectSchema{.description = kMeasured.point, .properties = kProperties}};

  static constexpr Schema schema(std::string_view) { return {ArraySchema{kMeasured.list, &kPoint, {}, {}}}; }
  static void write(json::Writer& out, const server::metric_collection::History<kMeasured>& history) {
    server::metric_collection::write_datapoints(out, kMeasured.metrics, history.points);
  }
};
