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
    co_return Batch{std::move(answer.data)};
  }
  auto answer = co_await vxq::VxqClient(connection)(vxq::export_cluster_metrics,
                                                    {.history = true, .local_only = false, .start_time = start});
  co_return Batch{std::move(answer.data)};
}

std::optional<DataSourceType> type_of(const auto& type) {
  if (type == "gauge") return DataSourceType::gauge;
  if (type == "derive") return DataSourceType::derive;
  if (type == "counter") return DataSourceType::counter;
  return std::nullopt;
}

template <class Point>
std::int64_t store_points(metrics::RrdCache& cache, const std::string& base, const std::vector<Point>& points,
                          std::int64_t now) {
  logging::Complaints of_type, of_time, of_series;
  std::unordered_set<std::string> unfinished;  // a series takes no value that is older than its last
  std::string shortage;
  std::int64_t most_recent = 0;
  std::string path;
  for (const Point& point : points) {
    if (point.timestamp > now + metrics::kMostAhead) {
      of_time.add([&] {
        return fmt::format("dropping values of '{}' that are {} s ahead of this host's clock", base,
                           point.timestamp - now);
      });
      continue;
    }
    most_recent = std::max(most_recent, point.timestamp);
    const auto type = type_of(point.type);
    if (!type) {
      of_type.add([&] { return fmt::format("encountered unknown metric type: {}", point.type.view()); });
      continue;
    }
    path.assign(base).append("/").append(point.id).append("/").append(point.metric);
    if (unfinished.contains(path)) continue;
    try {
      cache.update_rrd_value(path, static_cast<double>(point.timestamp), point.value, *type);
    } catch (const metrics::BadName& error) {
      of_series.add([&] { return fmt::format("rrd::update_value '{}' failed - {}", path, error.what()); });
    } catch (const std::exception& error) {
      unfinished.insert(path);
      shortage = error.what();
    }
  }
  if (!unfinished.empty()) throw Error("unable to store the values of {} series: {}", unfinished.size(), shortage);
  return most_recent;
}

}  // namespace

Async<Batch> fetch_batch(Remote remote, std::int64_t start, std::int64_t now) {
  try {
    co_return co_await async::with_time_limit(kTimeLimit, request_batch(remote, start));
  } catch (const client::ClientError& error) {
    if (!error.too_long || start >= now - kNewestPart) throw;
  }
  co_return co_await async::with_time_limit(kTimeLimit, request_batch(remote, now - kNewestPart));
}

std::int64_t store_batch(metrics::RrdCache& cache, const Remote& remote, const Batch& batch, std::int64_t now) {
  return std::visit([&](const auto& points) { return store_points(cache, series_of(remote), points, now); },
                    batch.points);
}

}  // namespace server::metric_collection
