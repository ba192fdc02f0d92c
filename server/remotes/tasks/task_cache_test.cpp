/*
 * Checks the task cache through its files and its public functions, in a new directory for each
 * test. The first tests pin down file contents, damaged input, limits for each remote, rotation
 * and clocks that were wrong. The last one runs Life, which plays random nodes and a console whose
 * steps may be killed, and compares the cache with its own record after each step. Times are
 * passed in or come from a StoppedClock, so results don't depend on the day of the run.
 */
#include "server/remotes/tasks/task_cache.hpp"

#include <fstream>
#include <gtest/gtest.h>
#include <random>

#include "sys/read.hpp"
#include "sys/testing.hpp"
#include "sys/time.hpp"

namespace fs = std::filesystem;

namespace server::remote_tasks {
namespace {

constexpr std::int64_t kStart = 1'780'000'000, kDay = 86400;

class TaskCache : public ::testing::Test {
 protected:
  TaskCache() {
    char name[] = "/dev/shm/task-cache-XXXXXX";
    config.directory = mkdtemp(name);
    config.options = {};
  }
  ~TaskCache() override { fs::remove_all(config.directory); }

  // An absent file reads as "missing", so a comparison with "" also proves that the file exists.
  std::string content(const std::string& file) const {
    return sys::read_file_if_exists(config.directory / file).value_or("missing");
  }
  // Appends, so a test can add to a file that the cache has written, or create one that isn't
  // there.
  void write(const std::string& file, std::string_view text) const {
    std::ofstream(config.directory / file, std::ios::app) << text;
  }
  // The temporary cache lives until the end of the full expression, so the shared lock is held
  // until rest_of() has read everything.
  std::vector<TaskCacheItem> list(std::int64_t since = 0) const {
    return rest_of(TaskArchiveIterator(ReadableTaskCache(config), false, since));
  }
  static std::vector<TaskCacheItem> rest_of(TaskArchiveIterator&& iterator) {
    std::vector<TaskCacheItem> tasks;
    while (auto task = iterator.next()) tasks.push_back(std::move(*task));
    return tasks;
  }

  // Naming options here keeps its default initializer, a call of sys::get_api_create_options(),
  // from running.
  TaskCacheConfig config{.options = {}};
};

// The start time inside the UPID is 1 for all of these, whatever starttime the item around it
// gets. Only the id tells them apart.
std::string upid(std::string_view id) { return fmt::format("UPID:n:00000001:00000001:00000001:t:{}:u:", id); }

// Without an end the task counts as running and has neither status nor endtime.
TaskCacheItem task(std::string_view id, std::int64_t start, std::optional<std::int64_t> end = {}) {
  return {{"r1", upid(id), zek::RemoteType::vxq}, start, end ? std::optional("OK") : std::nullopt, end};
}

TEST_F(TaskCache, FilesCanBeReadByOthers) {
  const sys::StoppedClock clock(kStart);
  create_initial_archives(WritableTaskCache(config), kStart);
  std::vector<std::string> names;
  // The newest archive comes first: names[1] starts one day before kStart, at 1780000000 - 86400 =
  // 1779913600, and names[6] six days before, at 1779481600.
  for (const ArchiveFile& archive : list_archive_files(config.directory)) names.push_back(archive.path.filename());
  ASSERT_EQ(names.size(), 7u);
  EXPECT_EQ(names[1], "archive.1779913600");
  EXPECT_EQ(names[6], "archive.1779481600.zst");

  FetchedTasks fetched;
  TaskCacheItem nameless = task("c", kStart, kStart);
  nameless.upid.upid = "c";
  // Out of order on purpose of the check below: the journal must hold the ended tasks from the
  // newest on. The quote tests the escaping, and the item whose UPID is just "c" must not get into
  // the journal. The running "a" isn't kept either, but the cutoff stays at its start, 1780000000,
  // although a task from 1780000001 has ended.
  fetched.add("r1", "node1", {task("b", 7, 9), task("\"", kStart + 1, kStart + 5), task("a", kStart), nameless});
  add_tasks_to_cache(WritableTaskCache(config), std::move(fetched), {});
  add_tracked_task_to_cache(WritableTaskCache(config), task("c", kStart));
  const std::string ended = R"({"upid":"vxq:r1!UPID:n:00000001:00000001:00000001:t:\":u:","starttime":1780000001,)"
                            R"("status":"OK","endtime":1780000005})"
                            "\n";
  EXPECT_EQ(content("journal"),
            ended + R"({"upid":"vxq:r1!)" + upid("b") + "\",\"starttime\":7,\"status\":\"OK\",\"endtime\":9}\n");
  EXPECT_EQ(content("active"), R"({"upid":"vxq:r1!)" + upid("c") + "\",\"starttime\":1780000000}\n");
  EXPECT_EQ(content("state"),
            "{\n  \"remote-state\": {\n    \"r1\": {\n      \"node-state\": {\n        \"node1\": {\n"
            "          \"cutoff\": 1780000000\n        }\n      }\n    }\n  },\n"
            "  \"tracked-tasks\": [\n    \"vxq:r1!" +
                upid("c") + "\"\n  ]\n}");

  apply_task_journal(WritableTaskCache(config));
  EXPECT_EQ(content("archive.1780000000"), ended);
  EXPECT_EQ(content("journal"), "");  // what is older than all archives is gone
  // The tracked "c" from the active file and the one ended task that had an archive to go to.
  EXPECT_EQ(list().size(), 2u);
}

