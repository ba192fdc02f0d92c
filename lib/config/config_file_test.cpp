/*
 * Tests for ConfigFile, Change and CachedFile, run on real files in a temporary directory. The
 * fixture hands out files that share one lock file, and the tests change them through
 * digest-checked edits, through commits over several files and from several processes at once.
 * Between the steps they read the files back and count the directory's entries, so a lost change
 * and a leftover file both show. The CachedFile tests stop the clock or race threads to see when a
 * file is read again.
 */
#include "config/config_file.hpp"

#include <atomic>
#include <fstream>
#include <gtest/gtest.h>
#include <list>
#include <thread>

#include "config/cached_file.hpp"
#include "config/change.hpp"
#include "section-config/remote_sample.hpp"
#include "sys/testing.hpp"

namespace config {
namespace {

using Remotes = section_config::SectionConfigData<sample::Remote>;

// The record needs its one node: a remote with an empty list can't be read back, so prepare()
// would refuse it.
sample::Remote remote(std::string id) {
  return {.id = std::move(id), .nodes = {{{"node", {}}}}, .authid = "root@pam", .token = "-"};
}

// ConfigFile keeps bare `const char*` paths, so the strings must stay where they are. A std::list
// never moves its elements, whereas a growing vector would move short strings together with their
// characters. directory_ comes before lock_path_, which is built from it.
class ConfigFiles : public testing::Test {
 protected:
  ConfigFile<Remotes> file(const std::string& name) {
    paths_.push_back(directory_ / name);
    return {paths_.back().c_str(), lock_path_.c_str(), sections<sample::kRemotes>, user_preset, user_preset};
  }
  static sys::CreateOptions user_preset() { return {.mode = 0600}; }

  // Counts the lock file and any temporary file left behind, too.
  std::size_t file_count() {
    return std::distance(std::filesystem::directory_iterator(directory_), std::filesystem::directory_iterator());
  }

  const sys::TemporaryDirectory directory_;

