// What one remote has measured since the last time: fetched from it, then put into its series.
#pragma once
#include "async/async.hpp"
#include "metrics/series_store.hpp"
#include "vxq-api-types/cluster.hpp"
#include "zek-config/remotes.hpp"

namespace server::metric_collection {

using Batch = std::vector<vxq::ClusterMetricsData>;

// What came after `start`. Where that is too much for one answer, it is only what the last ten minutes have brought.
Async<Batch> fetch_batch(zek_config::Remote remote, std::int64_t start, std::int64_t now);

struct Stored {
  std::int64_t newest = 0;                    // the time of the newest value, if there was one
  std::optional<std::string> complaint;       // about values that can't be kept
  std::map<std::string, std::int64_t> nodes;  // the same time for each node of a cluster
};

// Throws where values couldn't be written: the same batch once more brings in what is missing.
Stored store_batch(metrics::SeriesStore& series, const zek_config::Remote& remote, const Batch& batch,
                   std::int64_t now);

}  // namespace server::metric_collection
