// What one remote has measured since the last time: fetched from it, then put into its series.
#pragma once
#include <variant>

#include "async/async.hpp"
#include "dqz-api-types/metrics.hpp"
#include "metrics/rrd_cache.hpp"
#include "vxq-api-types/cluster.hpp"
#include "zek-config/remotes.hpp"

namespace server::metric_collection {

struct Batch {
  std::variant<std::vector<vxq::ClusterMetricsData>, std::vector<dqz::MetricDataPoint>> points;
  std::size_t size() const {
    return std::visit([](const auto& list) { return list.size(); }, points);
  }
};

// What is newer than `start`. Where that is too much for one answer, it is only what the last ten minutes have brought.
Async<Batch> fetch_batch(zek_config::Remote remote, std::int64_t start, std::int64_t now);

// Returns the time of the newest value, and 0 for an empty batch. Throws where values couldn't be written: the same
// batch once more brings in what is missing.
std::int64_t store_batch(metrics::RrdCache& cache, const zek_config::Remote& remote, const Batch& batch,
                         std::int64_t now);

}  // namespace server::metric_collection
