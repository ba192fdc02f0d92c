// Files, locks and logs, with real processes where several of them meet.
#include "sys/file.hpp"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include "sys/directory.hpp"
#include "sys/lock.hpp"
#include "sys/log_file.hpp"
#include "sys/read.hpp"
#include "sys/rotation.hpp"
#include "sys/testing.hpp"
#include "text/error.hpp"
#include "text/testing.hpp"
#include "text/utf8.hpp"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

// The library calls these in place of the system's own.
static std::string calls;
// Being defined in the program itself, it is found before the one of the C library. The raw system
// call then does the real work, so the files behave as usual while `calls` records the order.
extern "C" int fsync(int fd) {
  calls += "fsync ";
  return static_cast<int>(syscall(SYS_fsync, fd));
}
// renameat2 with no flags is a plain rename. rename_no_replace() makes that call directly and so
// leaves no trace in `calls`.
extern "C" int rename(const char* from, const char* to) noexcept {
  calls += "rename ";
  return static_cast<int>(syscall(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0));
}

namespace sys {
namespace {

namespace fs = std::filesystem;

class Files : public testing::Test {
 protected:
  std::vector<std::string> names() const {
    std::vector<std::string> found;
    for (const auto& entry : fs::directory_iterator(directory_)) found.push_back(entry.path().filename());
    return found;
  }
  void write(const std::string& name, std::string_view text) {
    replace_file_atomically(directory_ / name, text, {}, false);
  }

