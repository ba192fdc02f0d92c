/*
 * Checks the coroutine tools by running small programs through async::run and looking at what they
 * leave behind. Most tests hold only results and expectations, while a coroutine beside them does
 * the waiting, which needs a running loop. It takes references to the test's locals, which outlive
 * the run. Shared helpers supply values, errors and work that hangs, so that limits and races have
 * something to cancel.
 */
#include "async/async.hpp"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <gtest/gtest.h>
#include <mutex>
#include <numeric>
#include <thread>

#include "async/holding.hpp"
#include "async/party.hpp"
#include "async/semaphore.hpp"
#include "async/shared.hpp"
#include "logging/log.hpp"

using namespace std::chrono_literals;

namespace {

// Ends after at most 6 ms with its number, or with an error for numbers that end in 3, but hangs
// for an hour at 49, 99 and so on. So members(49) ends by itself and members(50) has to be
// cancelled.
Async<int> member(int i) {
  co_await async::sleep(std::chrono::milliseconds(i % 7));
  if (i % 10 == 3) throw Error("dead");
  if (i % 50 == 49) co_await async::sleep(1h);
  co_return i;
}

std::vector<Async<int>> members(int count) {
  std::vector<Async<int>> all;
  for (int i = 0; i < count; ++i) all.push_back(member(i));
  return all;
}

std::string run_and_catch(Async<void> work) {
  try {
    async::run(std::move(work));
  } catch (...) {
    return chain(std::current_exception());
  }
  return "no error";
}

Async<void> fail_late() {
  co_await async::sleep(1ms);
  throw Error("late");
}

TEST(Async, RunReturnsTheResultAndTheError) {
  EXPECT_EQ(async::run(member(5)), 5);
  EXPECT_EQ(run_and_catch(fail_late()), "late");
  EXPECT_EQ(run_and_catch(async::readable(-1)), "assign: Bad file descriptor [system:9]");  // no place in the sources
}

TEST(Async, AllGivesAValueOrAnErrorForEachMember) {
  auto results = async::run(async::all(members(49)));
  ASSERT_EQ(results.size(), 49u);
  for (int i = 0; i < 49; ++i) {
    if (i % 10 == 3) {
      EXPECT_EQ(message_of(results[i].error()), "dead");
    } else {
      EXPECT_EQ(results[i].value(), i);
    }
  }
  EXPECT_TRUE(async::run(async::all(std::vector<Async<int>>())).empty());
}

TEST(Async, OnAllKeepsWhatItsCoroutinesHaveCaptured) {
  const std::vector<int> numbers{1, 2, 3};
  // The coroutine reads the captured number through the lambda and only after its sleep, so the
  // lambda has to live until the last member has ended. The sums are 11, 12 and 13, together 36.
  auto add = [of = std::make_unique<int>(10)](int number) -> Async<int> {
    co_await async::sleep(1ms);
    co_return *of + number;
  };
  const auto sums = async::run(async::on_all(numbers, std::move(add)));
  EXPECT_EQ(sums[0].value() + sums[1].value() + sums[2].value(), 36);
}

// Cancels its member and waits for it before it goes on.
struct Flag {
  bool& ended;
  ~Flag() { ended = true; }
};
// The flag is set when this coroutine's frame is destroyed. limited() looks at it right after
// catching TimedOut, so the work has to be gone before the limit throws.
Async<void> hang(bool& ended) {
  Flag flag{ended};
  co_await async::all(members(50));
}
Async<void> limited() {
  bool ended = false;
  try {
    co_await async::with_time_limit(20ms, hang(ended));
    ADD_FAILURE() << "no time limit";
  } catch (const async::TimedOut& error) {
    EXPECT_EQ(error.message(), "timed out after 0.02 s");
  }
  EXPECT_TRUE(ended);
  EXPECT_EQ(co_await async::with_time_limit(1h, member(4)), 4);  // the caller itself was not cancelled
}
TEST(Async, TimeLimitEndsTheWork) { async::run(limited()); }

struct Silent : logging::TaskLog {
  void write(logging::Level, std::string_view) override {}
};

struct Working {
  int now = 0, most = 0;
  std::vector<int> order;
};
Async<void> work_with_permit(async::Semaphore permits, int number, Working& working) {
  auto permit = co_await permits.acquire();
  working.order.push_back(number);
  working.most = std::max(working.most, ++working.now);
  // Declared after the permit and so destroyed before it: the count goes down before the next one
  // can get the permit. The other way round, most could reach 4 with three permits.
  struct End {
    Working& working;
    ~End() { --working.now; }
  } end{working};
  co_await async::sleep(1ms);
}
Async<void> share_permits() {
  async::Semaphore permits(3);
  Working working;
  auto members = [&](int count) {
    std::vector<Async<void>> all;
    for (int i = 0; i < count; ++i) all.push_back(work_with_permit(permits, i, working));
    return async::all(std::move(all));
  };
  // Some give up while they wait, some while they have a permit, some just when they get one.
  for (int round = 0; round < 50; ++round)
    co_await async::race(members(30), async::sleep(std::chrono::microseconds(round * 100)));
  // The rounds before may have cancelled members at any point. A permit lost there would keep most
  // below 3, one given back twice would let it reach 4.
  working = {};
  co_await async::with_time_limit(10s, members(30));
  EXPECT_EQ(working.most, 3);
  EXPECT_TRUE(std::ranges::is_sorted(working.order));
  EXPECT_EQ(working.order.size(), 30u);
}
TEST(Async, PermitsLimitWhatHappensAtOnce) { async::run(share_permits()); }

Async<void> work_for(std::string party, const async::Semaphore& permits, std::vector<std::string>& order) {
  co_await async::in_name_of(party,
                             [](const async::Semaphore& shared, std::vector<std::string>& served) -> Async<void> {
                               const auto permit = co_await shared.acquire();
                               served.push_back(co_await async::blocking([] { return async::current_party(); }));
                               co_await async::sleep(1ms);
                             }(permits, order));
}
Async<void> take_turns() {
  const async::Semaphore one(1), half({.permits = 8, .reserve = 1});
  std::vector<std::string> order;
  std::vector<Async<void>> work;
  // All twenty of the flood ask first, yet only one of the first four served is theirs: it finds
  // the permit free, then each of the three guests goes before the flood's second.
  for (int i = 0; i < 20; ++i) work.push_back(work_for("flood", one, order));
  for (int i = 0; i < 3; ++i) work.push_back(work_for("guest " + std::to_string(i), one, order));
  co_await async::all(std::move(work));
  EXPECT_EQ(order.size(), 23u);
  EXPECT_EQ(std::ranges::count(order.begin(), order.begin() + 4, "flood"), 1);

  std::vector<async::Semaphore::Permit> held;
  const auto take = [&]() -> Async<void> { held.push_back(co_await half.acquire()); };
  // Of eight permits one party gets four here, and its fifth request still waits after 10 ms
  // although four are free. Another party does get one.
  for (int i = 0; i < 4; ++i) co_await take();
  EXPECT_EQ((co_await async::race(take(), async::sleep(10ms))).index(), 1u);  // the others are for somebody else
  co_await async::in_name_of("guest", take());
  held.clear();
  co_await take();
}
TEST(Async, AFloodHoldsUpOnlyWhoMakesIt) { async::run(take_turns()); }

Async<void> come_again(std::string party, int times, const async::Semaphore& permits, std::vector<std::string>& order) {
  for (int i = 0; i < times; ++i) co_await work_for(party, permits, order);
}
// Thirteen parties come again as soon as they were served, so each gets one turn in every
// thirteen. The guest's three turns must therefore lie within the first 39, though the floods ask
// for 240 in all.
Async<void> share_with_many() {
  const async::Semaphore one(1);
  std::vector<std::string> order;
  std::vector<Async<void>> work;
  for (int i = 0; i < 12; ++i) {
    if (i == 6) work.push_back(come_again("guest", 3, one, order));
    work.push_back(come_again("flood " + std::to_string(i), 20, one, order));
  }
  co_await async::all(std::move(work));
  EXPECT_EQ(std::count(order.begin(), order.begin() + 3 * 13, "guest"), 3);
}
TEST(Async, WhoeverWasServedLongestAgoIsNext) { async::run(share_with_many()); }

Async<void> note_party(std::vector<std::string>& parties) {
  parties.push_back(async::current_party());
  co_return;
}
Async<void> spawn_here(std::vector<std::string>& parties) {
  async::spawn(async::loops().front(), note_party(parties));
  async::spawn(co_await boost::asio::this_coro::executor, note_party(parties));
  while (parties.size() < 2) co_await async::sleep(1ms);
}
TEST(Async, WhatIsSpawnedCountsForItsLoopsParty) {
  std::vector<std::string> parties;
  async::run(async::in_name_of("guest", spawn_here(parties)));
  EXPECT_EQ(parties, (std::vector<std::string>{"", "guest"}));
}

TEST(Async, WhoeverHoldsMostGivesWay) {
  async::Stock stock(100);
  std::vector<std::string> ended;
  std::list<async::Holding> all;
  const auto hold = [&](const char* party, const char* name, std::size_t size) {
    all.emplace_back(stock, party, [&ended, name] { ended.emplace_back(name); }).hold(size);
  };
  // With c1 the sum becomes 20 + 20 + 10 + 45 + 10 = 105, over the stock of 100. Party a holds
  // most with 50, so a1 ends, the older of its two largest, which leaves 85.
  hold("a", "a1", 20), hold("a", "a2", 20), hold("a", "a3", 10);
  hold("b", "b1", 45);
  hold("c", "c1", 10);
  EXPECT_EQ(ended, std::vector<std::string>{"a1"});
  // An ended holding no longer counts, and hold() sets a size instead of adding to it. Without c1
  // and with b1 at 5, c2 brings the sum to 20 + 10 + 5 + 60 = 95, so nobody has to go until
  // make_room() picks c, who then holds most.
  all.front().hold(1000);  // has ended
  all.pop_back();
  all.back().hold(5);
  hold("c", "c2", 60);
  EXPECT_EQ(ended, std::vector<std::string>{"a1"});
  stock.make_room();
  EXPECT_EQ(ended, (std::vector<std::string>{"a1", "c2"}));
}

Async<void> fan_out(std::atomic<int>& wrong) {
  // Compares the log of the start with the current one after each wait, since coroutines with
  // other logs may run on the same thread in between. Having no log counts as wrong too.
  auto check = [&wrong, own = logging::current_task_log] {
    if (!own || logging::current_task_log != own) ++wrong;
  };
  for (int round = 0; round < 20; ++round) {
    co_await async::race(async::all(members(100)), async::sleep(5ms));
    check();
    co_await async::race(async::blocking([check] {
                           check();
                           std::this_thread::sleep_for(2ms);
                           return 1;
                         }),
                         async::sleep(1ms));
    check();
    EXPECT_EQ(co_await async::computing([check, round] { return check(), round; }), round);
    check();
  }
}
Async<void> many(std::atomic<int>& wrong) {
  async::Latch done;
  std::atomic<int> left = 32;
  auto one = [](std::atomic<int>& lost, std::atomic<int>& count, async::Latch all_done) -> Async<void> {
    co_await fan_out(lost);
    // The count is touched for the last time before the latch is set, so many() may end and drop
    // it as soon as it wakes.
    if (--count == 0) all_done.set();
  };
  for (int i = 0; i < 32; ++i)
    async::spawn(async::with_task_log(async::next_loop(), std::make_shared<Silent>()), one(wrong, left, done));
  co_await done.wait();
  EXPECT_EQ(logging::current_task_log, nullptr);
}
TEST(Async, TaskLogFollowsCoroutinesThroughRacesAndPools) {
  std::atomic<int> wrong = 0;
  async::run(many(wrong));
  EXPECT_EQ(wrong, 0);
}

TEST(Async, GivenUpBlockingWorkRunsToItsEnd) {
  std::atomic<bool> given_up = false, ended = false;
  async::run([](std::atomic<bool>& caller_left, std::atomic<bool>& work_ended) -> Async<void> {
    // Can't end before the caller has given it up, so the limit of 1 ms is sure to pass. Its last
    // 30 ms run while the main coroutine ends, and run() has to wait for them.
    auto work = async::blocking([&] {
      caller_left.wait(false);
      std::this_thread::sleep_for(30ms);
      work_ended = true;
    });
    try {
      co_await async::with_time_limit(1ms, std::move(work));
    } catch (const async::TimedOut& error) {
      EXPECT_EQ(error.message(), "timed out after 0.001 s");
    }
    EXPECT_FALSE(work_ended);
    caller_left = true;
    caller_left.notify_all();
  }(given_up, ended));
  EXPECT_TRUE(ended);
}

// The flag holds up the jobs that have begun for about 20 ms, while the rest queue behind them;
// only then does the order of the queue show.
Async<void> check_passwords(std::vector<int>& order) {
  std::atomic<bool> all_wait = false;
  std::mutex mutex;
  std::vector<Async<void>> checks;
  for (int i = 0; i < 100; ++i) {
    checks.push_back(async::checking_password([&, i] {
      all_wait.wait(false);
      std::lock_guard lock(mutex);
      order.push_back(i);
    }));
  }
  checks.push_back([](std::atomic<bool>& flag) -> Async<void> {
    co_await async::sleep(20ms);
    flag = true;
    flag.notify_all();
  }(all_wait));
  co_await async::all(std::move(checks));
}
TEST(Async, ANewPasswordIsCheckedBeforeThoseThatWait) {
  std::vector<int> order;
  async::run(check_passwords(order));
  const auto middle = order.begin() + 50;
  // Served in the order of asking, the halves would add up to 1225 and 3725. Serving the newest
  // first turns this round, even if a few early jobs had begun before.
  EXPECT_GT(std::reduce(order.begin(), middle), std::reduce(middle, order.end()));
}

Async<int> count_down(async::Shared& shared, int from) {
  if (from > 0) co_await shared.get(count_down(shared, from - 1), std::to_string(from));
  co_return from;
}
TEST(Async, SharedWorkMayAtOnceShareOther) {
  async::Shared shared;
  EXPECT_EQ(async::run(count_down(shared, 2)), 2);
}

// Both ask under the same key while the first is still asleep. The second gets the same work only
// if that is no older than it accepts: an hour ago lets it join, an hour ahead makes it start its
// own.
Async<bool> joins(std::chrono::steady_clock::time_point oldest) {
  async::Shared shared;
  const auto first = shared.join(async::sleep(50ms), "");
  const auto second = shared.join(async::sleep(0ms), "", oldest);
  co_await first->ended.wait();
  co_return second == first;
}
TEST(Async, NobodyJoinsWhatIsTooOldForHim) {
  EXPECT_TRUE(async::run(joins(std::chrono::steady_clock::now() - 1h)));
  EXPECT_FALSE(async::run(joins(std::chrono::steady_clock::now() + 1h)));
}

Async<void> wait_and_count(async::Latch latch, std::atomic<int>& count) {
  co_await latch.wait();
  ++count;
}
TEST(Async, LatchWakesEveryWaiterOnEveryLoop) {
  std::atomic<int> count = 0;
  auto work = [](std::atomic<int>& woken) -> Async<void> {
    async::Latch latch;
    for (int i = 0; i < 200; ++i) async::spawn(wait_and_count(latch, woken));
    EXPECT_FALSE(latch.is_set());
    std::thread([latch] { latch.set(); }).join();
    latch.set();
    co_await latch.wait();
    while (woken < 200) co_await async::sleep(1ms);
  };
  async::run(work(count));
}

Async<void> run_jobs(int& passes, std::vector<std::string>& failures) {
  auto pass = [&passes]() -> Async<void> {
    co_await async::sleep(1ms);
    if (++passes == 1) throw Error("first pass");
    co_await async::sleep(1h);
  };
  auto failed = [&failures](std::exception_ptr error) { failures.push_back(message_of(error)); };
  // The first pass fails after about 1 ms and the next whole second is at most 1 s off, so 1.1 s
  // are enough for a second pass. That one hangs for an hour, so there is no third.
  co_await async::race(async::every(1s, async::First::kAtOnce, pass, failed), async::sleep(1100ms));
}
TEST(Async, PeriodicJobSurvivesAFailureAndEndsWhenCancelled) {
  int passes = 0;
  std::vector<std::string> failures;
  async::run(run_jobs(passes, failures));
  EXPECT_EQ(passes, 2);
  EXPECT_EQ(failures, std::vector<std::string>{"first pass"});
}

Async<void> receive_signals(int& received) {
  // Catches the signal from the call on, not only once it is awaited. By default SIGUSR1 ends the
  // process, so the raise below would otherwise end the test.
  auto signals = async::each_signal(SIGUSR1, [&received] { ++received; });
  std::raise(SIGUSR1);  // before anybody waits
  co_await async::race(std::move(signals), async::sleep(20ms));
  std::raise(SIGUSR1);  // harmless when nobody does
}
TEST(Async, SignalsReachACoroutine) {
  int received = 0;
  async::run(receive_signals(received));
  EXPECT_EQ(received, 1);
}

// A program that ends drops what still waits or works, wherever it does: members before their callers, which they use.
struct Caller {
  std::atomic<int>& alive;
  std::atomic<int>* borrowers = nullptr;
  std::atomic<int> lent = 0;

