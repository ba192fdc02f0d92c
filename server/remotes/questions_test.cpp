/*
 * Gives `Questions` calls of known length and outcome, and checks who counts as silent afterwards
 * and how long the asker was held up. Most of it goes through `ask`, which gives up at a deadline.
 * The last test uses `begin` and waits for the end itself, so that `close` alone decides about
 * silence.
 */
#include "server/remotes/questions.hpp"

#include <gtest/gtest.h>

#include "client/client_error.hpp"

using namespace std::chrono_literals;
using client::ClientError;
using server::Questions;
using Clock = std::chrono::steady_clock;

namespace {

Async<int> answer_after(std::chrono::milliseconds time, std::exception_ptr error = {}) {
  co_await async::sleep(time);
  if (error) std::rethrow_exception(error);
  co_return 1;
}

// A list without time: whether there is an answer, and after how many tenths of a second.
Async<std::string> ask(Questions& questions, std::chrono::milliseconds time) {
  const auto start = Clock::now();
  const char* result = "silence";
  try {
    co_await questions.ask("east", answer_after(time), async::Semaphore(1), 0ms);
    result = "answer";
  } catch (const Error&) {
  }
  co_return fmt::format("{} after {}", result, (Clock::now() - start) / 100ms);
}

Async<void> forget_silence() {
  Questions questions;
  // Even without patience a new name gets a full second. The call goes on behind the list's back
  // until 1.3 s.
  EXPECT_EQ(co_await ask(questions, 1300ms), "silence after 10");
  EXPECT_EQ(co_await ask(questions, 0ms), "silence after 0");  // another question is under way
  EXPECT_TRUE(questions.is_silent("east"));
  // The answer at 1.3 s is late for the list but within ten seconds, so `close` forgets the
  // silence.
  co_await async::sleep(500ms);
  EXPECT_FALSE(questions.is_silent("east"));
  EXPECT_EQ(co_await ask(questions, 800ms), "answer after 8");
}

TEST(Questions, SilenceIsForgottenWhenItEnds) { async::run(forget_silence()); }

Async<void> leave_places() {
  Questions questions;
  const async::Semaphore places(1);
  // The first question takes the single place but gives it back after one second, long before its
  // ten are over, and then the second can start.
  const auto first = co_await async::race(questions.ask("silent", answer_after(1h), places),
                                          questions.ask("east", answer_after(0ms), places));
  EXPECT_EQ(first.index(), 1u);
}

TEST(Questions, WhoIsSilentLeavesHisPlaceToOthers) { async::run(leave_places()); }

Async<void> fail_slowly() {
  const std::pair<ClientError, bool> failures[] = {{ClientError::api(500, "no"), false},
                                                   {ClientError::api(595, "no route to host"), true},
                                                   {ClientError(ClientError::Connect, "no route to host"), true}};
  for (const auto& [error, is_silent] : failures) {
    Questions questions;
    // A failure after 1050 ms is past the one second allowed and means silence, unless it is a
    // refusal. A quick failure that is no refusal leaves the silence as it was.
    for (const auto time : {1050ms, 0ms}) {
      const auto question = questions.begin("east", answer_after(time, std::make_exception_ptr(error)),
                                            async::next_loop(), Clock::now() + 10s);
      co_await question->ended.wait();
      EXPECT_EQ(questions.is_silent("east"), is_silent) << error.message();
    }
  }
}

TEST(Questions, ARefusalIsAnAnswer) { async::run(fail_slowly()); }

}  // namespace
