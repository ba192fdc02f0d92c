/*
 * Checks the logger from outside, by what arrives at its outputs. Console cases run in a forked
 * child whose standard error the parent collects and compares as text. Journal cases open the sink
 * directly and read its datagrams from a socket bound in a temporary folder, which stands in for
 * the real journal.
 */
#include "logging/log.hpp"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "logging/complaints.hpp"
#include "logging/outputs.hpp"
#include "text/error.hpp"

namespace logging {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Takes the place of a worker task's log and keeps the messages as they were passed, without their
// levels.
struct Lines : TaskLog {
  void write(Level, std::string_view message) override { messages.emplace_back(message); }
  std::vector<std::string> messages;
};

// A logger can't be taken back, so each case runs in a process of its own and reports what it wrote to standard error.
std::string in_process(const std::function<void()>& body) {
  int ends[2];
  if (pipe(ends) != 0) throw Error("no pipe");
  pid_t child = fork();
  if (child == 0) {
    dup2(ends[1], STDERR_FILENO);
    body();
    // _exit() flushes nothing, so what stdio still holds has to be written first.
    std::fflush(stderr);
    // Leaves without running exit handlers, including the one of install_logger(), so the output
    // holds just what the body caused. It also keeps the child from going on with the other tests.
    _exit(0);
  }
  // While the parent held this end open too, read() below would never see the end of the output.
  close(ends[1]);
  std::string output;
  char buffer[4096];
  for (ssize_t size; (size = read(ends[0], buffer, sizeof(buffer))) > 0;) output.append(buffer, size);
  close(ends[0]);
  return output;
}

TEST(Log, LevelComesFromTheEnvironment) {
  // What level info lets through, which is also the default when the variable is unset.
  constexpr const char* kInfo = "error: 1\nwarn: 2\ninfo: 3\n";
  struct {
    const char* value;
    std::string expected;
  } cases[] = {{nullptr, kInfo},
               {"", "error: 1\n"},
               {"off", ""},
               {"Warn", "error: 1\nwarn: 2\n"},
               {"+4", std::string(kInfo) + "debug: 4\n"},
               {"DEBUG", std::string(kInfo) + "debug: 4\n"},
               {"5", std::string(kInfo) + "debug: 4\ntrace: 5\n"}};
  auto log_all = [](const char* value) {
    return in_process([&] {
      // The expected texts have no colour codes.
      setenv("NO_COLOR", "1", 1);
      // A null value leaves the variable unset, which differs from "": unset means info, empty
      // means errors only.
      if (value) setenv("LEVEL", value, 1);
      install_logger("LEVEL", Output::kConsole);
      error("{}", 1);
      warn("{}", 2);
      info("3");
      debug("{}", "4");
      trace("{}", 5);
    });
  };
  for (const auto& [value, expected] : cases) EXPECT_EQ(log_all(value), expected) << (value ? value : "unset");
  // An unknown word, the first number past the range and a negative one: each is complained about,
  // then info applies.
  for (const char* wrong : {"verbose", "6", "-1"})
    EXPECT_THAT(log_all(wrong), AllOf(StartsWith("env variable LEVEL found, but parsing failed: "), EndsWith(kInfo)));
}

TEST(Log, ManyComplaintsAreOneLine) {
  const auto complain = [](int count) {
    return in_process([=] {
      setenv("NO_COLOR", "1", 1);
      install_logger("LEVEL", Output::kConsole);
      // Logs in its destructor, at the end of this body and thus before the child exits.
      Complaints complaints(Level::kError);
      for (int i = 1; i <= count; ++i) complaints.add([&] { return fmt::format("bad {}", i); });
    });
  };
  EXPECT_EQ(complain(0), "");
  EXPECT_EQ(complain(1), "error: bad 1\n");
  EXPECT_EQ(complain(3), "error: bad 1 (and 2 more like this)\n");
}

TEST(Log, WorkerTasksHaveTheirOwnLog) {
  auto log_inside_and_outside = [](Output output) {
    return in_process([&] {
      setenv("NO_COLOR", "1", 1);
      // No socket exists at this path, so the journal case falls back to the console but still
      // doesn't hear tasks.
      install_logger("LEVEL", output, "/nowhere");
      EXPECT_THROW(install_logger("LEVEL", output), Error);
      auto task = std::make_shared<Lines>();
      current_task_log = task.get();
      info("inside");
      error("failed\nbadly");
      // Beyond the default level, so it must reach neither the task nor the output.
      debug("off");
      current_task_log = nullptr;
      info("outside");
      // Printed to standard error, so that it spoils the text which the parent compares.
      if (task->messages != std::vector<std::string>{"inside", "failed\nbadly"}) fmt::print(stderr, "wrong task log");
    });
  };
  // The error appears in both outputs, with its line break escaped here but kept in the task's
  // log. "inside" shows up only where the console was asked for.
  EXPECT_EQ(log_inside_and_outside(Output::kJournal),
            "Unable to open syslog: No such file or directory (os error 2)\nerror: failed\\nbadly\ninfo: outside\n");
  EXPECT_EQ(log_inside_and_outside(Output::kConsole), "info: inside\nerror: failed\\nbadly\ninfo: outside\n");
}

TEST(Log, NobodyDrownsOutTheOthers) {
  const std::string output = in_process([] {
    setenv("NO_COLOR", "1", 1);
    install_logger("LEVEL", Output::kConsole);
    const std::string guest = "guest";
    Lines task;
    current_party = &guest;
    // The first round logs inside a task, where no limit applies; the second outside, where the
    // last 100 of 400 are dropped.
    for (TaskLog* log : {static_cast<TaskLog*>(&task), static_cast<TaskLog*>(nullptr)}) {
      current_task_log = log;
      for (int i = 0; i < 400; ++i) info("his");
    }
    // From here on nothing counts for the guest, whose quota is used up.
    current_party = nullptr;
    info("another's");
    begin_minute();
  });
  // The two extra lines are the one of another party and the report of what was left out.
  EXPECT_EQ(std::ranges::count(output, '\n'), 400 + 300 + 2);
  EXPECT_THAT(output, EndsWith("info: another's\nerror: 100 more lines of guest were left out\n"));
}

// The members depend on each other in this order: the path lies in the folder. The process id
// keeps parallel runs apart.
struct JournalSocket {
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / fmt::format("journal-{}", getpid());
  const std::string path = folder / "socket";
  const int socket = ::socket(AF_UNIX, SOCK_DGRAM, 0);

