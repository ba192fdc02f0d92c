/*
 * Puts questions through `Patience` to remotes that answer after a set time, and checks when the
 * caller gets an answer or gives up. `ask` sums this up as a text such as "silence after 15",
 * while the remotes count their calls, which shows whether a question was asked anew or joined.
 * The tests run in real time, so their sleeps decide which calls are still under way.
 */
#include "server/remotes/patience.hpp"

#include <gtest/gtest.h>
#include <thread>

#include "client/client_error.hpp"

using namespace std::chrono_literals;
using client::ClientError, client::CollectedResponse;
using server::Clock, server::Patience;

namespace {

// Counts up to remote1, remote2 and so on, so that no two contacts in this process share an id.
std::shared_ptr<server::Contact> make_contact() {
  static int number = 0;
  return server::Contact::with({.id = fmt::format("remote{}", ++number)});
}

// Answers each call after a time.
struct Remote : client::ApiRequester {
  Async<CollectedResponse> call(std::string, std::string, std::optional<std::string>) override {
    ++calls;
    co_await async::sleep(std::min(time, 100ms));
    // At the latest 100 ms after a call the remote shows signs of life, so it is this one answer
    // that is missing, not the remote.
    contact->health->note_answer("a");  // to somebody else
    co_await async::sleep(std::max(time - 100ms, 0ms));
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
  // The division drops the rest: 1.57 s count as 15.
  co_return fmt::format("{} after {}", result, (Clock::now() - start) / 100ms);
}

// One call finds out whether there is an answer again, however many others want it meanwhile.
Async<void> forget_silence() {
  const auto remote = std::make_shared<Remote>();
  remote->time = 2800ms;
  // The first call lasts until 2.8 s. This list gives up at 1.5 s, the five after it take 0.2 s
  // each and so end at 2.5 s, and together they add just one call.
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
  remote->contact->health->note_answer("a");
  // The question now looks as if it had been asked in vain two seconds ago.
  remote->contact->health->note("nodes/a/status", Clock::now() - 2s, std::make_exception_ptr(silence));
  std::vector<Async<std::string>> asked;
  for (int i = 0; i < 3; ++i) asked.push_back(ask(remote));
  for (const auto& each : co_await async::all(std::move(asked))) EXPECT_EQ(*each, "answer after 0");
  EXPECT_EQ(remote->calls, 1);
}

TEST(Patience, AllWhoJoinAQuestionGetItsAnswer) { async::run(share_answer()); }

Async<void> leave_places() {
  const Patience patience;
  // The coroutines reach `patience` through this closure, so it must outlive them.
  const auto call = [&](std::chrono::milliseconds time) -> Async<void> {
    const auto remote = std::make_shared<Remote>();
    remote->time = time;
    co_await patience.connect(remote->contact, remote)->read("/api2/extjs/nodes");
  };
  std::vector<Async<void>> calls;
  for (int i = 0; i < 20; ++i) calls.push_back(call(1h));
  // Twenty calls of an hour could fill all 20 places. The last one still wins, with index 1,
  // because calls longer than a second no longer count.
  const auto first = co_await async::race(async::all(std::move(calls)), call(0ms));
  EXPECT_EQ(first.index(), 1u);
}

TEST(Patience, WhoIsSilentLeavesHisPlaceToOthers) { async::run(leave_places()); }

// How many calls are under way at once, where each of so many remotes is asked eight times.
Async<int> most_at_once(int remotes) {
  struct Counting : client::ApiRequester {
    Async<CollectedResponse> call(std::string, std::string, std::optional<std::string>) override {
      most = std::max(most, ++now);
      // Long enough for calls to overlap, but far below the second after which they no longer
      // count.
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
  // Eight calls to one remote meet its limit of 5. Nine remotes could have 45 under way, so there
  // the caller's limit of 20 decides.
  EXPECT_EQ(async::run(most_at_once(1)), 5);
  EXPECT_EQ(async::run(most_at_once(9)), 20);
}

}  // namespace
