/*
 * Runs the parallel calls with coroutines that sleep and fail in place of real remotes. The first
 * test hands in its own listing and counts how many calls overlap, for each remote and in total;
 * the second calls each remote once, without a listing.
 */
#include "server/remotes/parallel_fetcher.hpp"

#include <gtest/gtest.h>

using namespace std::chrono_literals;
using zek_config::Remote, zek_config::RemoteType;

namespace {

// A cluster has as many nodes as its id says after the hyphen.
Async<std::vector<std::string>> list(Remote remote) {
  co_await async::sleep(1ms);
  if (remote.id == "unlisted") throw Error("no route to host");
  std::vector<std::string> nodes;
  // Counts down, so node1 is started last: "a-3" gives node3, node2, node1.
  for (int i = std::stoi(remote.id.substr(remote.id.find('-') + 1)); i > 0; --i)
    nodes.push_back(fmt::format("node{}", i));
  co_return nodes;
}

std::vector<Remote> remotes(std::initializer_list<const char*> ids) {
  std::vector<Remote> all;
  for (const char* id : ids) all.push_back({.type = RemoteType::vxq, .id = id});
  return all;
}

struct Calls {
  std::map<std::string, int> now, most;  // by remote; all together under ""
  void start(const std::string& remote) {
    // The empty key can't clash with a remote, as none here has an empty id.
    for (const auto& key : {remote, std::string()}) most[key] = std::max(most[key], ++now[key]);
  }
  void end(const std::string& remote) {
    for (const auto& key : {remote, std::string()}) --now[key];
  }
};

TEST(ParallelFetcher, KeepsApartWhatEveryNodeAnswersWithinTheLimits) {
  Calls calls;
  auto call = [&](Remote remote, std::string node) -> Async<std::string> {
    calls.start(remote.id);
    co_await async::sleep(node == "node1" ? 20ms : 2ms);
    calls.end(remote.id);
    // Thrown only after `end`, or the call would count as running for good.
    if (node == "node2") throw Error("dead");
    co_return remote.id + " " + node;
  };
  // Enough to reach both limits: 51 nodes in all, of which 5 each for b, c, d, e and f and the 3
  // of a could run at once. That would be 28, more than the 20 allowed.
  auto given = remotes({"b-12", "a-3", "unlisted", "ab-0", "c-9", "d-9", "e-9", "f-9"});
  auto results = async::run(server::detail::run_on_all_nodes(given, call, list));

  std::vector<std::string> ids;
  for (const auto& [id, _] : results) ids.push_back(id);
  EXPECT_EQ(ids, (std::vector<std::string>{"a-3", "ab-0", "b-12", "c-9", "d-9", "e-9", "f-9", "unlisted"}));
  EXPECT_EQ(message_of(results.at("unlisted").outcome.error()), "no route to host");
  EXPECT_TRUE(results.at("ab-0").outcome->empty());
  EXPECT_EQ(results.at("b-12").outcome->size(), 12u);
  // Results stand in the order in which the calls ended, and a failed one has its place among
  // them.
  const auto& nodes = *results.at("a-3").outcome;
  ASSERT_EQ(nodes.size(), 3u);
  EXPECT_EQ(nodes[0].result, "a-3 node3");
  EXPECT_EQ(message_of(nodes[1].result.error()), "dead");
  EXPECT_EQ(nodes[2].node, "node1");  // the slowest
  // The time starts with the call itself, so waiting for a permit isn't part of it.
  EXPECT_GE(nodes[2].call_duration, 20ms);
  EXPECT_EQ(calls.most[""], 20);
  EXPECT_EQ(calls.most["b-12"], 5);
}

TEST(ParallelFetcher, CallsEveryRemoteOnce) {
  int called = 0;
  auto call = [&](Remote remote, std::string node) -> Async<void> {
    ++called;
    EXPECT_EQ(node, "localhost");
    co_await async::sleep(1ms);
    if (remote.id == "b") throw Error("dead");
  };
  auto results = async::run(server::run_on_all_remotes(remotes({"b", "a"}), call));
  EXPECT_EQ(called, 2);
  // A call that returns nothing still has a result, which tells whether it ended without an
  // exception.
  EXPECT_TRUE(results.at("a").outcome.result.has_value());
  EXPECT_EQ(message_of(results.at("b").outcome.result.error()), "dead");
  EXPECT_TRUE(async::run(server::run_on_all_remotes({}, call)).empty());
}

}  // namespace
