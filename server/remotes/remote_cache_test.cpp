/*
 * Exercises the cache on real files in a temporary directory of this process, with the clock
 * stopped at 1000 so that ages are exact. Some tests use `NamespacedCache` directly and compare
 * the stored text. Others go through `cached_or_fetched` with small coroutines as fetches, to see
 * when one is run, what the caller gets and what remains on disk.
 */
#include "server/remotes/remote_cache.hpp"

#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>

using server::NamespacedCache;

namespace {

using Names = std::map<std::string, std::string>;

class ApiCache : public testing::Test {
 protected:
  ApiCache() { mkdir(directory.c_str(), 0750); }
  ~ApiCache() override { std::filesystem::remove_all(directory); }

  std::string text() const {
    std::ifstream file(directory / "remote-a1/names.json");
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // Must be declared before `cache`, which is initialized from it.
  const std::filesystem::path directory = fmt::format("{}/api-cache-{}", testing::TempDir(), getpid());
  const NamespacedCache cache{"remote-a1", directory};
  sys::StoppedClock clock{1000};
};

TEST_F(ApiCache, EntriesAgeAndAreReplacedByNewerOnes) {
  EXPECT_FALSE(cache.get<Names>("names"));
  cache.set("names", Names{{"b", "x"}, {"a", "y"}}, 990);
  EXPECT_EQ(text(), R"({"timestamp":990,"value":{"a":"y","b":"x"}})");

  // The entry is from 990. At 985 it lies in the future, so any limit rejects it, but without a
  // limit it is found. The two extremes check that the age is computed without overflow.
  struct {
    std::int64_t now;
    std::optional<std::int64_t> max_age;
    bool found;
  } const cases[] = {{999, 10, true}, {1000, 10, false}, {985, 10, false},        {985, {}, true},
                     {990, 0, false}, {990, 1, true},    {1000, INT64_MAX, true}, {1000, INT64_MIN, false}};
  for (const auto& [now, max_age, found] : cases) {
    clock.set(static_cast<double>(now));
    EXPECT_EQ(cache.get<Names>("names", max_age).has_value(), found) << now;
  }

  clock.set(1000);
  // The stored entry of 990 is newer than 989, so its two names come back. At an equal timestamp
  // the new value wins.
  EXPECT_EQ(cache.set_if_newer("names", Names{{"old", ""}}, 989).size(), 2u);
  EXPECT_EQ(cache.set_if_newer("names", Names{{"same", ""}}, 990).size(), 1u);
  cache.set("names", Names{{"future", ""}}, 1001);  // the clock was set back since
  EXPECT_TRUE(cache.get_if_readable<Names>("names", "names"));
  // 1001 is greater than 1000 but still to come, so it doesn't count as newer and is overwritten.
  // Otherwise it would block all updates until the clock caught up.
  EXPECT_TRUE(cache.set_if_newer("names", Names{{"now", ""}}, 1000).contains("now"));
  std::ofstream(directory / "remote-a1/names.json") << "{";
  EXPECT_THROW(cache.get<Names>("names"), Error);
  // The broken entry is logged and counts as missing here, whereas `get` throws.
  EXPECT_TRUE(cache.set_if_newer("names", Names{{"good", ""}}, 1000).contains("good"));
  EXPECT_TRUE(cache.get<Names>("names")->value.contains("good"));
}

TEST_F(ApiCache, WhoIsForgottenComesBackWithNothing) {
  bool is_wanted = true;
  const NamespacedCache of_remote = cache.while_wanted([&] { return is_wanted; });
  const auto fetch = [&]() -> Async<Names> {
    co_await async::blocking([&] { cache.clear(); });
    is_wanted = false;
    co_return Names{{"late", ""}};
  };
  of_remote.set("names", Names{{"a", ""}}, 1000);
  EXPECT_TRUE(cache.get<Names>("names"));
  // A limit of 0 forces the fetch although there is an entry. The caller still gets the late
  // value, but `write` drops it because the remote is no longer wanted.
  EXPECT_EQ(async::run(server::cached_or_fetched(of_remote, "names", "names", 0, fetch())).size(), 1u);
  EXPECT_FALSE(cache.get<Names>("names"));
}

TEST_F(ApiCache, NamesCannotLeaveTheDirectory) {
  for (const char* name : {"", ".a", "-a", "a/b", "..", "\u00e4"}) {
    EXPECT_THROW(NamespacedCache(name, directory), Error) << name;
    // As a key, the name is refused by `path_of`, before anything is written.
    EXPECT_THROW(cache.set(name, Names(), 0), Error) << name;
  }
}

TEST_F(ApiCache, NothingIsAValueThatCanBeRemembered) {
  int fetched = 0;
  auto fetch = [&]() -> Async<std::optional<Names>> {
    ++fetched;
    co_return std::nullopt;
  };
  // The stored null is an entry whose value is empty, so the second round finds it. `fetch()` is
  // called both times, but its body runs once.
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(async::run(server::cached_or_fetched(cache, "names", "names", 10, fetch())));
  EXPECT_EQ(fetched, 1);
  EXPECT_EQ(text(), R"({"timestamp":1000,"value":null})");
}

TEST_F(ApiCache, WhatCannotBeStoredIsShownAndAMissingDirectoryIsMade) {
  const auto fetch = [&] {
    return async::run(
        server::cached_or_fetched(cache, "names", "names", 10, [] -> Async<Names> { co_return Names{{"new", ""}}; }()));
  };
  // This works while the directory is still empty. The file then put in its place makes taking the
  // lock fail, for reading as well as for storing, and both failures are just logged.
  std::filesystem::remove(directory);
  std::ofstream(directory) << "in its way";
  EXPECT_TRUE(fetch().contains("new"));
  std::filesystem::remove(directory);
  EXPECT_TRUE(fetch().contains("new"));
  EXPECT_TRUE(cache.get<Names>("names"));
}

Async<Names> fetch_after(async::Latch left, async::Latch begun) {
  begun.set();
  co_await left.wait();
  co_return Names{{"late", ""}};
}
Async<void> leave_before_the_answer(NamespacedCache cache) {
  const async::Latch left, begun;
  auto fetched = server::cached_or_fetched(cache, "names", "names", 10, fetch_after(left, begun));
  // The fetch can't end before `left` is set, so `begun` wins and the caller is gone while the
  // fetch is under way.
  co_await async::race(std::move(fetched), begun.wait());
  left.set();
  const auto is_stored = [&] { return cache.get<Names>("names").has_value(); };
  // Gives the abandoned fetch about ten seconds to store its value. The loop also ends when that
  // time is over, so the test looks once more afterwards.
  for (int pause = 0; pause < 2000 && !co_await async::blocking(is_stored); ++pause)
    co_await async::sleep(std::chrono::milliseconds(5));
}
TEST_F(ApiCache, WhatWasAskedForIsStoredWhenTheCallerHasGone) {
  async::run(leave_before_the_answer(cache));
  EXPECT_TRUE(cache.get<Names>("names"));
}

}  // namespace
