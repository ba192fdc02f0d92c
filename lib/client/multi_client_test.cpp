/*
 * Sends calls through a MultiClient over three fake nodes and checks which of them are reached, in
 * what order, and how the call ends. A test sets `moods`, makes its calls and mostly compares one
 * string: the letters of the nodes reached, then the answer or the error. The nodes write into the
 * fixture, so it must outlive them. Clients from make() share `known`, so what one finds out about
 * dead nodes steers the next.
 */
#include "client/multi_client.hpp"

#include <gmock/gmock.h>

#include "client/client_error.hpp"

namespace client {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre, testing::IsEmpty;

struct Known : Health {
  using Health::Health;
  std::set<std::string> unreachable() override {
    // The copy is made under the lock, so later changes to the set can't touch what the caller
    // holds.
    const std::lock_guard lock(mutex);
    return hosts;
  }
  void set_reachable(const std::string& host, const std::optional<std::string>& failure) override {
    const std::lock_guard lock(mutex);  // looks for signs of life go on beside the calls
    if (failure)
      hosts.insert(host);
    else
      hosts.erase(host);
  }
  std::mutex mutex;
  std::set<std::string> hosts;
};

// `answers` stands first because a node without an entry in `moods` gets the enum's zero value.
enum class Mood { answers, refuses, breaks, hangs, passes_on, forbids, sleeps, half_sleeps };

// Three nodes, a to c, and what each of them does with the calls that it gets.
class MultiClientTest : public testing::Test {
 protected:
  struct FakeNode : StreamRequester {
    FakeNode(MultiClientTest& owner, std::string host) : test(owner), name(std::move(host)) {}
    Async<CollectedResponse> call(std::string, std::string path, std::optional<std::string>) override {
      const Mood mood = test.moods[name];
      // These two moods differ from `hangs` and `sleeps` in this alone: the node proves to be
      // there, though its other calls fail.
      const bool tells_version = mood == Mood::passes_on || mood == Mood::half_sleeps;
      if (path == "/api2/extjs/version" && tells_version) co_return CollectedResponse{};
      // Questions for the version stay out of the log, since their number depends on timing.
      if (path != "/api2/extjs/version") test.calls += name;
      switch (mood) {
        case Mood::answers:
          co_return CollectedResponse{.body = name};
        case Mood::refuses:
          throw ClientError(ClientError::Connect, "refused by " + name);
        case Mood::breaks:
          throw ClientError(ClientError::Client, "broken by " + name);
        case Mood::hangs:
        case Mood::passes_on:
          throw ClientError(ClientError::TimedOut, "no answer from " + name);
        case Mood::forbids:
          throw ClientError::api(403, name);
        case Mood::sleeps:
        case Mood::half_sleeps:
          // Far longer than a test may last: whoever calls has to give up by itself.
          co_await async::sleep(1h);
          co_return CollectedResponse{};
      }
    }
    Async<http::Response> call_streaming(std::string path) override {
      co_return http::Response{.body = (co_await call("GET", path, {})).body};
    }
    Async<std::shared_ptr<http::Stream>> open_websocket(std::string path) override {
      co_await call("GET", path, {});
      co_return nullptr;
    }
    MultiClientTest& test;
    std::string name;
  };

  std::shared_ptr<MultiClient> make() {
    std::vector<Node> nodes;
    for (const std::string name : {"a", "b", "c"}) nodes.push_back({name, std::make_shared<FakeNode>(*this, name)});
    return std::make_shared<MultiClient>(std::move(nodes), known);
  }
  // Which nodes a call reached, and how it ended: "ab: b".
  std::string call(MultiClient& client, std::string method = "GET") {
    calls.clear();
    std::string end;
    try {
      end = async::run(method == "GET" ? client.read("/", {}) : client.call(std::move(method), "/", {})).body;
    } catch (const Error& error) {
      end = error.message();
    }
    return calls + ": " + end;
  }

