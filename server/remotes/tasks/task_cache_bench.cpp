/*
 * Measures what reading a full journal costs, each time against a plainer way over the same file:
 * the newest 50 tasks against loading the raw bytes, and read_tasks() against parsing each line to
 * a JsonValue. main() fills the journal in a temporary directory before both comparisons, and
 * bench::missed becomes the exit status.
 */
#include <fstream>

#include "bench/bench.hpp"
#include "server/remotes/tasks/task_cache.hpp"
#include "sys/read.hpp"

using namespace server::remote_tasks;

constexpr std::int64_t kNow = 1'780'000'000;

// Some 28,000 tasks of 50 clusters, which is as long as a journal gets.
static void fill_journal(const TaskCacheConfig& config) {
  std::string lines;
  // The line that reaches the limit is still added, so the journal ends at 5 MiB or slightly
  // above.
  for (std::int64_t i = 0; lines.size() < config.journal_size_limit; ++i) {
    const std::string upid =
        fmt::format("UPID:node-{}:{:08X}:00A1B2C3:{:08X}:vzdump:{}:backup@pam!nightly:", i % 16, i, kNow + i, 100 + i);
    lines += to_line({{fmt::format("cluster-{}", i % 50), upid, zek::RemoteType::vxq}, kNow + i, "OK", kNow + i + 60});
  }
  std::ofstream(config.directory / "journal") << lines;
}

static std::size_t read_page(const TaskCacheConfig& config) {
  const ReadableTaskCache cache(config);
  TaskArchiveIterator tasks(cache, false);
  std::size_t size = 0;
  // Dereferencing without a check needs at least 50 tasks, which fill_journal() exceeds by far.
  for (int i = 0; i < 50; ++i) size += to_line(*tasks.next()).size();
  return size;
}

int main() {
  char name[] = "/dev/shm/task-cache-XXXXXX";
  TaskCacheConfig config{.directory = mkdtemp(name), .options = {}};
  fill_journal(config);
  const std::filesystem::path journal = config.directory / "journal";

  bench::compare(
      "first page of a full journal / reading that file", 1, [&] { bench::keep(read_page(config)); },
      [&] { bench::keep(sys::read_file_if_exists(journal)->size()); });
  bench::compare(
      "read its tasks / parse their lines to trees", 0.5, [&] { bench::keep(read_tasks(journal, "").size()); },
      [&] {
        std::ifstream in(journal);
        for (std::string line; std::getline(in, line);) bench::keep(JsonValue::parse(line).size());
      });
  std::filesystem::remove_all(config.directory);
  return bench::missed;
}
