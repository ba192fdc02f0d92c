#include "server/metric_collection/collection.hpp"

#include <mutex>

#include "async/semaphore.hpp"
#include "daemon/state.hpp"
#include "logging/log.hpp"
#include "server/metric_collection/batch.hpp"
#include "server/metric_collection/store.hpp"
#include "server/remotes/connections.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"
#include "vxq-client/cluster.hpp"

using namespace schema;
using namespace std::chrono_literals;

namespace server::metric_collection {

static constexpr Fields kRemoteStatus{field<&RemoteStatus::most_recent_datapoint>(),
                                      field<&RemoteStatus::last_collection>().null_when_unset(),
                                      field<&RemoteStatus::error>()};
constinit const RecordOf<RemoteStatus> RemoteStatus::record{kRemoteStatus};

static constexpr Fields kStatus{
    field<&MetricCollectionStatus::remote>("The remote's name."),
    field<&MetricCollectionStatus::error>("Any error that occurred during the last collection attempt."),
    field<&MetricCollectionStatus::last_collection>("Timestamp of last successful collection.")};
constinit const RecordOf<MetricCollectionStatus> MetricCollectionStatus::record{
    kStatus, {.description = "Per-remote collection status."}};

namespace {

using metrics::DataSourceType;
using zek_config::Remote;

constexpr auto kStateFile = "/var/lib/quorvex-fleet-console/metric-collection-state.json";
constexpr std::int64_t kInterval = 600, kFresh = 10;  // seconds
constexpr std::size_t kFetchesAtOnce = 20, kLargeFetchesAtOnce = 2;
constexpr std::size_t kLargeBatch = 500'000;  // values
constexpr std::int64_t kOverlap = 60;         // seconds
constexpr std::int64_t kLongGap = 3600;       // seconds

struct State {
  std::map<std::string, RemoteStatus> remote_status;