TEST_F(TaskCache, BrokenFilesCostOnlyWhatIsBroken) {
  write("state", R"({"remote-state":{"r":{}}})");
  EXPECT_TRUE(read_task_cache_state(config).remote_state.empty());
  // Both the line of plain text and the one that isn't UTF-8 stand between good lines, so reading
  // has to go on behind them.
  write("archive.100", to_line(task("a", 300, 301)) + "nonsense\n\xff\n" + to_line(task("b", 200, 201)));
  // Looks like a temporary file left by a dead process. Its task "x" must never show up in the
  // list.
  write("archive.100.tmp_abcdef", to_line(task("x", 300, 301)));
  write("archive.50.zst", "no archive");
  write("journal", R"({"upid":"vxq:r1!c","startti)");  // somebody died here
  FetchedTasks fetched;
  // The journal ends in half a line without a newline. If "d" were simply appended to that, both
  // would form one unreadable line and "d" would be lost.
  fetched.add("r1", "node1", {task("d", 400, 401)});
  add_tasks_to_cache(WritableTaskCache(config), std::move(fetched), {});
  // The first round finds "d" in the journal, the second in archive.100, where the merge has put
  // it. Three tasks both times means that it was neither lost nor doubled.
  for (int round = 0; round < 2; ++round) {
    const auto tasks = list();
    ASSERT_EQ(tasks.size(), 3u);
    EXPECT_EQ(tasks[0].upid.upid, upid("d"));
    EXPECT_EQ(tasks[2].upid.upid, upid("b"));
    apply_task_journal(WritableTaskCache(config));
  }
  // Now even the directory is gone. Locking has to create it again, and a merge without any
  // archive must not lose "f".
  fs::remove_all(config.directory);
  const sys::StoppedClock clock(kStart);
  add_tracked_task_to_cache(WritableTaskCache(config), task("e", 500));
  FetchedTasks later;
  later.add("r1", "node1", {task("f", kStart, kStart + 1)});
  add_tasks_to_cache(WritableTaskCache(config), std::move(later), {});
  apply_task_journal(WritableTaskCache(config));
  EXPECT_EQ(list().size(), 2u);
}

