/*
 * Runs real tasks on the async loops and checks what they leave in their logs and in the task
 * lists, also after aborts, dead processes, damaged lists and rotation. The fixture shares one
 * directory among its tests, as the library can be initialized only once per process, and removes
 * the lists before each of them. Coroutines do the work that needs a loop; the tests run them to
 * their end and then compare the lists. The last test needs no lists and works on a single log.
 */
#include "daemon/worker_task.hpp"

#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/wait.h>

#include "daemon/task_control.hpp"
#include "daemon/task_list.hpp"
#include "daemon/task_log.hpp"
#include "logging/log.hpp"
#include "sys/blocking.hpp"
#include "sys/read.hpp"
#include "sys/time.hpp"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

namespace daemons {
namespace {

namespace fs = std::filesystem;

// Set up at the first call and removed when the process exits. The process number in the name
// keeps test runs at the same time apart.
const fs::path& base() {
  static const struct Base {
    fs::path path = fs::temp_directory_path() / fmt::format("worker-task-test-{}", getpid());
    Base() {
      logging::install_logger("WORKER_TASK_TEST_LOG", logging::Output::kConsole);
      init_worker_tasks(path, {});
    }
    ~Base() { fs::remove_all(path); }
  } own;
  return own.path;
}

// Nobody else waits for the loops here.

std::vector<std::string> list(bool active_only) {
  const sys::MayBlock on_a_loop;
  std::vector<std::string> entries;
  TaskListIterator tasks(active_only);
  // An entry becomes its type and its end, such as "c OK", or "abort running" as long as it has no
  // state.
  while (auto entry = tasks.next())
    entries.push_back(entry->upid.worker_type + " " + (entry->state ? entry->state->text() : "running"));
  return entries;
}

class WorkerTaskTest : public testing::Test {
 protected:
  // Logs stay, which does no harm: each task has a file of its own.
  void SetUp() override {
    for (const char* name : {"active", "archive", "archive.1", "archive.2.zst", "index"})
      fs::remove(base() / "tasks" / name);
  }
};

// Starting a task blocks on the lists, so it must not happen on the loop itself. The lambda has
// its own copies of type and body.
Async<identity::Upid> start(std::string type, TaskBody body) {
  co_return co_await async::blocking(
      [type, body] { return spawn_worker_task({.worker_type = type, .worker_id = {}, .auth_id = "root@pam"}, body); });
}
std::string log_of(const identity::Upid& upid) {
  const sys::MayBlock on_a_loop;
  std::string text = sys::read_file(upid_log_path(upid));
  std::string without_times;
  // Drops the time before each message: 25 characters with a numeric offset and 2 for ": ". Lines
  // that begin with a blank continue a message and have no time. The text has to end with a
  // newline, as logs do; otherwise npos + 1 would lead back to 0.
  for (std::size_t line = 0; line < text.size(); line = text.find('\n', line) + 1)
    without_times += text.substr(line + (text[line] == ' ' ? 0 : 27),
                                 text.find('\n', line) + 1 - line - (text[line] == ' ' ? 0 : 27));
  return without_times;
}

// The first message tries to pass for the end of the task. The second comes from a blocking thread
// and must reach the same log; with the error after it that makes two warnings.
Async<void> warn_and_succeed(std::shared_ptr<const WorkerTask>) {
  logging::info("first\n2030-01-01T00:00:00Z: TASK OK");
  co_await async::blocking([] { logging::warn("second"); });
  logging::error("third");
}
// The warning must not show in the end state, because an error beats it. The newline in the inner
// error must become a blank.
Async<void> warn_and_fail(std::shared_ptr<const WorkerTask>) {
  logging::warn("careful");
  try {
    throw Error("no route\nto host");
  } catch (...) {
    throw with_context("unable to connect");
  }
  // Never reached, but without it this would not be a coroutine.
  co_return;
}
Async<void> log_nothing(std::shared_ptr<const WorkerTask>) { co_return; }

Async<void> run_three() {
  auto a = co_await start("a", warn_and_succeed);
  co_await wait_for_end(a);
  auto b = co_await start("b", warn_and_fail);
  co_await wait_for_end(b);
  auto c = co_await start("c", log_nothing);
  co_await wait_for_end(c);
  // The blank before the false end state is the mark of a continued line.
  EXPECT_EQ(log_of(a), "first\n 2030-01-01T00:00:00Z: TASK OK\nsecond\nthird\nTASK WARNINGS: 2\n");
  EXPECT_EQ(log_of(b), "careful\nTASK ERROR: unable to connect: no route to host\n");
  EXPECT_EQ(log_of(c), "TASK OK\n");
}
TEST_F(WorkerTaskTest, LogAndListsShowHowTasksEnd) {
  async::run(run_three());
  EXPECT_THAT(list(false),
              testing::UnorderedElementsAre("a WARNINGS: 2", "b unable to connect: no route to host", "c OK"));
  EXPECT_THAT(list(true), ElementsAre());
}

// All of them rewrite the same lists; an update that overwrote another would leave fewer than 30
// entries.
Async<void> run_many() {
  for (const auto& task : co_await async::on_all(std::vector<std::string>(30, "many"),
                                                 [](const std::string& type) { return start(type, log_nothing); }))
    co_await wait_for_end(task.value());
}
TEST_F(WorkerTaskTest, NoneIsLostWhereManyStartAtOnce) {
  async::run(run_many());
  EXPECT_THAT(list(false), testing::SizeIs(30));
}

TEST_F(WorkerTaskTest, EndsWhereItsErrorCannotBePrinted) {
  // Each write to /dev/full fails for lack of space, so the complaint about the failed task can't
  // be printed. The copy of the old descriptor brings standard error back afterwards.
  const sys::Fd errors(dup(STDERR_FILENO)), full(open("/dev/full", O_WRONLY | O_CLOEXEC));
  dup2(full.get(), STDERR_FILENO);
  // With the time limit, a task that never ends fails the test instead of blocking it.
  async::run(
      []() -> Async<void> { co_await async::with_time_limit(5s, wait_for_end(co_await start("b", warn_and_fail))); }());
  dup2(errors.get(), STDERR_FILENO);
  EXPECT_THAT(list(false), ElementsAre("b unable to connect: no route to host"));
}

// Returns normally once it is asked to stop, which is why the task is listed as "abort OK" and not
// with an error.
Async<void> until_aborted(std::shared_ptr<const WorkerTask> task) { co_await task->abort_requested.wait(); }

// Sends the commands through the control socket of this very process: the status before and after,
// an abort and requests that must be refused.
Async<void> run_and_abort() {
  CommandSocket socket(getgid());
  register_worker_task_commands(socket);
  async::Latch end;
  std::move(socket).spawn(end);

  auto upid = co_await start("abort", until_aborted);
  EXPECT_THAT(list(true), ElementsAre("abort running"));
  EXPECT_TRUE(co_await query_worker_task_status(upid));

  // Another process's task with the same number is another task.
  auto other = upid;
  // Tasks are looked up by their whole identifier, so one second more is enough for another task.
  other.starttime += 1;
  EXPECT_FALSE(is_running_task(other));
  other.pid = getppid();
  abort_local_worker(other);
  // Gives an abort that hit the wrong task the time to end it before the check.
  co_await async::sleep(5ms);
  EXPECT_TRUE(is_running_task(upid));

  // Not awaited, so the wait below is what shows that the request arrived.
  send_worker_abort(upid);
  co_await async::with_time_limit(5s, wait_for_end(upid));
  EXPECT_FALSE(co_await query_worker_task_status(upid));

  // Gives the message of the refusal, or "accepted", which none of the comparisons below expects.
  auto refused = [&](JsonValue args) -> Async<std::string> {
    try {
      co_await send_control_command(getpid(), "worker-task-status", std::move(args));
    } catch (const Error& error) {
      co_return error.message();
    }
    co_return "accepted";
  };
  EXPECT_EQ(co_await refused(JsonValue::object()), "no upid in args\n");
  EXPECT_EQ(co_await refused({{"upid", 5}}), "unable to parse upid\n");
  // Well formed, but `other` has the number of the parent process by now.
  EXPECT_EQ(co_await refused({{"upid", other.to_string()}}), "upid does not belong to this process\n");
}
TEST_F(WorkerTaskTest, AbortAndStatusGoThroughTheControlSocket) {
  async::run(run_and_abort());
  EXPECT_THAT(list(false), ElementsAre("abort OK"));
}

// Tasks of a process that died, a list from older times and lines that nobody can read.
TEST_F(WorkerTaskTest, ListsSurviveDeadProcessesAndBadLines) {
  pid_t child = fork();
  // _exit() runs no destructors of static objects; with exit() the child would remove the
  // directory that the parent still uses.
  if (child == 0) _exit(0);
  auto dead = identity::create_upid("dead", {}, "root@pam");
  dead.pid = child;
  // Until it is waited for, a child that has ended still counts as a process, and its number would
  // not be free.
  waitpid(child, nullptr, 0);
  auto log = upid_log_path(dead);
  fs::create_directories(log.parent_path());
  // There is no "TASK " line, so the end is unknown and its time is that of this message.
  std::ofstream(log) << "2026-12-21T15:04:05+01:00: working\n";
  auto old = identity::create_upid("old", {}, "root@pam").to_string();
  // Two unreadable lines, a task without an end whose process is gone, and one with the time of
  // its end (hexadecimal, 1600000000) but no state.
  std::ofstream(base() / "tasks/active") << "\xFF\xFE\nUPID:nonsense\n"
                                         << dead.to_string() << '\n'
                                         << old << " 5F5E1000\n";
  // The same task with its state: it must be listed once, and with this state.
  std::ofstream(base() / "tasks/index") << old << " 5F5E1000 ERROR: disk full\n";
  // Has no newline at its end. An entry appended right behind it would be unreadable, and the list
  // below would lack a task.
  std::ofstream(base() / "tasks/archive") << "UPID:cut off by a power fail";
  EXPECT_THAT(list(false), ElementsAre("dead unknown", "old disk full"));
  // The prefix is gone, since "disk full" can't be taken for another state.
  EXPECT_THAT(sys::read_file(base() / "tasks/archive"), HasSubstr(old + " 5F5E1000 disk full\n"));
  // 15:04:05+01:00 is 14:04:05 in UTC, 3600 less than the 1797865445 of the test for task logs.
  EXPECT_THAT(sys::read_file(base() / "tasks/archive"), HasSubstr(fmt::format(" {:08X} unknown\n", 1797861845)));
  EXPECT_FALSE(fs::exists(base() / "tasks/index"));

  // Nor does it take a list that can be written.
  fs::remove(base() / "tasks/archive");
  // A directory can't be opened for writing, so the ended task can't be archived. It must still be
  // listed, and not as running.
  fs::create_directory(base() / "tasks/archive");
  std::ofstream(base() / "tasks/active") << dead.to_string() << '\n';
  EXPECT_THAT(list(false), ElementsAre("dead unknown"));
  EXPECT_THAT(list(true), ElementsAre());
}

TEST_F(WorkerTaskTest, RotationKeepsTheHistoryAndCleanUpRemovesOldLogs) {
  auto entry = [](std::int64_t endtime) {
    auto upid = identity::create_upid("t", {}, "root@pam");
    return format_task_list_line({upid, upid.to_string(), TaskState{.kind = TaskState::kOk, .endtime = endtime}});
  };
  auto now = sys::epoch_i64();
  // Stands first in the archive though its time is the latest, so the first line doesn't tell how
  // far back the archive goes.
  const std::int64_t while_the_clock_was_ahead = now + 30 * 86400;
  std::ofstream(base() / "tasks/archive") << entry(while_the_clock_was_ahead) << entry(now - 1000) << entry(now - 500);
  EXPECT_FALSE(rotate_task_log_archive(1 << 20, true, 20, {}));
  // Three entries are far below 1 MiB but above 10 bytes, so only this call rotates. The history
  // must then still be found in the older generation.
  EXPECT_TRUE(rotate_task_log_archive(10, true, 20, {}));
  EXPECT_THAT(list(false), ElementsAre("t OK", "t OK", "t OK"));
  std::ofstream(base() / "tasks/archive.2.zst") << "damaged";
  EXPECT_THAT(list(false), ElementsAre("t OK", "t OK", "t OK"));
  fs::remove(base() / "tasks/archive.2.zst");

  fs::path directory = base() / "tasks/7F";
  fs::create_directories(directory);
  // The oldest entry ended 1000 seconds ago: a log of 900 seconds is kept, one of 1100 goes.
  // Measured by the entry from the future, both would go.
  for (int age : {900, 1100}) {
    std::ofstream(directory / std::to_string(age)) << "x";
    fs::last_write_time(directory / std::to_string(age), fs::file_time_type::clock::now() - std::chrono::seconds(age));
  }
  cleanup_old_task_logs(true);
  EXPECT_TRUE(fs::exists(directory / "900"));
  EXPECT_FALSE(fs::exists(directory / "1100"));
}

TEST(TaskLog, EndStateIsFoundBehindLongMessages) {
  auto path = fs::temp_directory_path() / fmt::format("task-log-{}", getpid());
  struct Case {
    std::string content, state;
    std::int64_t endtime;
  };
  const std::string time = "2026-12-21T15:04:05Z";
  const std::int64_t at = 1797865445;
  // Each case is read with 5 as the start of the task, so an end time of 5 means that no line gave
  // one. The 9000 letters are more than the part that is read, which therefore begins in the
  // middle of a line.
  for (const auto& [content, state, endtime] : std::vector<Case>{
           {time + ": TASK OK\n\n\n", "OK", at},
           {time + ": TASK ERROR: x y\n", "x y", at},
           {time + ": TASK ERROR: OK\n", "ERROR: OK", at},  // which reads back as an error
           {time + ": TASK WARNINGS: 7\n", "WARNINGS: 7", at},
           {time + ": TASK WARNINGS: x\n", "unknown", 5},
           {time + ": TASK OK\n" + time + ": more\n", "unknown", at},
           {time + ": TASK OK\n" + time + ": TASK \n", "OK", at},
           {std::string(9000, 'x') + "\n" + time + ": TASK OK\n indented\n\xFF\n", "OK", at},
           {"", "unknown", 5},
       }) {
    std::ofstream(path) << content;
    auto found = read_end_state(path, 5);
    EXPECT_EQ(found.text(), state) << content;
    EXPECT_EQ(found.endtime, endtime) << content;
  }

  // The cases left a file here, and a new log refuses a path that exists.
  fs::remove(path);
  TaskLogFile log(path, {});
  EXPECT_THROW(TaskLogFile(path, {}), Error);
  // The 20000 letters are cut to 4096, which leaves the whole last line within the part that is
  // read.
  log.write_end(0, std::make_exception_ptr(Error(std::string(20'000, 'e') + "\n")));
  // Must not reach the file: as the last line with a time it would turn the error into "unknown".
  log.write(logging::Level::kInfo, "too late");
  EXPECT_EQ(read_end_state(path, 5).message.size(), 4096u);
  fs::remove(path);
}

}  // namespace
}  // namespace daemons
