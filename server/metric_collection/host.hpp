// What the console's own host measures about itself.
#pragma once
#include "async/async.hpp"
#include "metrics/database.hpp"

namespace server::metric_collection {

struct HostValue {
  std::string_view name;
  double value;
  metrics::DataSourceType type = metrics::DataSourceType::gauge;
};

// One sample. A source that fails is logged and takes only its own values away. `root` is where /proc and /sys are.
std::vector<HostValue> collect_local_metrics(const std::string& root = "");

Async<void> collect_host_metrics();  // a background job

}  // namespace server::metric_collection
