/*
 * Runs small real programs, mostly through `sh`, and compares their output, exit status or error
 * text. The cases cover plain results, time and size limits, line by line delivery, the passing of
 * descriptors and an end that can't be learned. Several scripts would sleep for a minute or run on
 * forever, so the tests also depend on programs being ended early.
 */
#include "sys/command.hpp"

#include <fcntl.h>
#include <gmock/gmock.h>

#include "sys/fd.hpp"
#include "sys/testing.hpp"
#include "text/testing.hpp"

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::MatchesRegex;

namespace sys {
namespace {

TEST(Commands, ReturnTheirOutputOrSayWhatWentWrong) {
  // Gives the output on success and the error message otherwise, so one comparison covers both.
  auto run = [](std::vector<std::string> arguments, std::string input = "", std::function<bool(int)> accepts = {}) {
    std::string output;
    std::string error = outcome([&] { output = run_command({std::move(arguments), std::move(input), {}, accepts}); });
    return error == "no error" ? output : error;
  };
  std::string large(1'000'000, 'x');
  EXPECT_EQ(run({"cat"}, large), large);
  // "a; b" arrives as one argument; only the script before it is shell code.
  EXPECT_EQ(run({"sh", "-c", "echo $0", "a; b"}), "a; b\n");
  EXPECT_EQ(run({"sh", "-c", "echo bad >&2; exit 2"}),
            R"(command "sh" "-c" "echo bad >&2; exit 2" failed - status code: 2 - bad
)");
  EXPECT_EQ(run({"sh", "-c", "exit 1"}), R"(command "sh" "-c" "exit 1" failed - status code: 1 - no error message)");
  EXPECT_EQ(run({"sh", "-c", "echo ok; exit 1"}, "", [](int code) { return code == 1; }), "ok\n");
  EXPECT_EQ(run({"sh", "-c", "kill -9 $$"}), R"(command "sh" "-c" "kill -9 $$" failed - terminated by signal)");
  EXPECT_EQ(run({"/no/such"}), R"(failed to execute "/no/such" - No such file or directory (os error 2))");
  // `true` exits without reading its megabyte of input, which must be no failure.
  EXPECT_EQ(run({"true"}, large), "");
  // The background `sleep` still holds the output open, yet the call returns when the shell ends.
  EXPECT_EQ(run({"sh", "-c", "sleep 5 & echo started"}), "started\n");
  setenv("NOTIFY_SOCKET", "/of/the/daemon", 1);
  // NOTIFY_SOCKET is set in this process but expands to nothing in the program, while HOME has the
  // given value.
  EXPECT_EQ(run_command({.arguments = {"sh", "-c", "echo $HOME$NOTIFY_SOCKET"}, .environment = {"HOME=/there"}}),
            "/there\n");
  unsetenv("NOTIFY_SOCKET");
}

TEST(Commands, EndAtTheirLimitsWithAllThatTheyStarted) {
  int ends[2];  // its reading end tells when nobody holds the writing one any more
  ASSERT_EQ(pipe(ends), 0);
  Fd alive(ends[0]), held(ends[1]);
  // The first script is silent, so the wait itself has to run out; the second writes all the time,
  // so the limit must also be noticed between pieces of output.
  for (const char* script : {"sleep 60 & sleep 60", "while :; do echo y; done & wait"})
    EXPECT_THAT(outcome([&] { execute({.arguments = {"sh", "-c", script}, .time_limit = 100ms}); }),
                MatchesRegex("command .* failed - no end within 100ms"));
  EXPECT_THAT(outcome([] { execute({.arguments = {"yes"}, .size_limit = 100'000}); }),
              HasSubstr("output of more than 100000 bytes"));
  held.reset();
  char byte;
  EXPECT_EQ(read(alive.get(), &byte, 1), 0);
}

// "a\r\n\nb" gives "a|" and "|", while "b" waits for "c" to become "bc|". The error line "d!"
// makes `is_given_up` say yes, and the unfinished "e" is handed over only at the end.
TEST(Commands, HandTheirLinesOverAsTheyCome) {
  std::string lines;
  const auto started = std::chrono::steady_clock::now();
  const CommandOutput output = execute(
      {.arguments = {"sh", "-c", "printf 'a\\r\\n\\nb' ; sleep 0.1; echo c; printf e; echo d >&2; exec sleep 60"},
       .each_line = [&](std::string_view line, bool is_error) { lines.append(line) += is_error ? '!' : '|'; },
       .is_given_up = [&] { return lines.contains('d'); }});
  EXPECT_EQ(lines, "a||bc|d!e|");
  EXPECT_EQ(output.output + output.errors, "");
  EXPECT_TRUE(WIFSIGNALED(output.wait_status));
  // Well below the 60 seconds of `sleep`: the program was ended and did not finish by itself.
  EXPECT_LT(std::chrono::steady_clock::now() - started, 30s);
}

TEST(Commands, PassADescriptorOnAndNoOther) {
  int ends[2];
  ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
  const Fd reading(ends[0]);
  const auto writing = std::make_shared<Fd>(ends[1]);
  run_command({.arguments = {"sh", "-c", "echo passed >&3"}, .passed = writing});
  EXPECT_FALSE(*writing);
  char text[10] = {};
  // "passed" and its newline are 7 bytes. The next read gives 0 because no writing end is left,
  // neither here nor in the program.
  EXPECT_EQ(read(reading.get(), text, sizeof text), 7);
  EXPECT_EQ(read(reading.get(), text, sizeof text), 0);

  // `dup` clears close-on-exec, so this descriptor would reach the program if nothing else kept it
  // back.
  const Fd inheritable(dup(reading.get()));
  const std::string seen = fmt::format("/proc/self/fd/{}", inheritable.get());
  EXPECT_NE(execute({.arguments = {"test", "-e", seen}}).wait_status, 0);
}

// Ignoring SIGCHLD affects a whole process, so it happens in a child. The kernel then discards the
// status of `false`, and the child exits with 0 only if `run_command` threw.
TEST(Commands, AreNoSuccessWhereTheirEndIsUnknown) {
  pid_t child = start_process([] {
    signal(SIGCHLD, SIG_IGN);
    _exit(outcome([] { run_command({.arguments = {"false"}}); }) == "no error");
  });
  EXPECT_EQ(wait_for_process(child), 0);
}

}  // namespace
}  // namespace sys
