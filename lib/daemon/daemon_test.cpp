/*
 * Tests the control socket within this process, and the life of a whole service in another one.
 * For the latter, DaemonTest starts this same test program again with a filter that picks the
 * disabled test, which runs a tiny daemon. The two share a directory, passed through the
 * environment, that holds the daemon's address, its pid file, its task lists and the notification
 * socket. The test plays the service manager: it reads the notifications in order, sends signals,
 * and connects as a client to learn which process answers.
 */
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "daemon/command_socket.hpp"
#include "daemon/notify.hpp"
#include "daemon/pid_file.hpp"
#include "daemon/server.hpp"
#include "daemon/state.hpp"
#include "daemon/worker_task.hpp"
#include "logging/log.hpp"
#include "sys/fd.hpp"
#include "sys/read.hpp"
#include "sys/testing.hpp"
#include "text/testing.hpp"

using namespace std::chrono_literals;
using testing::ContainsRegex;
using testing::StartsWith;

namespace daemons {
namespace {

// Returns the error's message. If the work succeeds, the text shows its answer, so a failed
// comparison says what came instead.
std::string failure(Async<JsonValue> work) {
  return outcome([&] { return "no error: " + async::run(std::move(work)).dump(); });
}

// One line from a client of any kind to this process's socket.
Async<std::string> talk(std::string lines) {
  // The calls in here block, while the server that must answer them runs in this same process.
  co_return co_await async::blocking([lines] {
    sys::Fd client(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    auto name = fmt::format("/run/quorvex-backup/control-{}.sock", getpid());
    // Written from the second byte on: the first stays NUL, which makes the name abstract.
    name.copy(address.sun_path + 1, name.size());
    // The length has to stop right after the name. In an abstract address every byte counts, so
    // trailing zeros would make it another name.
    EXPECT_EQ(
        connect(client.get(), reinterpret_cast<sockaddr*>(&address), offsetof(sockaddr_un, sun_path) + 1 + name.size()),
        0);
    EXPECT_EQ(send(client.get(), lines.data(), lines.size(), 0), ssize_t(lines.size()));
    // The server answers what it has received and then closes, which lets the recv() below return
    // with all the answers at once.
    shutdown(client.get(), SHUT_WR);
    std::string answer(65536, '\0');
    answer.resize(recv(client.get(), answer.data(), answer.size(), MSG_WAITALL));
    return answer;
  });
}

struct Commands {
  async::Latch end;

  Commands() {
    // The test connects with its own group, so it is let in.
    CommandSocket socket(getgid());
    socket.register_command("echo", [](const JsonValue* args) { return args ? *args : JsonValue("none"); });
    socket.register_command("fail", [](const JsonValue*) -> JsonValue { throw Error("no\nluck"); });
    // The name is already taken, so the null handler is never called.
    EXPECT_THROW(socket.register_command("echo", nullptr), Error);
    std::move(socket).spawn(end);
  }
};

Async<void> answer_each_line() {
  Commands commands;
  EXPECT_EQ(co_await talk(R"({"command":"echo","args":null}
 {"command":"echo"}
{"command":"fail","args":1}

[]
{"args":1}
{"command":5}
{"command":"Echo"}
{"command":"echo","args":{"a":[1,"\u00e4"]}})"),
            "OK: null\nOK: \"none\"\nERROR: no luck\n"
            "ERROR: EOF while parsing a value at line 2 column 0\n"
            "ERROR: unable to parse parameters (expected json object)\n"
            "ERROR: no command\nERROR: unable to parse command\nERROR: got unknown command 'Echo'\n"
            "OK: {\"a\":[1,\"\u00e4\"]}\n");
  // Text that isn't UTF-8 closes the connection without any answer.
  EXPECT_EQ(co_await talk("\xFF\n"), "");
}
TEST(ControlSocket, AnswersEachLine) { async::run(answer_each_line()); }

// Asks once while the socket is served and once after its end. A command that fails throws at the
// first request, so the rest is not reached.
Async<JsonValue> ask(std::string command, std::optional<JsonValue> args) {
  Commands commands;
  auto answer = co_await send_control_command(getpid(), std::move(command), std::move(args));
  commands.end.set();
  // Time for the server to notice the latch and close its listener.
  co_await async::sleep(20ms);
  co_return co_await send_control_command(getpid(), "echo");
}
TEST(ControlSocket, ClientReturnsTheAnswerOrTheError) {
  // The line feed inside the message became a blank on the server's side; the one at the end
  // belongs to the reply line.
  EXPECT_EQ(failure(ask("fail", {})), "no luck\n");
  // The server reads blocks of 8192 bytes, so a request of 100,000 needs at least 13 of them. The
  // error is that of the second request, which shows that the first one succeeded.
  EXPECT_EQ(failure(ask("echo", JsonValue(std::string(100'000, 'x')))),
            "control socket connect failed - Connection refused (os error 111)");  // after the end
  EXPECT_EQ(failure(send_control_command(getppid(), "echo")),
            "control socket connect failed - Connection refused (os error 111)");
}

// A service manager that keeps what it is told and answers every barrier.
class Manager {
 public:
  explicit Manager(const std::string& path) : socket_(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    path.copy(address.sun_path, path.size());
    EXPECT_EQ(bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // Set in this process, so that the daemon started afterwards inherits it.
    setenv("NOTIFY_SOCKET", path.c_str(), 1);
  }
  ~Manager() { unsetenv("NOTIFY_SOCKET"); }

  // Waits until a message comes and returns it, skipping barriers.
  std::string next() {
    while (true) {
      char text[256], control[CMSG_SPACE(sizeof(int))];
      iovec data{text, sizeof text};
      msghdr message{.msg_iov = &data, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
      auto length = recvmsg(socket_.get(), &message, MSG_CMSG_CLOEXEC);
      if (length < 0) return "nothing";
      // A barrier passes a descriptor along, and its sender waits until that is closed. The
      // temporary Fd closes it at once.
      if (auto* passed = CMSG_FIRSTHDR(&message)) sys::Fd(*reinterpret_cast<int*>(CMSG_DATA(passed)));
      if (std::string received(text, length); received != "BARRIER=1") return received;
    }
  }

 private:
  sys::Fd socket_;
};

// The daemon under test: answers every connection with a blank at once and its process id after a while.
Async<void> answer_client(int client) {
  // Takes over the descriptor. It closes when the coroutine ends, and that ends the client's last
  // read.
  sys::Fd socket(client);
  [[maybe_unused]] auto greeted = write(client, " ", 1);
  // Keeps the connection open for a while, so a signal can arrive between the greeting and the
  // answer.
  co_await async::sleep(20ms);
  auto text = std::to_string(getpid());
  [[maybe_unused]] auto written = write(client, text.data(), text.size());
}
Async<void> answer_clients(int listener) {
  sys::Fd socket(listener);
  std::vector<std::unique_ptr<async::Latch>> clients;
  while (!is_shutdown_requested()) {
    co_await async::race(async::readable(listener), shutdown_latch().wait());
    // Nothing is accepted once the shutdown has been requested, even if a client is waiting. Its
    // connection stays in the listener's queue.
    int client = is_shutdown_requested() ? -1 : accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    // A task for each client, so the pause in one answer doesn't delay the next.
    if (client >= 0) spawn_internal_task(answer_client(client));
  }
}
// Outlasts the shutdown request by 100 ms, so the old process still has work when a reload has
// begun.
Async<void> work_over_the_reload(std::shared_ptr<const WorkerTask>) {
  co_await shutdown_latch().wait();
  co_await async::sleep(100ms);
  logging::info("still here");
}
Async<void> run_test_daemon(std::string directory) {
  catch_signals(last_worker_latch());
  init_worker_tasks(directory, {});
  co_await async::blocking(
      [] { spawn_worker_task({.worker_type = "test", .worker_id = {}, .auth_id = "root@pam"}, work_over_the_reload); });
  auto listen = [directory] {
    // Port 0 lets the kernel choose a free port, so the actual address has to be asked for and
    // written down for the test.
    int listener = listen_on_port(0);
    sockaddr_storage address;
    socklen_t length = sizeof address;
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    // The raw bytes of the address and no more: call() takes the file's size for the length of the
    // address.
    std::ofstream(directory + "/address").write(reinterpret_cast<char*>(&address), length);
    return listener;
  };
  co_await run_service({listen, answer_clients, directory + "/pid", "serving"});
}
// Runs as a program of its own, which it must be to execute itself again.
TEST(DISABLED_TestDaemon, Run) {
  logging::install_logger("DAEMON_TEST_LOG", logging::Output::kConsole);
  try {
    async::run(run_test_daemon(std::getenv("TEST_DAEMON_DIRECTORY")));
    // Leaves before the test framework can report or choose an exit status, as wait_for_end()
    // looks for 0 or 1.
    std::exit(0);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Error: %s\n", error.what());
    std::exit(1);
  }
}

class DaemonTest : public testing::Test {
 protected:
  std::string directory = std::filesystem::temp_directory_path() / fmt::format("daemon-test-{}", getpid());
  std::string pid_file = directory + "/pid";
  std::unique_ptr<Manager> manager;
  pid_t started = 0;
  // Lets a test hold back its signal until the client has its greeting.
  std::atomic<bool> accepted = false;  // a connection, or it failed

  void SetUp() override {
    std::filesystem::create_directory(directory);
    // Must come before the fork, because the daemon needs both the bound socket and the variable.
    manager = std::make_unique<Manager>(directory + "/notify");
    setenv("TEST_DAEMON_DIRECTORY", directory.c_str(), 1);
    std::string program = std::filesystem::read_symlink("/proc/self/exe");
    prctl(PR_SET_CHILD_SUBREAPER, 1);  // to see the end of the processes that take over, too
    started = fork();
    if (started == 0) {
      execl(program.c_str(), program.c_str(), "--gtest_filter=*TestDaemon.Run", "--gtest_also_run_disabled_tests",
            nullptr);
      // Reached if the program could not be executed. The child must not go on as a second copy of
      // the test run.
      _exit(127);
    }
  }
  void TearDown() override { std::filesystem::remove_all(directory); }

  // The exit status, or the negative number of the signal that ended the process, such as -9 for
  // SIGKILL. A process that took over can be waited for once its own parent has ended and it has
  // passed to this one.
  static int wait_for_end(pid_t process) {
    int status = 0;
    waitpid(process, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
  }

  // The process that answered.
  pid_t call() {
    // Gives -1 if the connection is refused and -2 if it closes without a process id, so both
    // count as lost.
    sockaddr_storage address{};
    auto size = std::filesystem::file_size(directory + "/address");
    std::ifstream(directory + "/address").read(reinterpret_cast<char*>(&address), size);
    sys::Fd client(socket(address.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
    char text[32] = {};
    bool connected = connect(client.get(), reinterpret_cast<sockaddr*>(&address), size) == 0;
    // The blank that the daemon sends first: from here on the connection is known to be accepted.
    if (connected) recv(client.get(), text, 1, 0);
    // Set after a failure, too, or a test that waits for it would hang.
    accepted = true;
    accepted.notify_all();
    if (!connected) return -1;
    return recv(client.get(), text, sizeof text - 1, MSG_WAITALL) > 0 ? std::atoi(text) : -2;
  }
};

TEST_F(DaemonTest, ReloadLosesNoConnection) {
  EXPECT_EQ(manager->next(), "READY=1");
  EXPECT_EQ(call(), started);

  // Declared before the clients, whose threads use them until they are joined.
  std::atomic<bool> stop = false;
  std::atomic<int> lost = 0, answered = 0;
  std::vector<std::jthread> clients;
  for (int i = 0; i < 8; ++i)
    clients.emplace_back([&] {
      while (!stop) ++(call() > 0 ? answered : lost);
    });
  std::this_thread::sleep_for(100ms);
  // Asks for the reload while the eight clients keep connecting.
  kill(started, SIGHUP);
  EXPECT_EQ(manager->next(), "RELOADING=1");
  auto main_process = manager->next();
  EXPECT_EQ(manager->next(), "READY=1");
  pid_t next = read_pid_file(pid_file);
  EXPECT_EQ(main_process, fmt::format("MAINPID={}", next));
  // The old process ends by itself, after its clients and its task are done.
  EXPECT_EQ(wait_for_end(started), 0);
  std::this_thread::sleep_for(100ms);
  // Has to come before clear(), which joins the threads and would otherwise wait forever. After
  // that the counters are final.
  stop = true;
  clients.clear();
  EXPECT_EQ(lost, 0);
  // A call takes at least 20 ms, so eight clients could get about 80 answers in the two pauses of
  // 100 ms. The low bound leaves room for a slow machine.
  EXPECT_GT(answered, 10);
  EXPECT_EQ(call(), next);
  // The old process ended its task and listed it; the new one has a task of its own.
  EXPECT_THAT(sys::read_file(directory + "/tasks/archive"), ContainsRegex("^UPID:[^ ]* [0-9A-F]{8} OK\n$"));
  // The second field is the process id in eight hexadecimal digits: 4660 is written as 00001234.
  EXPECT_THAT(sys::read_file(directory + "/tasks/active"),
              ContainsRegex(fmt::format("^UPID:[^:]*:{:08X}:[^ ]*\n$", next)));

  kill(next, SIGINT);
  EXPECT_EQ(wait_for_end(next), 0);
  // With the last process gone, nobody listens at the address.
  EXPECT_EQ(call(), -1);
}

TEST_F(DaemonTest, FailedReloadFinishesItsWorkAndFails) {
  EXPECT_EQ(manager->next(), "READY=1");
  std::filesystem::remove(pid_file);
  std::filesystem::create_directory(pid_file);  // can't be replaced by a file
  std::jthread client([&] { EXPECT_EQ(call(), started); });
  // Without this the signal could come before the client's connection is accepted, and it would
  // not count as work to finish.
  accepted.wait(false);
  kill(started, SIGHUP);
  EXPECT_EQ(manager->next(), "RELOADING=1");
  EXPECT_EQ(manager->next(), "STATUS=error during reload");
  // The reload can't write the pid file, so the old process answers its client and then reports
  // the failure through its exit status.
  EXPECT_EQ(wait_for_end(started), 1);
}

TEST_F(DaemonTest, AStopDuringAReloadCounts) {
  EXPECT_EQ(manager->next(), "READY=1");
  kill(started, SIGHUP);
  EXPECT_EQ(manager->next(), "RELOADING=1");
  EXPECT_THAT(manager->next(), StartsWith("MAINPID="));
  EXPECT_EQ(manager->next(), "READY=1");
  // The new process is ready, but the old one is still held up by its task, so the signal arrives
  // in time to be noticed.
  kill(started, SIGINT);
  EXPECT_EQ(wait_for_end(started), 0);
  // Nobody signalled this process directly. It stops because the old one was told to.
  EXPECT_EQ(wait_for_end(read_pid_file(pid_file)), 0);
  EXPECT_EQ(call(), -1);
}

TEST_F(DaemonTest, InterruptEndsItAfterItsWork) {
  EXPECT_EQ(manager->next(), "READY=1");
  std::jthread client([&] { EXPECT_EQ(call(), started); });
  // The client now has its greeting but not yet the process id, so the daemon is interrupted in
  // the middle of an answer.
  accepted.wait(false);
  kill(started, SIGINT);
  EXPECT_EQ(wait_for_end(started), 0);
}

TEST(PidFile, SaysWhatIsWrong) {
  const sys::TemporaryDirectory directory;
  const auto path = directory / "pid";
  auto read = [&] { return outcome([&] { return std::to_string(read_pid_file(path)); }); };
  EXPECT_EQ(read(), fmt::format("unable to read \"{}\" - No such file or directory (os error 2)", path.string()));
  // Blanks and line feeds around the number are ignored. The stream is a temporary, so the text is
  // in the file before it is read.
  std::ofstream(path) << " 42\n";
  EXPECT_EQ(read(), "42");
  std::ofstream(path) << "x";
  EXPECT_EQ(read(), "could not parse pid - invalid digit found in string");
}

}  // namespace
}  // namespace daemons
