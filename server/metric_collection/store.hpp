// The metric store of the API daemon: opened at its start, brought up to date on the disk every half hour, and given up
// for the next process when this one is asked to stop.
#pragma once
#include "async/async.hpp"
#include "logging/complaints.hpp"
#include "metrics/series_store.hpp"
#include "zek-config/remotes.hpp"

namespace server::metric_collection {

void init_store();

// For reading. Throws where this process has no store.
const metrics::SeriesStore& stored_series();

// Whether values can be stored now: not while the journal is read again, which may take half a minute.
bool is_store_open();

std::string series_of(const zek_config::Remote& remote);  // "vxq/east": all that it measures is below

// Runs `batch` on another thread, once the store is open, for which it waits two minutes at most; it is not closed
// before the batch has ended.
Async<void> store(std::function<void(metrics::SeriesStore&)> batch);

// What can't be stored holds up nothing else.
void update_metric_value(metrics::SeriesStore& series, std::string_view path, std::int64_t time, double value,
                         metrics::DataSourceType type, logging::Complaints& failures);

Async<void> write_back_metrics();  // a background job

// The series of remotes that aren't configured any more go when they had no value for 30 days. Those of others make
// room for new ones.
Async<void> remove_old_series();

}  // namespace server::metric_collection
