// Remotes whose nodes get well and ill, and lists, people and changes that wait for them: hours of it.
#include <gmock/gmock.h>
#include <random>

#include "async/testing.hpp"
#include "client/multi_client.hpp"
#include "server/remotes/patience.hpp"

using namespace std::chrono_literals;
using client::ClientError, client::CollectedResponse;
using server::Clock, server::Patience;
using std::chrono::milliseconds;

namespace {

// What a node does with the calls that it gets. Half a node tells its version and nothing else.
struct Mood {
  enum Kind { well, half, silent, off, refuses, breaks, dies } kind = well;  // dies within its next answer
  milliseconds time = 20ms;                                                  // until an answer begins
  milliseconds long_answer = 0ms;                                            // which takes this long from then on
};

struct Node : client::StreamRequester {
  explicit Node(std::string name) : host(std::move(name)) {}

  Async<CollectedResponse> answer(std::string path, client::LatestPiece latest) {
    const Mood met = mood;
    if (met.kind == Mood::off) throw ClientError(ClientError::Connect, host + " is off");
    co_await async::sleep(met.time);
    const bool is_version = path.ends_with("version");
    if (met.kind == Mood::silent || (met.kind == Mood::half && !is_version)) co_await async::Latch().wait();
    if (met.kind == Mood::breaks) throw ClientError(ClientError::Client, host + " breaks off");
    if (met.kind == Mood::refuses) throw ClientError(ClientError::Unauthorized, host + " refuses");
    *latest = Clock::now();
    if (met.kind == Mood::dies) {
      mood.kind = Mood::silent;
      co_await async::Latch().wait();
    }
    for (auto left = is_version ? 0ms : met.long_answer; left > 0ms; left -= 1s) {
      co_await async::sleep(1s);
      *latest = Clock::now();
    }
    co_return CollectedResponse{.body = host};
  }
  Async<CollectedResponse> count(std::string path, client::LatestPiece latest) {
    struct Open {
      explicit Open(int& all) : number(all) { ++number; }
      ~Open() { --number; }
      int& number;
    };
    const bool is_version = path.ends_with("version");
    const Open here(is_version ? looks : questions), everywhere(is_version ? all_looks : all_questions);
    most_looks = std::max(most_looks, all_looks);
    ++(is_version ? looked : asked);
    try {
      co_return co_await async::with_time_limit(60s, answer(path, latest));
    } catch (const async::TimedOut&) {
      throw ClientError(ClientError::TimedOut, host + " gave no answer");
    }
  }
  Async<CollectedResponse> read(std::string path, client::LatestPiece latest) override { return count(path, latest); }
  Async<CollectedResponse> call(std::string, std::string path, std::optional<std::string>) override {
    return count(path, client::no_piece_yet());
  }
  Async<http::Response> call_streaming(std::string) override { co_return http::Response{}; }
  Async<std::shared_ptr<http::Stream>> open_websocket(std::string) override { co_return nullptr; }

  const std::string host;
  Mood mood;
  int asked = 0, looked = 0, questions = 0, looks = 0;
  static inline int all_looks = 0, all_questions = 0, most_looks = 0;
};

struct Health : client::Health {
  using client::Health::Health;
  std::set<std::string> unreachable() override {
    const std::lock_guard lock(mutex);
    std::set<std::string> all = hosts;
    all.insert(ill.begin(), ill.end());
    return all;
  }
  void set_reachable(const std::string& host, const std::optional<std::string>& failure) override {
    const std::lock_guard lock(mutex);
    if (failure)
      hosts.insert(host);
    else
      hosts.erase(host);
  }
  // As the node mapping does each minute.
  void learn(const std::vector<std::shared_ptr<Node>>& nodes) {
    const std::lock_guard lock(mutex);
    hosts.clear();
    ill.clear();
    const bool any_is_well = std::ranges::any_of(nodes, [](const auto& node) { return node->mood.kind == Mood::well; });
    for (const auto& node : nodes) {
      if (node->mood.kind == Mood::silent || node->mood.kind == Mood::off) hosts.insert(node->host);
      if (node->mood.kind == Mood::refuses && any_is_well) ill.insert(node->host);
    }
  }
  std::mutex mutex;
  std::set<std::string> hosts, ill;
};

struct Remote {
  explicit Remote(std::vector<Mood> moods) {
    static int number = 0;
    contact = server::Contact::with({.id = fmt::format("remote{}", ++number)});
    contact->health = std::make_shared<Health>(contact->remote.id);
    std::vector<client::Node> all;
    for (const Mood mood : moods) {
      nodes.push_back(std::make_shared<Node>(std::string(1, static_cast<char>('a' + nodes.size()))));
      nodes.back()->mood = mood;
      all.push_back({nodes.back()->host, nodes.back()});
    }
    whole = std::make_shared<client::MultiClient>(std::move(all), contact->health);
  }
  void set_all(Mood mood) {
    for (auto& node : nodes) node->mood = mood;
  }

