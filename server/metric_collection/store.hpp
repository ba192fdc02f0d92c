// The metric store of the API daemon: opened at its start, brought up to date on the disk every half hour, and given up
// for the next process when this one is asked to stop.
#pragma once
#include "async/async.hpp"
#include "metrics/rrd_cache.hpp"

namespace server::metric_collection {

void init_rrd_cache();

// For reading. Throws where this process has no store.
const metrics::RrdCache& rrd_cache();

// Runs `batch` on another thread, once the store is open; it is not closed before the batch has ended.
Async<void> store(std::function<void(metrics::RrdCache&)> batch);

// What can't be stored is logged and holds up nothing else.
void update_metric_value(metrics::RrdCache& cache, std::string_view path, std::int64_t time, double value,
                         metrics::DataSourceType type);

Async<void> write_back_metrics();  // a background job

}  // namespace server::metric_collection