  Caller(std::atomic<int>& count, std::atomic<int>* lender) : alive(count), borrowers(lender) {
    ++alive;
    if (borrowers) ++*borrowers;
  }
  // Each member counts itself in its caller's lent, which lies in the caller's frame. Were the
  // caller destroyed first, lent would not be 0 here, and its members would later write to freed
  // memory.
  ~Caller() {
    EXPECT_EQ(lent, 0);
    if (borrowers) --*borrowers;
    --alive;
  }
};
// With depth 2 it makes 1 + 3 + 9 = 13 callers. The innermost sleep again and again for no time,
// and the races above them can't end by themselves, since nobody sets the latch.
Async<void> call_members(std::atomic<int>& alive, std::atomic<int>* lender, int depth) {
  Caller self(alive, lender);
  if (depth == 0)
    while (true) co_await async::sleep(0ms);
  std::vector<Async<void>> calls;
  for (int i = 0; i < 3; ++i) calls.push_back(call_members(alive, &self.lent, depth - 1));
  co_await async::race(async::all(std::move(calls)), async::race(async::all(members(50)), async::Latch().wait()));
}
Async<void> leave_behind(std::atomic<int>& alive) {
  for (int i = 0; i < 20; ++i) async::spawn(call_members(alive, nullptr, 2));
  while (alive < 20 * 13) co_await async::sleep(1ms);
  co_await async::sleep(10ms);
}
TEST(Async, EndOfTheProgramDropsWaitingCoroutines) {
  std::atomic<int> alive = 0;
  async::run(leave_behind(alive));
  EXPECT_EQ(alive, 0);
}

}  // namespace