  std::vector<std::shared_ptr<Node>> nodes;
  std::shared_ptr<server::Contact> contact;
  std::shared_ptr<client::ApiRequester> whole;
};

double since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// Who answers, or why nobody does.
Async<std::string> ask(std::shared_ptr<client::ApiRequester> remote) {
  try {
    co_return (co_await remote->read("/api2/extjs/cluster/resources")).body;
  } catch (const ClientError& error) {
    co_return error.message();
  }
}

// What lists that follow each other say of one remote, and after how many seconds.
Async<std::string> lists(std::shared_ptr<Remote> remote, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) {
    const auto start = Clock::now();
    const Patience patience;
    const std::string said = co_await ask(patience.connect(remote->contact, remote->whole));
    all += fmt::format("{}{} {:.0f}", i == 0 ? "" : ", ", said, since(start));
    co_await async::sleep(2s);
  }
  co_return all;
}

constexpr Mood kWell{}, kSlow{.time = 3500ms}, kHalf{Mood::half}, kSilent{Mood::silent}, kOff{Mood::off},
    kRefuses{Mood::refuses};
const std::string kNobody = "the remote doesn't answer";

TEST(Waiting, FindsTheNodeThatAnswers) {
  const std::vector<std::pair<std::vector<Mood>, std::string>> cases{
      {{kSlow}, "a 4, a 4"},
      {{kOff, kWell}, "b 0, b 0"},
      {{kRefuses, kWell}, "b 0, b 0"},
      {{kRefuses, kRefuses}, "a refuses 0, a refuses 0"},
      {{kHalf, kWell}, "b 4, b 0"},
      {{kSilent, kSilent, kSilent, kSilent, kWell}, "e 2, e 0"},
      {{kSilent, kSlow}, "b 9, b 4"},
      {{{Mood::breaks, 7s}, kSlow}, "b 9, b 4"},
      {{{Mood::dies}, kWell}, "b 6, b 0"},
      {{{.time = 6s}, kRefuses}, "a 6, a 6"},
      {{{Mood::refuses, 5s}, kSlow}, "b 9, b 4"},
      {{kSilent, kRefuses}, "b refuses 10, b refuses 0"},
      {{kSilent, kSilent}, kNobody + " 10, " + kNobody + " 0"},
  };
  for (const auto& [moods, expected] : cases)
    EXPECT_EQ(async::testing::run_jumping(lists(std::make_shared<Remote>(moods), 2)), expected);
}

Async<std::string> lists_after(std::vector<Mood> before, std::vector<Mood> moods, milliseconds wait) {
  const auto remote = std::make_shared<Remote>(std::move(before));
  co_await lists(remote, 5);
  for (std::size_t i = 0; i < moods.size(); ++i) remote->nodes[i]->mood = moods[i];
  co_await async::sleep(wait);
  co_return co_await lists(remote, 2);
}

TEST(Waiting, FindsWhoIsBack) {
  EXPECT_EQ(async::testing::run_jumping(lists_after({kSilent}, {kWell}, 2100ms)), "a 0, a 0");
  EXPECT_EQ(async::testing::run_jumping(lists_after({kSilent, kSilent}, {kSilent, kWell}, 2100ms)), "b 0, b 0");
  EXPECT_EQ(async::testing::run_jumping(lists_after({kSilent, kSilent}, {kSilent, kSlow}, 14s)), "b 4, b 4");
  EXPECT_EQ(async::testing::run_jumping(lists_after({kSilent}, {kWell}, 600s)), "a 0, a 0");
  EXPECT_EQ(async::testing::run_jumping(lists_after({kOff, kWell}, {kWell, kRefuses}, 0s)), "b refuses 0, a 0");
  // While the first list is made, the last answer comes that was asked for in the bad time.
  const Mood drips{.long_answer = 24s};
  EXPECT_EQ(async::testing::run_jumping(lists_after({drips}, {{.time = 600ms}}, 14500ms)), kNobody + " 0, a 1");
  EXPECT_EQ(async::testing::run_jumping(lists_after({drips, kWell}, {drips, kWell}, 10s)), "b 0, b 0");
}

