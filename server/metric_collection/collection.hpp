// Fetches what the remotes have measured: every ten minutes, and when somebody wants to see the last hour.
#pragma once
#include "async/async.hpp"
#include "zek-config/remotes.hpp"

namespace server::metric_collection {

struct RemoteStatus {
  std::int64_t most_recent_datapoint = 0;  // the next fetch asks for what is newer
  std::optional<std::int64_t> last_collection;
  std::optional<std::string> error;

  static const schema::RecordOf<RemoteStatus> record;
};

struct MetricCollectionStatus {
  std::string remote;
  std::optional<std::string> error;
  std::optional<std::int64_t> last_collection;

  static const schema::RecordOf<MetricCollectionStatus> record;
};

// Reads what was learnt before this process; from now on remotes can be collected.
void start_metric_collection();

Async<void> collect_all_metrics();  // a background job; its first pass only catches up

// One remote or all. Returns when they have been collected, whether or not they answered; does nothing in a process
// that doesn't collect.
Async<void> trigger_metric_collection(std::optional<std::string> remote);

std::vector<MetricCollectionStatus> read_metric_collection_status();  // of all configured remotes

}  // namespace server::metric_collection