  JournalSocket() {
    std::filesystem::create_directory(folder);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    // Copies no terminator; the zeroed sun_path provides it.
    path.copy(address.sun_path, path.size());
    EXPECT_EQ(bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
  }
  ~JournalSocket() {
    close(socket);
    std::filesystem::remove_all(folder);
  }

  // Blocks until a datagram comes and returns that one entry, cut off beyond 10,000 bytes.
  std::string next() const {
    std::string entry(10'000, 0);
    entry.resize(recv(socket, entry.data(), entry.size(), 0));
    return entry;
  }
};

TEST(Log, JournalGetsFieldsAndLargeEntriesAsFile) {
  const JournalSocket journal;
  auto sink = open_journal(journal.path.c_str());
  sink->write(Level::kWarn, "quorvex_x::y", "two\nlines");
  const std::string entry = journal.next();
  EXPECT_THAT(entry, StartsWith("PRIORITY=4\nSYSLOG_IDENTIFIER=logging-test\nTARGET=quorvex_x::y\n"));
  // The message has 9 bytes, hence \x09 and seven zeros as a little-endian 64-bit length. The size
  // 26 is 8 + 8 + 9 + 1, given explicitly because a C string would end at the first zero.
  EXPECT_THAT(entry, EndsWith(std::string("MESSAGE\n\x09\0\0\0\0\0\0\0two\nlines\n", 26)));

  // Too large for one datagram, so the sink has to pass a file descriptor instead.
  sink->write(Level::kInfo, "x", std::string(4'000'000, 'a'));
  char control[CMSG_SPACE(sizeof(int))];
  msghdr message{.msg_control = control, .msg_controllen = sizeof(control)};
  // The datagram itself is empty; the descriptor travels in the control data.
  ASSERT_EQ(recvmsg(journal.socket, &message, 0), 0);
  int file;
  std::memcpy(&file, CMSG_DATA(CMSG_FIRSTHDR(&message)), sizeof(file));
  // Larger than the message alone, since the file holds the other fields too.
  EXPECT_GT(lseek(file, 0, SEEK_END), 4'000'000);
  close(file);
}

TEST(Log, NobodyWaitsForAJournalThatHangs) {
  const JournalSocket journal;
  auto sink = open_journal(journal.path.c_str());
  // At a little over 1,000 bytes an entry, these make more than 5 MB, which exceeds the 4 MiB that
  // may wait in the sink. So some must be lost.
  constexpr int kLines = 5000;
  // Nobody reads yet: if write() waited for the journal, the test would hang here. Each message is
  // its own number, padded with zeros to 1,000 digits.
  for (int i = 0; i < kLines; ++i) sink->write(Level::kInfo, "x", fmt::format("{:01000}", i));

  int arrived = 0, lost = 0;
  while (lost == 0) {
    const std::string entry = journal.next();
    // Skips "MESSAGE", its line break and the 8 bytes of length: 7 + 1 + 8 = 16.
    const std::string_view message = std::string_view(entry).substr(entry.find("MESSAGE") + 16);
    // The report of the losses comes after all that waited and begins with their number. Before
    // it, the lines must arrive in order and without a gap.
    if (message.contains("were lost"))
      lost = std::atoi(message.data());
    else
      EXPECT_EQ(std::atoi(message.data()), arrived++);
  }
  EXPECT_GT(arrived, 3000);
  // No line may vanish uncounted.
  EXPECT_EQ(arrived + lost, kLines);
}

// Covers the library prefix, a nested server folder, repeated "../" and a program's main file.
TEST(Log, ModulesAreNamedAfterSourceFiles) {
  EXPECT_EQ(module_of("./lib/rest-server/connection.cpp"), "quorvex_rest_server::connection");
  EXPECT_EQ(module_of("./server/api/nodes/certificates.cpp"), "server::api::nodes::certificates");
  EXPECT_EQ(module_of("../../server/location_cache.cpp"), "server::location_cache");
  EXPECT_EQ(module_of("./server/bin/zek-apid.cpp"), "zek_apid");
}

}  // namespace
}  // namespace logging