// Two nodes take turns to be well: how many lists of five minutes lack them, and how long the longest takes.
Async<std::string> lists_while_nodes_alternate(milliseconds turn) {
  const Remote remote({kSilent, kWell});
  int lacking = 0;
  double longest = 0;
  const auto ask_again_and_again = [&]() -> Async<void> {
    while (true) {
      const auto start = Clock::now();
      const Patience patience;
      if ((co_await ask(patience.connect(remote.contact, remote.whole))).size() > 1) ++lacking;
      longest = std::max(longest, since(start));
      co_await async::sleep(300ms);
    }
  };
  const auto take_turns = [&]() -> Async<void> {
    for (const auto begin = Clock::now(); Clock::now() < begin + 5min; co_await async::sleep(turn))
      std::swap(remote.nodes[0]->mood, remote.nodes[1]->mood);
  };
  co_await async::race(ask_again_and_again(), take_turns());
  co_return fmt::format("{} {:.0f}", lacking, longest);
}

TEST(Waiting, FollowsNodesThatTakeTurns) {
  for (const milliseconds turn : {3s, 4s, 15s})
    EXPECT_EQ(async::testing::run_jumping(lists_while_nodes_alternate(turn)), "0 2");
}

// All nodes of a thousand clusters: how long three lists take, and then those two that begin when all are back.
Async<void> lose_uplink() {
  std::vector<std::shared_ptr<Remote>> fleet;
  for (int i = 0; i < 1000; ++i) fleet.push_back(std::make_shared<Remote>(std::vector<Mood>(3, kSilent)));
  const auto list = [&]() -> Async<std::pair<std::size_t, double>> {
    const auto start = Clock::now();
    const Patience patience;
    const auto answers = co_await async::on_all(
        fleet, [&](const auto& remote) { return ask(patience.connect(remote->contact, remote->whole)); });
    co_return std::pair(std::ranges::count_if(answers, [](const auto& each) { return *each != kNobody; }),
                        since(start));
  };
  for (const double most_seconds : {12.0, 0.5, 0.5}) {
    const auto [found, seconds] = co_await list();
    EXPECT_EQ(found, 0u);
    EXPECT_LT(seconds, most_seconds);
    co_await async::sleep(40s);
  }
  EXPECT_LE(Node::most_looks, 100);
  for (const auto& remote : fleet) remote->set_all(kWell);
  co_await async::sleep(5s);
  EXPECT_EQ((co_await list()).first, fleet.size());
  for (const auto& remote : fleet) remote->set_all(kSilent);
  co_await list();
  co_await async::sleep(150s);
  EXPECT_EQ(Node::all_looks + Node::all_questions, 0);  // nobody wants to know any more
}

TEST(Waiting, CostsLittleWhereAllAreSilent) { async::testing::run_jumping(lose_uplink()); }

// A long answer comes slowly, while the node has no time for anything else; and a change meets a short silence.
Async<void> take_time() {
  const Remote busy({{.long_answer = 40s}, {.long_answer = 40s}});
  EXPECT_EQ(co_await ask(busy.whole), "a");
  EXPECT_EQ(busy.nodes[0]->asked + busy.nodes[1]->asked, 1);

  // A list doesn't wait so long, but the remote isn't silent, and isn't asked each time.
  const auto slow = std::make_shared<Remote>(std::vector<Mood>{{.long_answer = 12s}});
  co_await lists(slow, 1);
  EXPECT_FALSE(slow->contact->health->silence());
  co_await lists(slow, 20);
  EXPECT_LT(slow->nodes[0]->asked, 12);

  // A list with little time left can't tell a slow remote from a silent one; others wait for it all the same.
  for (const milliseconds left : {0s, 4s}) {
    const Remote other({{.time = 4500ms}});
    EXPECT_EQ(co_await ask(Patience(left).connect(other.contact, other.whole)), kNobody);
    EXPECT_EQ(co_await ask(other.whole), "a");
  }

  const Remote reloading({{.time = 15s}});
  const auto unhurried = std::make_shared<client::UnhurriedRequester>(reloading.whole);
  EXPECT_EQ(co_await ask(unhurried), "a");
  EXPECT_EQ(co_await ask(reloading.whole), kNobody);
  reloading.nodes[0]->mood = kWell;  // nobody knows it yet
  EXPECT_EQ(co_await ask(unhurried), "a");
}

