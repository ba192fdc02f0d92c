/*
 * Reads the stored series of one object into a table, with a row for each time slot and a column
 * for each metric, and writes it as JSON. The timeframe decides the length and resolution to ask
 * for. The first series found sets the rows for the rest, and values that are NaN are left out of
 * the output.
 */
#include "server/metric_collection/history.hpp"

#include <cmath>

#include "server/metric_collection/store.hpp"
#include "sys/time.hpp"

namespace server::metric_collection {

Span span_of(RrdTimeframe timeframe) {
  constexpr std::uint64_t kDay = 86400, kWeek = 7 * kDay;
  constexpr Span kSpans[] = {{3600, 60},        {kDay, 60},          {kWeek, 1800},
                             {30 * kDay, 1800}, {365 * kDay, 21600}, {522 * kWeek, kWeek}};  // the last point is now
  // The enumerator's value is the index, so the spans must keep the order of RrdTimeframe. A week
  // gives 604800 / 1800 = 336 steps.
  return kSpans[static_cast<int>(timeframe)];
}

std::vector<Point> read_datapoints(const std::string& base, RrdTimeframe timeframe, RrdMode mode, Names names,
                                   std::span<const Metric> metrics) {
  const auto [length, resolution] = span_of(timeframe);
  const auto cf =
      mode == RrdMode::MAX ? metrics::ConsolidationFunction::maximum : metrics::ConsolidationFunction::average;
  const auto now = static_cast<std::uint64_t>(sys::epoch_i64());
  std::vector<Point> points;
  std::uint64_t step = 0;
  for (std::size_t i = 0; i < metrics.size(); ++i) {
    if (!metrics[i].is_stored) continue;
    std::string name(metrics[i].name);
    // For remotes, "cpu-current" is looked up as "cpu_current"; the answer keeps the hyphen.
    if (names == Names::of_remotes) std::ranges::replace(name, '-', '_');
    const auto series = stored_series().read_series(base + "/" + name, cf, resolution, now - length, now);
    if (!series) continue;
    if (points.empty()) {
      step = series->resolution;
      for (std::size_t k = 0; k < series->data.size(); ++k)
        points.push_back({series->start + k * step, std::vector(metrics.size(), metrics::kNothing)});
    }
    // Row times were computed with the first series' step, so values at another step would land at
    // wrong times.
    if (series->resolution != step) throw Error("got unexpected RRD resolution ({} != {})", series->resolution, step);
    for (std::size_t k = 0; k < std::min(points.size(), series->data.size()); ++k)
      points[k].values[i] = series->data[k];
  }
  return points;
}

void write_datapoints(json::Writer& out, std::span<const Metric> metrics, const std::vector<Point>& points) {
  out.begin_array();
  for (const Point& point : points) {
    out.begin_object();
    for (std::size_t i = 0; i < metrics.size(); ++i) {
      // The time has no stored series; it comes from the row itself.
      const bool is_time = metrics[i].name == kTime.name;
      if (!is_time && std::isnan(point.values[i])) continue;
      out.plain_name(metrics[i].name);
      is_time ? out.value(point.time) : out.value(point.values[i]);
    }
    out.end_object();
  }
  out.end_array();
}

}  // namespace server::metric_collection