  std::map<std::string, Mood> moods;
  std::string calls;
  std::shared_ptr<Known> known = std::make_shared<Known>("remote");
};

TEST_F(MultiClientTest, KeepsAnsweringAndPaysForADeadNodeOnce) {
  const auto client = make();
  moods = {{"a", Mood::refuses}, {"b", Mood::hangs}};
  EXPECT_EQ(call(*client), "abc: c");
  // Both failures were noted, so the second read goes straight to c.
  EXPECT_EQ(call(*client), "c: c");
  EXPECT_THAT(known->hosts, ElementsAre("a", "b"));
  // A new client passes over a and b as well, because it finds them in `known`.
  EXPECT_EQ(call(*make()), "c: c");
}

TEST_F(MultiClientTest, NeverRunsAnActionTwice) {
  for (const Mood mood : {Mood::breaks, Mood::hangs}) {
    known->hosts.clear();
    const auto client = make();
    moods = {{"a", Mood::refuses}, {"b", mood}};
    // A refused connection means that the action never began, so b may get it. Once b breaks or
    // times out, the action may have run there, and c must not get it too.
    EXPECT_EQ(call(*client, "POST"), mood == Mood::hangs ? "ab: no answer from b" : "ab: broken by b");
    EXPECT_EQ(call(*client, "POST"), "c: c");
  }
}

TEST_F(MultiClientTest, BelievesARefusalThatTwoNodesShare) {
  moods = {{"a", Mood::forbids}};
  EXPECT_EQ(call(*make()), "ab: b");
  // A read asks a second node after a 403, while an action ends with the first one.
  EXPECT_EQ(call(*make(), "POST"), "a: api error (status = 403: a)");
  moods["b"] = Mood::forbids;
  EXPECT_EQ(call(*make()), "ab: api error (status = 403: a)");
  EXPECT_THAT(known->hosts, IsEmpty());
}

TEST_F(MultiClientTest, TurnsToTheNextNodeForStreamsToo) {
  moods = {{"a", Mood::refuses}};
  EXPECT_EQ(async::run(make()->call_streaming("/")).body.bytes(), "b");
  known->hosts.clear();
  async::run(make()->open_websocket("/"));
  // Nothing clears `calls` between the two, so "ab" stands there twice. The hosts were cleared so
  // that a is tried again.
  EXPECT_EQ(calls, "abab");
}

TEST_F(MultiClientTest, BlamesNoNodeForASilentOneBehindIt) {
  moods = {{"a", Mood::passes_on}};
  // The version still comes from a, so its timeout is put down to something behind it: the error
  // stands, and b isn't asked.
  EXPECT_EQ(call(*make()), "a: no answer from a");
  EXPECT_THAT(known->hosts, IsEmpty());
}

TEST_F(MultiClientTest, LeavesWhoGivesNoSignOfLife) {
  moods = {{"a", Mood::sleeps}};
  const auto client = make();
  EXPECT_EQ(call(*client), "ab: b");
  EXPECT_EQ(call(*client), "b: b");
}

TEST_F(MultiClientTest, AsksAnotherNodeWhereOneAnswersNothingButItsVersion) {
  moods = {{"a", Mood::half_sleeps}};
  const auto client = make();
  EXPECT_EQ(call(*client), "ab: b");
  // The second call begins with b although `known` stays empty, so the client itself remembers
  // this.
  EXPECT_EQ(call(*client), "b: b");
  EXPECT_THAT(known->hosts, IsEmpty());
}

TEST_F(MultiClientTest, AsksNodesKnownAsUnreachableLast) {
  known->hosts = {"b"};
  const auto client = make();
  moods = {{"a", Mood::hangs}, {"c", Mood::refuses}};
  // b waits until the others have failed, and its answer then takes it off the set.
  EXPECT_EQ(call(*client), "acb: b");
  EXPECT_THAT(known->hosts, ElementsAre("a", "c"));
  EXPECT_EQ(call(*client), "b: b");

  known->hosts = {"b"};  // as others found
  moods = {};
  // The set counts anew for a later call: b answered last, but now c is asked before it.
  EXPECT_EQ(call(*client), "c: c");

  known->hosts = {"a", "c"};
  moods = {{"a", Mood::hangs}, {"b", Mood::breaks}, {"c", Mood::refuses}};
  // Where all nodes fail, the caller sees the last error.
  EXPECT_EQ(call(*client), "bca: no answer from a");
  moods = {};
  // One letter, a colon, a blank and one letter, as in "b: b": a single node was asked.
  EXPECT_EQ(call(*client).size(), 4u);  // starts with one of them all the same
}

}  // namespace
}  // namespace client