// Node b has no quorum: it answers lists while the other one is slow or off, but can't change anything.
Async<void> ask_beside_lost_quorum() {
  for (const Mood ill : {Mood{.time = 6s}, kOff}) {
    const Remote remote({ill, kWell});
    static_cast<Health&>(*remote.contact->health).ill = {"b"};
    EXPECT_EQ(co_await ask(remote.whole), "b");
    remote.nodes[0]->mood = kWell;
    EXPECT_EQ((co_await ask(remote.whole)).size(), 1u);
    co_await async::sleep(1s);
    EXPECT_EQ((co_await remote.whole->call("POST", "/", {})).body, "a");
    remote.nodes[0]->mood = kRefuses;
    EXPECT_EQ(co_await ask(remote.whole), "b");
  }
}

// However many wait for a node that tells only its version, it isn't asked for that all the time.
Async<void> look_at_half_a_node() {
  const auto half = std::make_shared<Remote>(std::vector<Mood>{kHalf});
  std::vector<milliseconds> people;
  for (int i = 0; i < 50; ++i) people.push_back(i * 20ms);
  const auto come = [&](milliseconds late) -> Async<void> {
    co_await async::sleep(late);
    co_await ask(half->whole);
  };
  co_await async::race(async::on_all(people, come), async::sleep(30s));
  EXPECT_LE(half->nodes[0]->looked, 70);
}

TEST(Waiting, LooksForSignsNowAndThen) { async::testing::run_jumping(look_at_half_a_node()); }

TEST(Waiting, LeavesChangesToNodesWithQuorum) { async::testing::run_jumping(ask_beside_lost_quorum()); }

TEST(Waiting, GivesTimeToWhoNeedsIt) { async::testing::run_jumping(take_time()); }

struct Lists {
  int all = 0, lacking = 0;  // the remote, though one of its nodes had been well for some seconds
};

// For an hour, nodes get ill and well while somebody asks for a list every few seconds.
Async<void> play_an_hour(unsigned seed, Lists& lists) {
  std::mt19937 random(seed);
  const auto any = [&](std::size_t number) { return random() % number; };
  const auto remote = std::make_shared<Remote>(std::vector<Mood>(1 + any(4)));
  std::vector<Clock::time_point> well_since(remote->nodes.size());
  auto mapped = Clock::now();
  for (const auto begin = Clock::now(); Clock::now() < begin + 1h;) {
    if (Clock::now() > mapped + 1min) {
      static_cast<Health&>(*remote->contact->health).learn(remote->nodes);
      mapped = Clock::now();
    }
    if (any(4) == 0) {
      const std::size_t node = any(remote->nodes.size());
      const milliseconds times[] = {20ms, 20ms, 1s, 3s};
      const Mood mood{any(2) ? Mood::well : static_cast<Mood::Kind>(any(6)), times[any(4)]};
      remote->nodes[node]->mood = mood;
      well_since[node] = mood.kind == Mood::well ? Clock::now() : Clock::time_point::max();
    }
    co_await async::sleep(milliseconds(any(5000)));
    bool is_there = false;
    for (std::size_t i = 0; i < well_since.size(); ++i)
      is_there |= Clock::now() - 2s - remote->nodes[i]->mood.time > well_since[i];
    const Patience patience;
    const std::string said = co_await ask(patience.connect(remote->contact, remote->whole));
    ++lists.all;
    if (is_there && said.size() > 1) ++lists.lacking;
  }
}

// What remains: a node that answered nothing but its version, and slow ones, are missed by one list more.
TEST(Waiting, FindsWhoIsThereWhateverTheOthersDo) {
  Lists lists;
  for (unsigned seed = 1; seed <= 5; ++seed) async::testing::run_jumping(play_an_hour(seed, lists));
  EXPECT_LE(lists.lacking * 100, lists.all) << lists.lacking << " of " << lists.all;
}

}  // namespace