  const TemporaryDirectory directory_;
};

// 07777 cuts the file type off st_mode. A missing file gives 0, which matches none of the modes
// expected here.
mode_t mode_of(const fs::path& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
}

TEST_F(Files, AreReplacedWholeWithModeAndOwner) {
  fs::path file = directory_ / "remotes.cfg";
  calls.clear();
  replace_file_atomically(file, "old", {.mode = 0600}, true);
  EXPECT_EQ(calls, "fsync rename ") << "a power failure would leave an empty file";
  replace_file_atomically(file, "", {}, false);
  EXPECT_EQ(read_file(file), "");
  // The second write gave no mode: the default applies, and the old 0600 isn't carried over.
  EXPECT_EQ(mode_of(file), 0644u);
  EXPECT_THAT(names(), ElementsAre("remotes.cfg"));
  EXPECT_THAT(outcome([&] { replace_file_atomically(directory_ / "no" / "a.cfg", "", {}, false); }),
              MatchesRegex("mkstemp \".*/no/a.tmp_XXXXXX\" failed: ENOENT: No such file or directory"));
  EXPECT_EQ(read_file_if_exists(directory_ / "no"), std::nullopt);
  fs::create_symlink("nowhere", directory_ / "link");
  // Opening the link says ENOENT, yet its name is taken, so creating says EEXIST. The two
  // alternate until attempt 10 gives up with the error of the opening.
  EXPECT_THAT(outcome([&] { open_or_create_file(directory_ / "link", {}); }),
              MatchesRegex("open \".*/link\" failed - ENOENT: No such file or directory"));
}

TEST_F(Files, TakeANameOnlyWhileItIsFree) {
  write("a", "a");
  write("b", "b");
  EXPECT_EQ(rename_no_replace(directory_ / "a", directory_ / "b"), EEXIST);
  EXPECT_EQ(read_file(directory_ / "b"), "b");
  EXPECT_THAT(names(), UnorderedElementsAre("a", "b"));
  EXPECT_EQ(rename_no_replace(directory_ / "a", directory_ / "c"), 0);
  EXPECT_THAT(names(), UnorderedElementsAre("b", "c"));
  // The explicit length keeps the NUL in the name. Without the check for it the file would be
  // moved to "d".
  EXPECT_EQ(rename_no_replace(directory_ / "b", directory_ / std::string("d\0e", 3)), EINVAL);
}

TEST_F(Files, SurviveAWriterThatIsKilled) {
  fs::path file = directory_ / "state";
  std::string old_text(300'000, 'a'), new_text(300'000, 'b');
  for (int round = 0; round < 20; ++round) {
    replace_file_atomically(file, old_text, {}, false);
    pid_t writer = start_process([&] {
      while (true) replace_file_atomically(file, new_text, {}, false);
    });
    // The delay grows from 0 to 19 * 97 = 1843 microseconds, so the kill meets the writer at
    // different points of its loop.
    kill_process_after(std::chrono::microseconds(round * 97), writer);
    std::string found = read_file(file);
    EXPECT_TRUE(found == old_text || found == new_text) << found.size();
  }
}

TEST_F(Files, OfKilledWritersAreRemovedButNotThoseStillWritten) {
  fs::create_directory(directory_ / "access");
  const TemporaryFile written(directory_ / "access" / "new.cfg", {});
  pid_t killed = start_process([&] {
    TemporaryFile file(directory_ / "access" / "shadow.json", {});
    file.write("secret", true);
    // _Exit() skips the destructor, so the file stays, while the end of the process gives up its
    // lock: just what a killed writer leaves.
    std::_Exit(0);
  });
  wait_for_process(killed);
  write("notes.tmp_x", "not one of them");
  write("notes.tmp_a1b2c3", "secret");
  const Fd seen(open((directory_ / "notes.tmp_a1b2c3").c_str(), O_RDONLY | O_CLOEXEC));
  flock(seen.get(), LOCK_SH);  // as another daemon does that can't remove it
  remove_abandoned_files(directory_);
  EXPECT_THAT(names(), UnorderedElementsAre("access", "notes.tmp_x"));
  // Of the two temporary files made there only the one locked by `written` is left; that of the
  // ended process is gone.
  EXPECT_EQ(std::distance(fs::directory_iterator(directory_ / "access"), {}), 1);
  EXPECT_TRUE(fs::exists(written.path()));
}

TEST_F(Files, AreNotReachedByRootThroughLinksOfOthers) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  fs::create_directories(directory_ / "theirs");
  fs::create_directories(directory_ / "secret" / "below");
  write("secret/key", "key");
  fs::create_directory_symlink(directory_ / "secret", directory_ / "theirs" / "directory");
  fs::create_symlink(directory_ / "secret" / "key", directory_ / "theirs" / "file");
  EXPECT_EQ(read_file(directory_ / "theirs" / "directory" / "key"), "key");  // all links are root's own
  // The links themselves stay as they were: what makes them refused is that their directory now
  // belongs to somebody else.
  ASSERT_EQ(chown((directory_ / "theirs").c_str(), 33, 33), 0);
  EXPECT_THAT(outcome([&] { read_file(directory_ / "theirs" / "file"); }), HasSubstr("os error 40"));
  ASSERT_EQ(mkfifo((directory_ / "theirs" / "pipe").c_str(), 0666), 0);
  EXPECT_THAT(outcome([&] { read_file(directory_ / "theirs" / "pipe"); }), HasSubstr("is no ordinary file"));
  // Here the link is a directory on the way and not the last name, so GuardedPath throws in its
  // walk, before replace_file_atomically() or open_or_create_file() makes anything.
  const fs::path link = directory_ / "theirs" / "directory";
  EXPECT_NE(outcome([&] { read_file(link / "key"); }), "no error");
  EXPECT_NE(outcome([&] { replace_file_atomically(link / "key", "changed", {}, false); }), "no error");
  EXPECT_NE(outcome([&] { open_or_create_file(link / "new", {}); }), "no error");
  EXPECT_NE(outcome([&] { create_path(link / "new"); }), "no error");
  EXPECT_NE(outcome([&] { create_directory_checked(link, {.mode = 0711}, false); }), "no error");
  // Nothing behind the link may have changed: 0711 would show here, and "new" would be a third
  // entry beside "key" and "below".
  EXPECT_EQ(mode_of(directory_ / "secret"), 0755u);
  EXPECT_EQ(std::distance(fs::directory_iterator(directory_ / "secret"), {}), 2);
  EXPECT_EQ(read_file(directory_ / "secret" / "key"), "key");
}

TEST_F(Files, AreCreatedOnceAndChangedUnderALock) {
  constexpr int kProcesses = 4, kRounds = 200;
  std::vector<pid_t> children;
  for (int i = 0; i < kProcesses; ++i)
    children.push_back(start_process([&] {
      for (int round = 0; round < kRounds; ++round) {
        // The lock has a file of its own because write() puts a new file in the place of "count";
        // a lock on that one would stay with the old file.
        auto lock = open_file_locked(directory_ / ".count.lock", 10s, LockKind::kExclusive, {.mode = 0600});
        int count = std::stoi(read_file_if_exists(directory_ / "count").value_or("0"));
        write("count", std::to_string(count + 1));
      }
    }));
  for (pid_t child : children) EXPECT_EQ(wait_for_process(child), 0);
  // 4 * 200 = 800; two processes that read the same number would lose a step.
  EXPECT_EQ(read_file(directory_ / "count"), std::to_string(kProcesses * kRounds));
  EXPECT_THAT(names(), UnorderedElementsAre(".count.lock", "count"));
}

TEST_F(Files, LocksGiveUpInTime) {
  auto held = open_file_locked(directory_ / "lock", 0s, LockKind::kShared, {});
  auto shared = open_file_locked(directory_ / "lock", 0s, LockKind::kShared, {});
  auto started = std::chrono::steady_clock::now();
  // The first try doesn't wait and fails with EAGAIN. Then the alarm signal ends the blocked call
  // after 100 ms, hence the interrupted system call in the message.
  EXPECT_THAT(outcome([&] { open_file_locked(directory_ / "lock", 100ms, LockKind::kExclusive, {}); }),
              MatchesRegex("Unable to acquire lock \".*/lock\" - Interrupted system call \\(os error 4\\)"));
  EXPECT_GE(std::chrono::steady_clock::now() - started, 100ms);
  // With 0 the time is up after the first try, so its own error comes out: 11 is EAGAIN.
  EXPECT_THAT(outcome([&] { open_file_locked(directory_ / "lock", 0s, LockKind::kExclusive, {}); }),
              HasSubstr("os error 11"));
  std::thread release([&] {
    std::this_thread::sleep_for(20ms);
    held.reset();
    shared.reset();
  });
  EXPECT_EQ(outcome([&] { open_file_locked(directory_ / "lock", 10s, LockKind::kExclusive, {}); }), "no error");
  release.join();
}

// Eight readers that overlap hardly ever leave the lock free. The waiting writer holds the gate of
// lock_file_with_timeout(), so new readers stop there and those inside leave after some 5 ms. At
// the end the jthreads are stopped and joined by their destructors.
TEST_F(Files, ManyReadersKeepNoWriterOut) {
  std::vector<std::jthread> readers;
  for (int i = 0; i < 8; ++i)
    readers.emplace_back([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        const auto lock = open_file_locked(directory_ / "lock", 10s, LockKind::kShared, {});
        std::this_thread::sleep_for(5ms);
      }
    });
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(outcome([&] { open_file_locked(directory_ / "lock", 3s, LockKind::kExclusive, {}); }), "no error");
}

