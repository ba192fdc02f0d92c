#include "server/remotes/patience.hpp"

#include <gtest/gtest.h>

#include "client/client_error.hpp"

using namespace std::chrono_literals;
using client::ClientError, client::CollectedResponse;
using server::Clock, server::Patience;

namespace {

// Answers each call after a time, and tells what became of it as the client of a remote does.
class Remote : public client::ApiRequester {
 public:
  explicit Remote(std::string id) : id_(std::move(id)) {}

  Async<CollectedResponse> call(std::string, std::string path, std::optional<std::string>) override {
    const auto start = Clock::now();
    co_await async::sleep(path == "/api2/extjs/version" ? 0ms : time);
    server::note_outcome(server::parts_of(id_, path), start, error);
    if (error) std::rethrow_exception(error);
    co_return CollectedResponse{};
  }

  std::chrono::milliseconds time = 0ms;
  std::exception_ptr error;

 private:
  const std::string id_;
};

// A list without time: whether there is an answer, and after how many tenths of a second.
Async<std::string> ask(std::shared_ptr<Remote> remote, std::string path = "nodes/a/status") {
  const auto start = Clock::now();
  const char* result = "silence";
  try {
    co_await Patience(0s).connect("east", remote)->call("GET", "/api2/extjs/" + path, {});
    result = "answer";
  } catch (const Error&) {
  }
  co_return fmt::format("{} after {}", result, (Clock::now() - start) / 100ms);
}

Async<void> forget_silence() {
  const auto remote = std::make_shared<Remote>("east");
  remote->time = 1300ms;
  EXPECT_EQ(co_await ask(remote), "silence after 10");
  EXPECT_EQ(co_await ask(remote), "silence after 2");
  remote->time = 0ms;
  EXPECT_EQ(co_await ask(remote, "nodes/b/status"), "answer after 0");
  co_await async::sleep(1500ms);
  remote->time = 800ms;
  EXPECT_EQ(co_await ask(remote), "answer after 8");
}

TEST(Patience, SilenceIsForgottenWhenItEnds) { async::run(forget_silence()); }

Async<void> leave_places() {
  const Patience patience;
  const auto silent = std::make_shared<Remote>("silent");
  silent->time = 1h;
  const auto call = [&](std::string id, std::shared_ptr<Remote> remote) -> Async<void> {
    co_await patience.connect(id, remote)->call("GET", "/api2/extjs/nodes", {});
  };
  std::vector<Async<void>> calls;
  for (int i = 0; i < 20; ++i) calls.push_back(call(fmt::format("silent{}", i), silent));
  const auto first =
      co_await async::race(async::all(std::move(calls)), call("lively", std::make_shared<Remote>("lively")));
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
    clients.push_back(patience.connect(fmt::format("remote{}", remote), counting));
    for (int call = 0; call < 8; ++call) calls.push_back(clients.back()->call("GET", "/", {}));
  }
  co_await async::all(std::move(calls));
  co_return counting->most;
}

TEST(Patience, AsksOnlySoManyAtOnce) {
  EXPECT_EQ(async::run(most_at_once(1)), 5);
  EXPECT_EQ(async::run(most_at_once(9)), 20);
}

// Which parts an outcome after more than a second makes silent.
std::string blamed(std::chrono::milliseconds time, std::exception_ptr error) {
  const auto parts = server::parts_of("west", "/api2/extjs/nodes/a/qemu/100/status/current?x=1");
  server::note_outcome(parts, Clock::now(), nullptr);
  server::note_outcome(parts, Clock::now() - time, error);
  std::string silent;
  for (const std::string& part : parts)
    if (server::find_silence({part})) silent += part + " ";
  return silent;
}

TEST(Silence, WhoDoesNotAnswerIsToldFromHisError) {
  const auto error = [](auto failure) { return std::make_exception_ptr(failure); };
  const auto off = error(ClientError::api(595, "no route to host")),
             none = error(ClientError(ClientError::Connect, ""));
  EXPECT_EQ(blamed(2s, error(ClientError::api(500, "no"))), "");
  EXPECT_EQ(blamed(2s, off), "west/nodes/a ");
  EXPECT_EQ(blamed(2s, none), "west ");
  EXPECT_EQ(blamed(0s, none), "");
  EXPECT_EQ(blamed(2s, error(ClientError(ClientError::TimedOut, ""))), "west/nodes/a/qemu/100 ");
  EXPECT_EQ(blamed(11s, nullptr), "west/nodes/a/qemu/100 ");
}

}  // namespace