 private:
  const std::string lock_path_ = directory_ / ".lock";
  std::list<std::string> paths_;
};

TEST_F(ConfigFiles, AreEditedByThoseWhoKnowTheirContent) {
  auto remotes = file("remotes.cfg");
  auto [empty, first] = remotes.read();
  EXPECT_TRUE(empty.empty());
  // The SHA-256 of an empty text, since the file doesn't exist yet.
  EXPECT_EQ(first, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
  auto add = [](std::string id) { return [id](Remotes& all) { all.insert(id, remote(id)); }; };
  remotes.edit(first, add("one"));
  // `first` went stale with the edit before, so check_digest() throws before "two" is inserted.
  // Without a digest, as in the next line, there is nothing to compare and the edit goes through.
  EXPECT_THROW(remotes.edit(first, add("two")), Error);
  remotes.edit(std::nullopt, add("three"));
  EXPECT_THROW(remotes.edit(std::nullopt, add("no good id")), Error);
  // No line is written for an empty list, and the file could not be read without one.
  EXPECT_THROW(remotes.edit(std::nullopt, [](Remotes& all) { all.find("one")->nodes.clear(); }), Error);
  // "one" and "three" remain. The failed edits threw before replace(), so they left neither a
  // change nor a temporary file.
  EXPECT_EQ(remotes.read().value.size(), 2u);
  EXPECT_EQ(file_count(), 2u);  // with the lock
  // This byte can't occur in UTF-8. It is written past edit(), which would have refused it.
  std::ofstream(remotes.path) << "\xFF";
  EXPECT_THROW(remotes.read(), Error);
}

TEST_F(ConfigFiles, ThatBelongTogetherChangeTogether) {
  const auto first = file("first.cfg"), second = file("second.cfg"), third = file("third.cfg");
  const auto save = [&](const std::string& id, std::string other_id, auto&& before_commit) {
    Change change;
    change.edit(first).insert(id, remote(id));
    change.edit(second).insert(other_id, remote(other_id));
    // Asking for a file again gives the value already being edited, with its insertion.
    EXPECT_EQ(change.edit(first).size(), change.edit(second).size());
    // Taken into the change but left empty, so the commit creates no file for it.
    change.edit(third);
    before_commit(change);
    change.commit();
  };
  save("one", "two", [](Change& change) { change.check(); });
  EXPECT_TRUE(first.read().value.find("one") && second.read().value.find("two"));
  // The id "!" is refused, and then "three" must not get into the first file either.
  EXPECT_THROW(save("three", "!", [](Change&) {}), Error);
  EXPECT_EQ(first.read().value.size(), 1u);
  EXPECT_EQ(file_count(), 3u);  // with the lock, and without the file that stays empty

  // The second file is in place already when the first one can't be.
  const auto obstruct = [&](Change&) {
    // A directory in the file's place makes the replacement fail, because a file can't be renamed
    // over a directory.
    std::filesystem::remove(first.path);
    std::filesystem::create_directory(first.path);
  };
  EXPECT_THROW(save("three", "four", obstruct), Error);
  // The commit put the old content back: "two" without "four".
  EXPECT_EQ(second.read().value.size(), 1u);
  std::filesystem::remove(first.path);
  std::filesystem::remove(second.path);
  EXPECT_THROW(save("three", "four", obstruct), Error);
  // This time there was no old file, so undoing the change means removing the new one.
  EXPECT_FALSE(std::filesystem::exists(second.path));
}

TEST_F(ConfigFiles, LoseNothingBetweenProcesses) {
  auto remotes = file("remotes.cfg");
  constexpr int kProcesses = 4, kEdits = 25;
  std::vector<pid_t> children;
  for (int process = 0; process < kProcesses; ++process)
    children.push_back(sys::start_process([&] {
      for (int i = 0; i < kEdits; ++i) {
        std::string id = fmt::format("remote-{}-{}", process, i);
        // Reading and replacing happen under one lock. Otherwise two processes could start from
        // the same text and the later one would drop the other's remote. No digest is given, as
        // the others change the file all the time.
        remotes.edit(std::nullopt, [&](Remotes& all) { all.insert(id, remote(id)); });
      }
    }));
  for (pid_t child : children) EXPECT_EQ(sys::wait_for_process(child), 0);
  EXPECT_EQ(remotes.read().value.size(), kProcesses * kEdits);
}

// A replacement may have the inode, the size and the time of the file before it.
TEST_F(ConfigFiles, AreReadAgainWhereAChangeMayNotShow) {
  const std::string path = directory_ / "cached";
  CachedFile<std::string> cache;
  auto get = [&] { return *cache.get(path.c_str(), [&] { return read_text(path.c_str()); }); };
  auto write = [&](std::string_view text, std::filesystem::file_time_type time) {
    std::ofstream(path) << text;
    last_write_time(std::filesystem::path(path), time);
  };
  const std::chrono::sys_seconds now(std::chrono::seconds(1'800'000'000));
  const auto just_now = std::chrono::file_clock::from_sys(now);
  // With the time stopped, a file written at `just_now` has exactly the age zero, however slowly
  // the test runs.
  const sys::StoppedClock clock(static_cast<double>(now.time_since_epoch().count()));
  EXPECT_EQ(get(), "");
  write("a", just_now);
  EXPECT_EQ(get(), "a");
  write("b", just_now);
  EXPECT_EQ(get(), "b");
  // Nor does it happen to a file that was left alone for a while, or since the clock was set back.
  for (const auto& time : {just_now - std::chrono::hours(1), just_now + std::chrono::hours(1)}) {
    write("c", time);
    EXPECT_EQ(get(), "c");
    write("d", time);
    // The same inode, size and time as for "c", and a time an hour away from the clock: the cached
    // value stays.
    EXPECT_EQ(get(), "c");
  }
}

TEST(CachedFile, IsReadOnceForAllWhoWait) {
  CachedFile<int> cache;
  std::atomic<int> reads = 0;
  const auto read = [&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // A second read would return 2 and fail the expectation of the thread that gets it.
    return ++reads;
  };
  // Declared last, so the threads are joined before the cache and the counter that they use are
  // destroyed.
  std::vector<std::jthread> readers(8);
  for (auto& reader : readers) reader = std::jthread([&] { EXPECT_EQ(*cache.get("/usr/bin/env", read), 1); });
}

}  // namespace
}  // namespace config
