#include "server/remotes/tasks/fetch.hpp"

#include "dqz-client/node.hpp"
#include "server/remotes/connections.hpp"
#include "server/remotes/tasks/task_cache.hpp"
#include "sys/time.hpp"
#include "vxq-client/nodes.hpp"

namespace server::remote_tasks {
namespace {

using zek_config::Remote;

constexpr std::uint64_t kPage = 5000;            // tasks of a node that are asked for at once
constexpr std::size_t kLongestText = 500;        // of what they say of a task: all of it is kept for a week
constexpr std::size_t kMostBytes = 64 << 20;     // of all tasks of a remote at a time; its other nodes come next time
constexpr std::size_t kToldFailures = 20;        // of its nodes at a time
constexpr std::int64_t kFirstFetch = 7 * 86400;  // how far back a new node is asked

Failures failures;

// The tasks of one remote, within the room that its nodes share.
class Listing {
 public:
  Listing(const Remote& remote, std::shared_ptr<client::ApiRequester> connection)
      : remote_(remote), connection_(std::move(connection)) {}

  // Running tasks too: they tell how early the next fetch must start to see their end.
  Async<Tasks> fetch(std::string node, std::int64_t since) {
    Tasks tasks;
    bool is_full = true;
    for (std::uint64_t start = 0; is_full; start += kPage) {
      if (remote_.type == zek::RemoteType::dqz) {
        is_full = add(tasks, co_await dqz::DqzClient(connection_)(dqz::list_dqz_node_tasks, start, kPage, since));
      } else {
        const vxq::ListNodeTasks filters{
            .limit = kPage, .since = since, .source = vxq::ListTasksSource("all"), .start = start};
        is_full = add(tasks, co_await vxq::VxqClient(connection_)(vxq::list_node_tasks, node, filters));
      }
    }
    co_return tasks;
  }

 private:
  // Returns whether there may be more.
  bool add(Tasks& tasks, auto page) {
    for (auto& task : page) {
      if (task.status && task.status->size() > kLongestText)
        task.status = fmt::format("{:.{}}", *task.status, kLongestText);
      const std::size_t size = sizeof(TaskCacheItem) + task.upid.size() + (task.status ? task.status->size() : 0);
      if (size > room_ && !tasks.empty()) return false;
      if (size > room_) throw Error("its remote lists too many tasks at once");
      room_ -= size;
      if (task.upid.size() <= kLongestText)
        tasks.push_back(
            {{remote_.id, std::move(task.upid), remote_.type}, task.starttime, std::move(task.status), task.endtime});
    }
    return page.size() >= kPage;
  }

  const Remote& remote_;
  const std::shared_ptr<client::ApiRequester> connection_;
  std::size_t room_ = kMostBytes;
};

Async<FetchedTasks> fetch_tasks(const Remote& remote, const State& state, const Patience& patience) {
  const auto connection = patience.connect(remote);
  const auto nodes = co_await list_nodes(remote.type, connection);
  const std::int64_t first = sys::epoch_i64() - kFirstFetch;
  Listing listing(remote, connection);
  auto lists = co_await async::on_all(nodes, [&](const std::string& node) {
    return listing.fetch(node, state.cutoff(remote.id, node).value_or(first));
  });
  FetchedTasks fetched;
  std::size_t failed = 0;
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const std::string name = fmt::format("{}/{}", remote.id, nodes[i]);
    if (lists[i]) {
      failures.end(name);
      fetched.add(remote.id, nodes[i], std::move(*lists[i]));
    } else if (++failed <= kToldFailures) {
      logging::log(failures.begin(name, lists[i].error()), "could not fetch tasks from remote '{}', node {}: {}",
                   remote.id, nodes[i], chain(lists[i].error()));
    }
  }
  co_return fetched;
}

}  // namespace

Async<void> refresh_task_cache(std::vector<Remote> remotes, Patience patience) {
  const auto state = co_await async::blocking([] { return read_task_cache_state(); });
  const auto refresh = [&](const Remote& remote) -> Async<void> {
    const auto fetch = [&](const Remote& from) { return fetch_tasks(from, state, patience); };
    auto fetched =
        co_await async::on_all(std::span(&remote, 1), fetch);  // unlike a catch, this lets a cancellation pass
    if (auto& tasks = fetched.front()) {
      failures.end(remote.id);
      if (tasks->empty()) co_return;
      co_await async::blocking([own = std::move(*tasks)] { add_tasks_to_cache(WritableTaskCache(), own, {}); });
    } else {
      logging::log(failures.begin(remote.id, tasks.error()), "could not fetch tasks from remote '{}': {}", remote.id,
                   chain(tasks.error()));
    }
  };
  for (const auto& result : co_await async::on_all(remotes, refresh))
    if (!result) std::rethrow_exception(result.error());
}

Async<void> fetch_remote_tasks() {
  co_await refresh_task_cache(co_await async::blocking([] { return zek_config::configured_remotes(); }));
}

Async<void> keep_task_archives() {
  return async::blocking([] {
    logging::debug("checking if remote task archive should be rotated");
    const WritableTaskCache cache;
    // New archives before the first task would hide those of a backup that is unpacked there.
    if (!std::filesystem::exists(cache.file("journal"))) return;
    create_initial_archives(cache, sys::epoch_i64());
    if (rotate_task_archives(cache, sys::epoch_i64())) logging::info("rotated remote task archive");
    apply_task_journal(cache);
  });
}

}  // namespace server::remote_tasks
