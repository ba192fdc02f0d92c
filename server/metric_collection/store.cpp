/*
 * Keeps the one metric store of the process and guards its life. init_store makes it and arranges
 * its closing. write_back_metrics opens it on its first run, retrying until that succeeds, and
 * later writes it back to disk. Batches wait for the opening and hold a shared lock; the close
 * takes the same lock alone, so it comes after the batches that run and turns away those that
 * follow.
 */
#include "server/metric_collection/store.hpp"

#include <shared_mutex>

#include "daemon/state.hpp"
#include "logging/log.hpp"

using namespace std::chrono_literals;

namespace server::metric_collection {
namespace {

constexpr auto kDirectory = "/var/lib/quorvex-fleet-console/rrdb";

struct Store {
  metrics::SeriesStore series;
  async::Latch opened;
  std::shared_mutex batches;  // held by each batch, and alone by who closes the store
  // Atomic because is_store_open reads it without the lock.
  std::atomic<bool> closed = false;
};
std::unique_ptr<Store> the_store;

Store& get_store() {
  if (!the_store) throw Error("rrd cache not initialized");
  return *the_store;
}

// The process before this one may still write its last batch, and files may be missing for a while.
Async<void> open_store() {
  while (true) {
    // When open() returns false the next try comes after 200 ms; after an exception it comes after
    // 10 s, which also spaces out the logged errors.
    auto pause = 200ms;
    try {
      if (co_await async::blocking([] { return get_store().series.open(); })) break;
    } catch (const std::exception&) {
      logging::error("apply rrd journal failed - {}", chain(std::current_exception()));
      pause = 10s;
    }
    co_await async::sleep(pause);
  }
  get_store().opened.set();
}

Async<void> close_at_shutdown() {
  co_await daemons::shutdown_latch().wait();
  co_await async::blocking([] {
    const std::unique_lock lock(get_store().batches);
    get_store().closed = true;
    get_store().series.close();
  });
}

}  // namespace

void init_store() {
  sys::CreateOptions files = sys::get_api_create_options(), directories = files;
  directories.mode = 0750;
  the_store.reset(new Store{{kDirectory, files, directories}, {}, {}});
  // Has to come after the store is set: at shutdown the coroutine calls get_store, which throws
  // without one.
  async::spawn(close_at_shutdown());
}

const metrics::SeriesStore& stored_series() { return get_store().series; }

bool is_store_open() { return get_store().opened.is_set() && !get_store().closed; }

std::string series_of(const zek_config::Remote& remote) {
  return fmt::format("{}/{}", remote.type == zek_config::RemoteType::dqz ? "dqz" : "vxq", remote.id);
}

Async<void> store(std::function<void(metrics::SeriesStore&)> batch) {
  try {
    co_await async::with_time_limit(2min, get_store().opened.wait());
  } catch (const async::TimedOut&) {
    throw Error("the metric store can't be opened yet");
  }
  co_await async::blocking([batch = std::move(batch)] {
    const std::shared_lock lock(get_store().batches);
    // Checked under the lock: a batch that sees false here keeps the store from closing until it
    // returns.
    if (get_store().closed) throw Error("the metric store is closed");
    batch(get_store().series);
  });
}

void update_metric_value(metrics::SeriesStore& series, std::string_view path, std::int64_t time, double value,
                         metrics::DataSourceType type, logging::Complaints& failures) {
  try {
    series.add_value(path, static_cast<double>(time), value, type);
  } catch (const std::exception& error) {
    failures.add([&] { return fmt::format("rrd::update_value '{}' failed - {}", path, error.what()); });
  }
}

Async<void> write_back_metrics() {
  static std::chrono::steady_clock::time_point next;
  if (!get_store().opened.is_set()) co_await open_store();
  const auto start = std::chrono::steady_clock::now();
  if (start < next) co_return;
  // Kept for later instead of leaving at once, so that the pause below also follows a write that
  // failed.
  std::exception_ptr failure;
  try {
    co_await async::blocking([] { get_store().series.write_back(); });
  } catch (...) {
    failure = std::current_exception();
  }
  const auto end = std::chrono::steady_clock::now();
  // A write that took 30 s makes the calls of the next 300 s return without writing.
  next = end + 10 * (end - start);  // a slow disk has other work too
  if (failure) std::rethrow_exception(failure);
}

Async<void> remove_old_series() {
  if (!is_store_open()) co_return;  // the next night will do
  co_await store([](metrics::SeriesStore& series) {
    std::set<std::string> owners{"nodes/localhost"};
    // A remote "east" of the vxq type keeps two owners, "vxq/east" and "remotes/east"; without the
    // second one its series there would count as those of a removed remote.
    for (const auto& remote : zek_config::configured_remotes())
      owners.insert({series_of(remote), "remotes/" + remote.id});
    series.remove_old(owners, std::filesystem::file_time_type::clock::now() - std::chrono::days(30));
  });
}

}  // namespace server::metric_collection
