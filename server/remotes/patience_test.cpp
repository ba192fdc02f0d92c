#include "server/remotes/patience.hpp"

#include <gtest/gtest.h>
#include <thread>

#include "client/client_error.hpp"

using namespace std::chrono_literals;
using client::ClientError, client::CollectedResponse;
using server::Clock, server::Patience;

namespace {

std::shared_ptr<server::Contact> make_contact() {
  static int number = 0;
  return server::Contact::with({.id = fmt::format("remote{}", ++number)});
}

// Answers each call after a time.
struct Remote : client::ApiRequester {
  Async<CollectedResponse> call(std::string, std::string, std::optional<std::string>) override {
    ++calls;
    co_await async::sleep(time);
    co_return CollectedResponse{.body = "answer"};
  }

  const std::shared_ptr<server::Contact> contact = make_contact();
  std::chrono::milliseconds time = 0ms;
  int calls = 0;
};

// A list with little time: whether there is an answer, and after how many tenths of a second.
Async<std::string> ask(std::shared_ptr<Remote> remote, std::string path = "nodes/a/status") {
  const auto start = Clock::now();
  std::string result = "silence";
  try {
    result = (co_await Patience(1500ms).connect(remote->contact, remote)->read("/api2/extjs/" + path)).body;
  } catch (const Error&) {
  }
  co_return fmt::format("{} after {}", result, (Clock::now() - start) / 100ms);
}

// One call finds out whether there is an answer again, however many others want it meanwhile.
Async<void> forget_silence() {
  const auto remote = std::make_shared<Remote>();
  remote->time = 2800ms;
  EXPECT_EQ(co_await ask(remote), "silence after 15");
  for (int i = 0; i < 5; ++i) EXPECT_EQ(co_await ask(remote), "silence after 2");
  EXPECT_EQ(remote->calls, 2);
  remote->time = 800ms;
  co_await async::sleep(400ms);  // the first answer has come
  EXPECT_EQ(co_await ask(remote), "answer after 8");
  EXPECT_EQ(co_await ask(remote, "nodes/b/status"), "answer after 8");
}

TEST(Patience, SilenceIsForgottenWhenItEnds) { async::run(forget_silence()); }

Async<void> share_answer() {
  const auto remote = std::make_shared<Remote>();
  const ClientError silence = ClientError::no_answer();
  remote->contact->silences->note("nodes/a/status", Clock::now() - 2s, std::make_exception_ptr(silence));
  std::vector<Async<std::string>> asked;
  for (int i = 0; i < 3; ++i) asked.push_back(ask(remote));
  for (const auto& each : co_await async::all(std::move(asked))) EXPECT_EQ(*each, "answer after 0");
  EXPECT_EQ(remote->calls, 1);
}

TEST(Patience, AllWhoJoinAQuestionGetItsAnswer) { async::run(share_answer()); }

Async<void> leave_places() {
  const Patience patience;
  const auto call = [&](std::chrono::milliseconds time) -> Async<void> {
    const auto remote = std::make_shared<Remote>();
    remote->time = time;
    co_await patience.connect(remote->contact, remote)->read("/api2/extjs/nodes");
  };
  std::vector<Async<void>> calls;
  for (int i = 0; i < 20; ++i) calls.push_back(call(1h));
  const auto first = co_await async::race(async::all(std::move(calls)), call(0ms));
  EXPECT_EQ(first.index(), 1u);
}

TEST(Patience, WhoIsSilentLeavesHisPlaceToOthers) { async::run(leave_places()); }

// How many calls are under way at once, where each of so many remotes is asked eight times.
Async<int> most_at_once(int remotes) {
  struct Counting : client::ApiRequester {
    Async<CollectedResponse> call(std::string, std::string, std::optional<std::string>) override {
      most = std::max(most, ++now);
      co_await async::sleep(5ms);
      --now;
      co_return CollectedResponse{};
    }
    int now = 0, most = 0;
  };
  const auto counting = std::make_shared<Counting>();
  const Patience patience;
  std::vector<std::shared_ptr<client::ApiRequester>> clients;
  std::vector<Async<CollectedResponse>> calls;
  for (int remote = 0; remote < remotes; ++remote) {
    clients.push_back(patience.connect(make_contact(), counting));
    for (int call = 0; call < 8; ++call) calls.push_back(clients.back()->read("/"));
  }
  co_await async::all(std::move(calls));
  co_return counting->most;
}

TEST(Patience, AsksOnlySoManyAtOnce) {
  EXPECT_EQ(async::run(most_at_once(1)), 5);
  EXPECT_EQ(async::run(most_at_once(9)), 20);
}

// Which of these questions others wait for only a moment, after one has failed, or was answered, so late.
std::string asked_in_vain(std::chrono::milliseconds time, std::exception_ptr error) {
  server::Silences silences("west");
  silences.note("/api2/extjs/nodes/a/qemu/100/status/current?x=1", Clock::now() - time, error);
  std::string found;
  for (std::string question : {"nodes", "nodes/a/status", "nodes/a/qemu/100/config"})
    if (silences.find(question)) found += question + " ";
  return found;
}

TEST(Silences, AreToldFromWhatComesOfQuestions) {
  const auto error = [](auto failure) { return std::make_exception_ptr(failure); };
  const auto off = error(ClientError::api(595, "no route to host"));
  EXPECT_EQ(asked_in_vain(2s, error(ClientError::api(500, "no"))), "");
  EXPECT_EQ(asked_in_vain(2s, off), "nodes/a/status nodes/a/qemu/100/config ");
  EXPECT_EQ(asked_in_vain(0s, off), "");
  EXPECT_EQ(asked_in_vain(2s, error(ClientError(ClientError::TimedOut, ""))), "nodes/a/qemu/100/config ");
  EXPECT_EQ(asked_in_vain(11s, nullptr), "nodes/a/qemu/100/config ");
}

// The remote went away while somebody waited for an answer.
TEST(Silences, EndWithTheirRemotes) {
  server::Silences silences("west");
  const auto question = Clock::now();
  silences.note_answer();
  std::this_thread::sleep_for(3100ms);
  silences.note("resources", question, std::make_exception_ptr(ClientError::no_answer()));
  EXPECT_TRUE(silences.find("resources"));
  silences.note_answer();
  EXPECT_FALSE(silences.find("resources"));
}

TEST(Silences, NobodyJoinsAQuestionFromBeforeTheRemoteWasBack) {
  server::Silences silences("west");
  const auto question = Clock::now();
  EXPECT_LT(silences.oldest_to_join(), question);
  silences.note_answer();
  const auto later_question = Clock::now();
  silences.note_answer();
  EXPECT_GE(silences.oldest_to_join(), question);
  EXPECT_LE(silences.oldest_to_join(), later_question);
}

}  // namespace
