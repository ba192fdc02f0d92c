/*
 * Fetches what a remote has measured since a given time, and separately puts such a batch into the
 * remote's series. Both kinds of remote deliver the same type of points, so storing needn't tell
 * them apart. Points that can never be kept are left out with a complaint. A failed write is
 * remembered until the batch is through, so the other series still get their values before
 * store_batch throws.
 */
#include "server/metric_collection/batch.hpp"

#include <unordered_set>

#include "client/client_error.hpp"
#include "dqz-client/node.hpp"
#include "logging/complaints.hpp"
#include "server/metric_collection/store.hpp"
#include "server/remotes/connections.hpp"
#include "vxq-client/cluster.hpp"

namespace server::metric_collection {
namespace {

using metrics::DataSourceType;
using zek_config::Remote, zek_config::RemoteType;

constexpr std::int64_t kNewestPart = 600;       // seconds
constexpr std::chrono::seconds kTimeLimit(70);  // a little longer than that of one node, which tells more

Async<Batch> request_batch(Remote remote, std::int64_t start) {
  const auto connection = connect_to_remote(remote);
  if (remote.type == RemoteType::dqz) {
    auto answer = co_await dqz::DqzClient(connection)(dqz::get_dqz_metrics, "true", start);
    co_return std::move(answer.data);
  }
  auto answer = co_await vxq::VxqClient(connection)(vxq::export_cluster_metrics,
                                                    {.history = true, .local_only = false, .start_time = start});
  co_return std::move(answer.data);
}

std::optional<DataSourceType> type_of(const vxq::ClusterMetricsDataType& type) {
  if (type == "gauge") return DataSourceType::gauge;
  if (type == "derive") return DataSourceType::derive;
  if (type == "counter") return DataSourceType::counter;
  return std::nullopt;
}

}  // namespace

// With `now` at 10000, a too long answer from 5000 on is asked for again from 9400. From 9500 on
// the error is passed up, since the second request would span even more. Each request has its own
// 70 s, and the second stands outside the catch block because it has to be awaited.
Async<Batch> fetch_batch(Remote remote, std::int64_t start, std::int64_t now) {
  try {
    co_return co_await async::with_time_limit(kTimeLimit, request_batch(remote, start));
  } catch (const client::ClientError& error) {
    if (!error.too_long || start >= now - kNewestPart) throw;
  }
  co_return co_await async::with_time_limit(kTimeLimit, request_batch(remote, now - kNewestPart));
}

Stored store_batch(metrics::SeriesStore& series, const Remote& remote, const Batch& batch, std::int64_t now) {
  logging::Complaints of_type, of_series;
  std::unordered_set<std::string> unfinished;  // a series takes no value that is older than its last
  std::string shortage;
  Stored stored;
  std::int64_t ahead = 0;
  const std::string base = series_of(remote);
  std::string path;
  for (const auto& point : batch) {
    // Skipped before `newest` is touched, which would otherwise jump ahead of the clock.
    if (point.timestamp > now + metrics::kMostAhead) {
      ahead = std::max(ahead, point.timestamp - now);
      continue;
    }
    // Counts points of unknown type or with a bad name as well: they can't be stored later either,
    // so they don't hold the time back.
    stored.newest = std::max(stored.newest, point.timestamp);
    if (point.id.starts_with("node/")) {
      std::int64_t& newest = stored.nodes[point.id];
      newest = std::max(newest, point.timestamp);
    }
    const auto type = type_of(point.type);
    if (!type) {
      of_type.add([&] { return fmt::format("encountered unknown metric type: {}", point.type.view()); });
      continue;
    }
    path.assign(base).append("/").append(point.id).append("/").append(point.metric);
    // If the value at 10 failed and the one at 20 were stored, the same batch could no longer
    // bring in the one at 10. So the series is left alone for the rest of this batch.
    if (unfinished.contains(path)) continue;
    try {
      series.add_value(path, static_cast<double>(point.timestamp), point.value, *type);
    } catch (const metrics::BadName& error) {
      of_series.add([&] { return fmt::format("rrd::update_value '{}' failed - {}", path, error.what()); });
    } catch (const std::exception& error) {
      unfinished.insert(path);
      shortage = error.what();
    }
  }
  // Names the last error only. What was written stays written, but the times in `stored` are lost
  // to the caller.
  if (!unfinished.empty()) throw Error("unable to store the values of {} series: {}", unfinished.size(), shortage);
  if (ahead > 0) stored.complaint = fmt::format("dropping values that are {} s ahead of this host's clock", ahead);
  return stored;
}

}  // namespace server::metric_collection