  static constexpr auto fields() { return Fields{field<&State::remote_status>()}; }
};

// Nodes whose clocks lag, or that were missing in an answer, still have values from before the newest one, which their
// series take only before newer ones. So each fetch reaches back to the node that is most behind, for ten minutes at
// most, and the first one in each interval to ten minutes before the last such fetch.
struct LongFetch {
  std::int64_t time, newest;
};

// Used from all threads.
struct Collection {
  async::Semaphore large{kLargeFetchesAtOnce};
  std::mutex mutex;
  State state;
  std::map<std::string, LongFetch> long_fetches;                     // the last one of each remote
  std::map<std::string, std::size_t> sizes;                          // of their batches
  std::map<std::string, std::map<std::string, std::int64_t>> nodes;  // newest values in the last hour, by remote
  std::mutex file_mutex;                                             // of the next one
  std::string file;                                                  // what the state file holds
};
std::unique_ptr<Collection> collection;

State load_state() {
  try {
    if (const auto text = sys::read_file_if_exists(kStateFile)) return schema::read_json<State>(*text);
  } catch (const Error& error) {
    logging::error("could not load metric collection state: {}", chain(error));
  }
  return {};
}

// Every look at the last hour ends here, mostly without news. The values that the file speaks of are on the disk first:
// nobody would ask for them again.
void save_state() {
  const std::lock_guard alone(collection->file_mutex);
  std::string text;
  {
    const std::lock_guard lock(collection->mutex);
    text = json::to_indented_text(schema::to_value(collection->state));
  }
  if (text == collection->file) return;
  try {
    stored_series().sync();
    sys::CreateOptions options = sys::get_api_create_options();
    options.mode.reset();
    sys::replace_file_atomically(kStateFile, text, options, true);
    collection->file = std::move(text);
  } catch (const Error& error) {
    logging::error("could not update metric collection state: {}", chain(error));
  }
}

RemoteStatus status_of(const std::string& remote) {
  const std::lock_guard lock(collection->mutex);
  const auto known = collection->state.remote_status.find(remote);
  return known == collection->state.remote_status.end() ? RemoteStatus() : known->second;
}

std::int64_t past_or_never(std::optional<std::int64_t> time) { return time && sys::is_past(*time) ? *time : 0; }

std::int64_t last_collection(const std::string& remote) { return past_or_never(status_of(remote).last_collection); }

// As the last batch tells. Where there was none, it is the time that has to be made up for, unless the remote failed.
bool expects_large_batch(const std::string& remote, std::int64_t now) {
  const RemoteStatus status = status_of(remote);
  const std::lock_guard lock(collection->mutex);
  const auto known = collection->sizes.find(remote);
  if (known != collection->sizes.end()) return known->second > kLargeBatch;
  return !status.error && now - past_or_never(status.most_recent_datapoint) > kLongGap;
}

// How far back the next fetch has to reach; the first one after a restart is a long one.
std::optional<std::int64_t> start_of_long_fetch(const std::string& remote, std::int64_t newest, std::int64_t now) {
  const std::lock_guard lock(collection->mutex);
  const auto last = collection->long_fetches.find(remote);
  if (last == collection->long_fetches.end()) return newest - kInterval;
  if (last->second.time / kInterval == now / kInterval) return std::nullopt;
  return std::min(last->second.newest, newest) - kInterval;
}

std::int64_t start_of_short_fetch(const std::string& remote, std::int64_t newest) {
  const std::lock_guard lock(collection->mutex);
  std::int64_t start = newest;
  for (const auto& [node, last] : collection->nodes[remote]) start = std::min(start, last);
  return std::max(start, newest - kInterval) - kOverlap;
}

void remember_nodes(const std::string& remote, const Stored& stored) {
  const std::lock_guard lock(collection->mutex);
  auto& nodes = collection->nodes[remote];
  for (const auto& [node, last] : stored.nodes) nodes.insert_or_assign(node, last);
  std::erase_if(nodes, [&](const auto& node) { return node.second < stored.newest - kLongGap; });
  if (nodes.size() > kMostNodes) nodes.clear();
}

// Memory bounds how many large batches are under way. Who is silent takes no place among them.
Async<RemoteStatus> fetch_remote_metrics(Remote remote, RemoteStatus status) {
  async::Semaphore::Permit turn;
  std::optional<std::string> trouble;
  try {
    if (expects_large_batch(remote.id, sys::epoch_i64())) {
      co_await vxq::VxqClient(connect_to_remote(remote))(vxq::get_version);
      turn = co_await collection->large.acquire();
    }
    const std::int64_t now = sys::epoch_i64(), newest = past_or_never(status.most_recent_datapoint);
    const auto long_start = start_of_long_fetch(remote.id, newest, now);
    const std::int64_t first = long_start ? *long_start : start_of_short_fetch(remote.id, newest);
    const auto start = Clock::now();
    const auto batch =
        std::make_shared<const Batch>(co_await fetch_batch(remote, std::max<std::int64_t>(first, 0), now));
    const double response_time = std::chrono::duration<double, std::milli>(Clock::now() - start).count();
    if (long_start) {
      const std::lock_guard lock(collection->mutex);
      collection->sizes[remote.id] = batch->size();
    }
    const auto stored = std::make_shared<Stored>();
    co_await store([=](metrics::SeriesStore& series) {
      *stored = store_batch(series, remote, *batch, now);
      logging::Complaints failures(logging::Level::kError);
      update_metric_value(series, fmt::format("remotes/{}/metric-collection-response-time", remote.id), now,
                          response_time, DataSourceType::gauge, failures);
    });
    remember_nodes(remote.id, *stored);
    // An empty batch is no reason to ask for everything again.
    status.most_recent_datapoint = std::min(std::max(stored->newest, newest), now);
    status.last_collection = now;
    if (long_start) {
      const std::lock_guard lock(collection->mutex);
      collection->long_fetches[remote.id] = {now, status.most_recent_datapoint};
    }
    trouble = stored->complaint;
    const std::int64_t age = now - status.most_recent_datapoint;
    if (!trouble && status.most_recent_datapoint > 0 && age > 2 * kInterval)
      trouble = fmt::format("its newest values are {} s old: its clock may be behind", age);
  } catch (const Error& error) {
    trouble = chain(error);
  }
  if (trouble)
    logging::log(status.error ? logging::Level::kDebug : logging::Level::kError,
                 "could not fetch metrics from '{}': {}", remote.id, *trouble);
  status.error = std::move(trouble);
  co_return status;
}

Async<void> run_fetch(Remote remote) {
  try {
    auto work = fetch_remote_metrics(remote, status_of(remote.id));
    auto first = co_await async::race(std::move(work), daemons::shutdown_latch().wait());
    if (first.index() == 1) co_return;
    const std::lock_guard lock(collection->mutex);
    collection->state.remote_status[remote.id] = std::get<0>(std::move(first));
  } catch (...) {
    logging::error("metric collection of remote '{}' failed: {}", remote.id, message_of(std::current_exception()));
  }
}

// Joins the fetch that is under way. One that ended a few seconds ago will do as well.
Async<void> collect(Remote remote, std::int64_t start) {
  if (start - last_collection(remote.id) < kFresh) co_return;
  co_await Contact::with(remote)->questions.join(run_fetch(remote), "metrics")->ended.wait();
}

// In a round of many, only so many run at once. Large ones have turns of their own.
Async<void> collect_in_turn(Remote remote, std::int64_t start, async::Semaphore all) {
  async::Semaphore::Permit permit;
  if (!expects_large_batch(remote.id, start)) permit = co_await all.acquire();
  co_await collect(std::move(remote), start);
}

Async<void> collect_round(std::vector<Remote> remotes) {
  const async::Semaphore all(kFetchesAtOnce);
  const std::int64_t start = sys::epoch_i64();
  co_await async::on_all(remotes, [&](const Remote& remote) { return collect_in_turn(remote, start, all); });
}

std::vector<Remote> overdue(std::vector<Remote> remotes) {
  const std::int64_t now = sys::epoch_i64(), wait = kInterval - now % kInterval;
  std::erase_if(remotes, [&](const Remote& remote) { return now - last_collection(remote.id) + wait <= kInterval; });
  return remotes;
}

void forget_removed(const std::vector<Remote>& remotes) {
  const std::lock_guard lock(collection->mutex);
  std::erase_if(collection->state.remote_status, [&](const auto& known) {
    return std::ranges::find(remotes, known.first, &Remote::id) == remotes.end();
  });
}

}  // namespace

void start_metric_collection() {
  collection = std::make_unique<Collection>();
  collection->state = load_state();
}

Async<void> collect_all_metrics() {
  static bool is_first = true;
  std::vector<Remote> remotes = co_await async::blocking([] { return zek_config::configured_remotes(); });
  if (std::exchange(is_first, false)) {
    co_await collect_round(overdue(std::move(remotes)));
  } else {
    forget_removed(remotes);
    const auto start = Clock::now();
    co_await collect_round(std::move(remotes));
    const double time = std::chrono::duration<double, std::milli>(Clock::now() - start).count();
    co_await store([time](metrics::SeriesStore& series) {
      logging::Complaints failures(logging::Level::kError);
      update_metric_value(series, "nodes/localhost/metric-collection-total-time", sys::epoch_i64(), time,
                          DataSourceType::gauge, failures);
    });
  }
  co_await async::blocking(save_state);
}

Async<void> trigger_metric_collection(std::optional<std::string> remote) {
  if (!collection) co_return;
  std::vector<Remote> remotes = co_await async::blocking([] { return zek_config::configured_remotes(); });
  if (remote) {
    const auto found = std::ranges::find(remotes, *remote, &Remote::id);
    if (found != remotes.end()) co_await collect(*found, sys::epoch_i64());
  } else {
    co_await collect_round(std::move(remotes));
  }
  co_await async::blocking(save_state);
}

std::vector<MetricCollectionStatus> read_metric_collection_status() {
  State state;
  if (collection) {
    const std::lock_guard lock(collection->mutex);
    state = collection->state;
  } else {
    state = load_state();
  }
  std::vector<MetricCollectionStatus> all;
  for (const Remote& remote : zek_config::configured_remotes()) {
    RemoteStatus& status = state.remote_status[remote.id];
    all.push_back({remote.id, std::move(status.error), status.last_collection});
  }
  return all;
}

}  // namespace server::metric_collection