TEST_F(TaskCache, RemotesFillOnlyTheirOwnShare) {
  const sys::StoppedClock clock(kStart);
  // Long enough that the 20,000 tasks of one pass take over 10 MB, twice the journal's limit, so
  // the early merge is tested as well.
  const std::string status(500, 'x');
  for (int pass = 0; pass < 3; ++pass) {
    FetchedTasks fetched;
    for (int node = 0; node < 1000; ++node) {  // new ones each time
      Tasks tasks;
      for (int i = 0; i < 20; ++i) {
        tasks.push_back(task(fmt::format("{}-{}-{}", pass, node, i), kStart - 1 - pass, kStart));
        tasks.back().status = status;
      }
      fetched.add("r1", fmt::format("{}-{}", pass, node), std::move(tasks));
    }
    // Half a day older than the tasks of r1. A limit that dropped the oldest tasks of all remotes
    // together would remove these first.
    TaskCacheItem honest = task(std::to_string(pass), kStart - kDay / 2, kStart);
    honest.upid.remote = "r2";
    fetched.add("r2", "node1", {honest});
    add_tasks_to_cache(WritableTaskCache(config), std::move(fetched), {});
  }
  // The three passes have named 3,000 different nodes, so some had to be forgotten.
  EXPECT_LE(read_task_cache_state(config).remote_state.at("r1").node_state.size(), 2000);
  const auto tasks = list();
  const auto of_liar = std::ranges::count(tasks, "r1", [](const TaskCacheItem& each) { return each.upid.remote; });
  EXPECT_GT(of_liar, 45'000);
  EXPECT_LT(of_liar, 55'000);
  EXPECT_EQ(tasks.size() - of_liar, 3);  // though they are the oldest

  std::string running;
  for (int i = 0; i < 5000; ++i) running += to_line(task(std::to_string(i), kStart - i));
  write("active", running);
  // Makes 5,001 followed tasks. Number 4999 started first, at kStart - 4999, and has to go, which
  // leaves 4998 as the last.
  add_tracked_task_to_cache(WritableTaskCache(config), task("new", kStart + 1));
  const auto followed = rest_of(TaskArchiveIterator(ReadableTaskCache(config), true));
  ASSERT_EQ(followed.size(), 5000);
  EXPECT_EQ(followed.back().upid.upid, upid("4998"));
}

TEST_F(TaskCache, ArchivesMoveOnOnceADay) {
  EXPECT_TRUE(rotate_task_archives(WritableTaskCache(config), kStart));
  // An age of exactly one period isn't enough yet, which is why the loop below advances by kDay +
  // 1.
  EXPECT_FALSE(rotate_task_archives(WritableTaskCache(config), kStart + kDay));
  std::int64_t now = kStart;
  std::optional<TaskArchiveIterator> slow_reader;
  for (int day = 0; day < 9; ++day) {
    // The lock is released at the end of this statement, so the writers below can go on while the
    // iterator stays open. It has to return the tasks of days 0 to 3, even after rotation has
    // dropped or compressed their archives.
    if (day == 4) slow_reader.emplace(ReadableTaskCache(config), false);
    FetchedTasks fetched;
    fetched.add("r1", "node1", {task(std::to_string(day), now, now + 1)});
    add_tasks_to_cache(WritableTaskCache(config), std::move(fetched), {});
    EXPECT_TRUE(rotate_task_archives(WritableTaskCache(config), now += kDay + 1));
  }
  const auto archives = list_archive_files(config.directory);
  ASSERT_EQ(archives.size(), 7u);
  for (std::size_t i = 0; i < 7; ++i) EXPECT_EQ(archives[i].compressed(), i >= 2);
  // The zstd tool itself must accept the files, not just our own reader.
  EXPECT_EQ(std::system(fmt::format("zstd -tq {}/*.zst", config.directory.native()).c_str()), 0);
  // Each day's task starts together with an archive. Nine rotations after the first leave the
  // archives of days 3 to 9, and the last of them is still empty, so the tasks of days 3 to 8
  // remain.
  EXPECT_EQ(list().size(), 6u);
  EXPECT_EQ(list(now - kDay - 1).size(), 1u);
  EXPECT_EQ(rest_of(std::move(*slow_reader)).size(), 4u);  // what there was when he began
}

TEST_F(TaskCache, GoesOnFromTodayWhenTheClockWasAhead) {
  const std::int64_t ahead = kStart + 30 * kDay;
  sys::StoppedClock clock(ahead);
  create_initial_archives(WritableTaskCache(config), ahead);
  const auto fetch = [&](std::string_view id, std::int64_t start) {
    FetchedTasks fetched;
    fetched.add("r1", "node1", {task(id, start, start + 1)});
    add_tasks_to_cache(WritableTaskCache(config), std::move(fetched), {});
    apply_task_journal(WritableTaskCache(config));
  };
  fetch("early", ahead);  // its node's clock was wrong as well
  clock.set(kStart);
  // The stored cutoff is now 30 days ahead. Were it used, no task that starts before then would be
  // fetched, so it has to count as unknown.
  EXPECT_EQ(read_task_cache_state(config).cutoff("r1", "node1"), std::nullopt);
  fetch("now", kStart - 10);
  EXPECT_EQ(read_task_cache_state(config).cutoff("r1", "node1"), kStart - 10);
  // The second round sees what the first rotation left: "early" must survive the removal of the
  // archives from ahead, and rotating again must change nothing.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(list().size(), 2u);
    EXPECT_FALSE(rotate_task_archives(WritableTaskCache(config), kStart));
    const auto archives = list_archive_files(config.directory);
    EXPECT_EQ(archives.size(), 7u);
    EXPECT_EQ(archives.front().starttime, kStart);
  }
}

TEST_F(TaskCache, SeesTheEndOfWhatIsStartedAfterANodesClockWasSetBack) {
  const sys::StoppedClock clock(kStart);
  FetchedTasks fetched;
  for (const auto* node : {"a", "b"}) fetched.add("r1", node, {task(node, kStart - 10, kStart - 5)});
  fetched.add("r2", "localhost", {task("c", kStart - 10, kStart - 5)});
  // The cutoff must follow the start time inside the UPID, not the item's starttime, which is
  // kStart here. The second UPID names the node "host", though its remote was fetched as
  // "localhost", and must hold that cutoff back all the same.
  for (const auto& started : {fmt::format("r1!UPID:a:00000001:00000001:{:08X}:t::u:", kStart - 90),
                              fmt::format("r2!UPID:host:00000001:00000001:00000001:{:08X}:t::u:", kStart - 7200)})
    add_tracked_task_to_cache(WritableTaskCache(config), {zek::RemoteUpid::parse(started), kStart, {}, {}});
  add_tasks_to_cache(WritableTaskCache(config), std::move(fetched), {});  // this began before they were started
  const State state = read_task_cache_state(config);
  EXPECT_EQ(state.cutoff("r1", "a"), kStart - 90);
  // Node b has no followed task, so its cutoff stays at the start of its newest ended one.
  EXPECT_EQ(state.cutoff("r1", "b"), kStart - 10);
  EXPECT_EQ(state.cutoff("r2", "localhost"), kStart - 7200);
}

// Random tasks on simulated nodes, while every step of the console may die at any moment.
class Life {
 public:
  Life(TaskCacheConfig config, unsigned seed) : config_(std::move(config)), random_(seed) {}

  void live(int steps) {
    for (int i = 0; i < steps && !::testing::Test::HasFailure(); ++i) {
      // A step takes about 2,700 seconds on average, so 150 steps cover between four and five days
      // and rotation comes due several times.
      now_ += pick(pick(4) ? 600 : 20'000);
      clock_.set(now_);
      for (int started = pick(4); started > 0; --started) start_task();
      const int what = pick(10);
      if (what < 6)
        refresh();
      else if (what < 8)
        step([&](const WritableTaskCache& cache) { apply_task_journal(cache); });
      else
        step([&](const WritableTaskCache& cache) { rotate_task_archives(cache, now_); });
      check();
    }
  }

 private:
  struct RemoteTask {
    TaskCacheItem item;  // as it will be in the end
    std::string node;
    // Differs from the item's endtime if the node's clock is ahead. Only this one decides whether
    // the task has ended.
    std::int64_t end;  // by our own clock
    // Set once the cache has shown the end or a completed fetch must have brought it. It is never
    // reset.
    bool must_be_listed = false;
  };

  int pick(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }

  // Returns whether the step was completed: some run in a process that is killed on its way.
  template <class F>
  bool step(F f) {
    if (pick(3)) {
      f(WritableTaskCache(config_));
      return true;
    }
    const pid_t child = sys::start_process([&] { f(WritableTaskCache(config_)); });
    const int status = sys::kill_process_after(std::chrono::microseconds(pick(3000)), child);
    EXPECT_FALSE(WIFEXITED(status) && WEXITSTATUS(status) != 0);
    // False means only that the process was killed. It may have finished its writes before, so
    // callers must not conclude that nothing has changed.
    return WIFEXITED(status);
  }

  void start_task() {
    const std::int64_t length = pick(5) ? pick(300) : pick(2 * kDay);
    const std::int64_t start = now_ + (pick(20) ? 0 : pick(3 * kDay));  // its node's clock may be ahead
    const int node = pick(4);
    TaskCacheItem item = task(fmt::format("t{}", tasks_.size()), start, start + length);
    item.upid.remote = node < 2 ? "r1" : "r2";
    const TaskCacheItem running{item.upid, item.starttime, {}, {}};
    // Recorded before the step below: even a killed step may leave the task among the tracked
    // ones, and refresh() looks those up with at().
    tasks_.emplace(item.upid, RemoteTask{item, fmt::format("node{}", node), now_ + length});
    if (pick(2)) step([&](const WritableTaskCache& cache) { add_tracked_task_to_cache(cache, running); });
  }

  void refresh() {
    const State state = read_task_cache_state(config_);
    std::set<zek::RemoteUpid> settled;
    // Settled even if the node doesn't answer this time. The cutoff then has to stay early enough
    // for a later fetch to bring the end.
    for (const auto& upid : state.tracked_tasks)
      if (tasks_.at(upid).end <= now_) settled.insert(upid);
    FetchedTasks fetched;
    std::set<std::string> asked;
    for (int node = 0; node < 4; ++node) {
      if (pick(5) == 0) continue;  // it doesn't answer
      const std::string name = fmt::format("node{}", node), remote = node < 2 ? "r1" : "r2";
      const std::int64_t since = state.cutoff(remote, name).value_or(now_ - 7 * kDay);
      std::vector<TaskCacheItem> listed;
      for (const auto& [upid, known] : tasks_) {
        if (known.node != name || known.item.starttime < since) continue;
        listed.push_back(known.end <= now_ ? known.item : TaskCacheItem{upid, known.item.starttime, {}, {}});
      }
      // A node's order must not matter to add().
      std::ranges::shuffle(listed, random_);
      fetched.add(remote, name, std::move(listed));
      asked.insert(name);
    }
    if (!step([&](const WritableTaskCache& cache) { add_tasks_to_cache(cache, fetched, settled); })) return;
    // Includes tasks from before the cutoff, which were not listed this time: a cutoff may only
    // pass a task whose end is already in the cache.
    for (auto& [upid, known] : tasks_)
      if (known.end <= now_ && asked.contains(known.node)) known.must_be_listed = true;
  }

  void check() {
    const ReadableTaskCache cache(config_);
    // Tasks from before the oldest archive may have been dropped with theirs, so their absence is
    // no loss. There must be at least one archive.
    const std::int64_t oldest = list_archive_files(config_.directory).back().starttime;
    std::map<zek::RemoteUpid, TaskCacheItem> listed;
    TaskArchiveIterator iterator(cache, false);
    while (auto item = iterator.next()) EXPECT_TRUE(listed.emplace(item->upid, *item).second) << "twice: " << now_;
    for (auto& [upid, known] : tasks_) {
      const auto found = listed.find(upid);
      const bool ended = found != listed.end() && found->second.endtime;
      if (ended) known.must_be_listed = true;  // what was seen once stays
      if (known.item.starttime >= oldest && known.must_be_listed)
        EXPECT_TRUE(ended) << upid.to_string() << " is lost at " << now_;
    }
  }

  const TaskCacheConfig config_;
  std::mt19937 random_;
  std::int64_t now_ = kStart;
  sys::StoppedClock clock_{kStart};
  std::map<zek::RemoteUpid, RemoteTask> tasks_;
};

TEST_F(TaskCache, KeepsEveryEndedTaskOnce) {
  // Room for about 40 tasks of some 120 bytes, so that fetches also run into the early merge.
  config.journal_size_limit = 5000;
  for (unsigned seed = 0; seed < 4 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    for (const auto& entry : fs::directory_iterator(config.directory)) fs::remove(entry);
    // check() needs an archive from the first step on.
    create_initial_archives(WritableTaskCache(config), kStart);
    Life(config, seed).live(150);
  }
}

}  // namespace
}  // namespace server::remote_tasks