TEST_F(Files, DirectoriesAreCreatedAndChecked) {
  EXPECT_TRUE(create_path(directory_ / "a" / "b", {.mode = 0700}, {.mode = 0750}));
  EXPECT_FALSE(create_path(directory_ / "a" / "b", {}, {.mode = 0700}));
  EXPECT_EQ(mode_of(directory_ / "a"), 0700u);
  EXPECT_EQ(mode_of(directory_ / "a" / "b"), 0750u);
  EXPECT_THAT(outcome([&] { create_directory_checked(directory_ / "a", {.mode = 0755}, true); }),
              MatchesRegex("bad permissions on \".*/a\" \\(0o700 != 0o755\\)"));
  EXPECT_THAT(outcome([&] { create_directory_checked(directory_ / "a", {.mode = 0755, .owner = 12345}, false); }),
              MatchesRegex("bad owner on \".*/a\" \\(.* != 12345\\)"));
  create_directory_checked(directory_ / "a", {.mode = 0755}, false);
  EXPECT_EQ(mode_of(directory_ / "a"), 0755u);

  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  // The user id set next has to be able to create "b" here, so that only giving it to root fails.
  fs::permissions(directory_, fs::perms::all);
  ASSERT_EQ(seteuid(65534), 0);
  const std::string failure = outcome([&] { create_directory_checked(directory_ / "b", {.owner = 0}, true); });
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_THAT(failure, MatchesRegex("unable to create directory \".*/b\" - EPERM.*"));
  EXPECT_EQ(names(), std::vector<std::string>{"a"}) << "a half-made directory stayed";
}

TEST_F(Files, LogLinesOfSeveralProcessesSurviveRotations) {
  // A writer that hasn't reopened yet goes on appending to the file that was moved, so the lines
  // are counted over the whole set.
  LogRotate set{.base = directory_ / "access.log", .compress = false};
  constexpr int kWriters = 3, kLines = 2000;
  std::vector<pid_t> children;
  for (int i = 0; i < kWriters; ++i)
    children.push_back(start_process([&, i] {
      LogFileWriter log(set.base, {}, false);
      for (int line = 0; line < kLines; ++line) {
        // The line break in the text must come out as a backslash and an "n", or "forged" would
        // begin a line of its own.
        log.write_line(fmt::format("{} {}\nforged", i, line));
        if (line % 100 == 0) log.reopen();
      }
    }));
  for (int round = 0; round < 10; ++round) {
    std::this_thread::sleep_for(2ms);
    rotate_log_files(set, 0);
  }
  for (pid_t child : children) EXPECT_EQ(wait_for_process(child), 0);
  const LogFileWriter first(set.base, {}, false);  // a set without its first file counts as empty
  std::size_t lines = 0;
  for (const fs::path& name : rotated_file_names(set)) {
    std::string content = read_rotated_file(name);
    for (std::string_view line : text::split_lines(content)) {
      EXPECT_THAT(std::string(line), MatchesRegex("[0-9] [0-9]+\\\\nforged"));
      ++lines;
    }
  }
  // 3 * 2000 = 6000: a lost line lowers the sum, and one mixed with another fails the pattern
  // above.
  EXPECT_EQ(lines, static_cast<std::size_t>(kWriters * kLines));
}

TEST_F(Files, RotationMovesCompressesAndTrims) {
  LogRotate set{.base = directory_ / "log", .max_files = 3};
  for (std::string text : {"one", "two", "three", "four"}) {
    write("log", text);
    // The limit is one byte below the size, such as 2 for "one", so each file is just large enough
    // to be moved.
    EXPECT_TRUE(rotate_log_files(set, text.size() - 1));
  }
  // Of the three places the first is that of "log" itself, so two old files remain, and "one" and
  // "two" are gone.
  EXPECT_THAT(names(), UnorderedElementsAre("log.1", "log.2.zst"));
  EXPECT_EQ(read_rotated_file(directory_ / "log.1"), "four");
  EXPECT_EQ(read_rotated_file(directory_ / "log.2.zst"), "three");
  EXPECT_FALSE(rotate_log_files(set, 0));
  write("log", "12345");
  // Five bytes with a limit of 5 stay where they are: a file has to be larger.
  EXPECT_FALSE(rotate_log_files(set, 5));

  fs::create_directory(directory_ / "log.1.zst");  // keeps the compressed file from its place, as a full disk would
  EXPECT_THROW(rotate_log_files(set, 0), Error);
  EXPECT_THAT(names(), UnorderedElementsAre("log", "log.1", "log.1.zst", "log.2.zst"));
}

}  // namespace
}  // namespace sys
