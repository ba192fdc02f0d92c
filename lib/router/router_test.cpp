/*
 * Tests routing, permissions and the collecting of records. A small constant tree of typed
 * functions is called through the same lookup and handlers that the router offers, permission
 * expressions are checked against a user database with fixed answers, and a source without end
 * shows that a list can't grow without limit.
 */
#include "router/router.hpp"

#include <gtest/gtest.h>

#include "text/testing.hpp"
#include "text/utf8.hpp"

using namespace schema;

namespace {

struct Greet {
  std::string name;
  std::optional<std::uint32_t> times;

  static constexpr auto fields() {
    return Fields{field<&Greet::name>("Who is greeted."), field<&Greet::times>("How often.")};
  }
};
struct Greeting {
  std::string text;

  static constexpr auto fields() { return Fields{field<&Greeting::text>("The greeting.")}; }
};

}  // namespace

namespace router {
namespace {

// times = 3 gives three equal greetings, 0 an empty list and an absent value one. The id is
// dereferenced unchecked, so the caller has to set it.
std::vector<Greeting> greet(Greet parameters, RpcEnvironment env) {
  return std::vector(parameters.times.value_or(1), Greeting{"Hello " + parameters.name + " from " + *env.auth_id()});
}
// The text goes out as it stands, while the type in Written still supplies the schema.
Async<Written<std::vector<Greeting>>> greet_in_writing(Greet, RpcEnvironment) {
  co_return Written<std::vector<Greeting>>{R"([{"text":"Hello"}])"};
}
// Sleeps first, so that the error is thrown after the coroutine was suspended and has to travel
// through the waiting callers.
Async<void> fail(Greet parameters, RpcEnvironment) {
  co_await async::sleep(std::chrono::milliseconds(1));
  throw Error::http(404, "no {}", parameters.name);
}

constexpr ApiMethod kGreet = api_method<greet>({.description = "Greet somebody.", .access = &anybody});
// Without .access the default is superuser; call() below checks no permission, so that doesn't
// matter here.
constexpr ApiMethod kGreetInWriting = api_method<greet_in_writing>({.description = "Greet in writing."});
constexpr ApiMethod kFail = api_method<fail>({.description = "Fail."});
// The slot for DELETE stays null, which the test of failing lookups uses.
constexpr Router kPerson{.get = &kGreet, .put = &kGreetInWriting, .post = &kFail};
constexpr Router kPeople{.match_all = {"name", &kPerson}};
// Given out of order on purpose of the sort: the index lists "doors" before "people".
constexpr auto kChildren = branches({{"people", &kPeople}, {"doors", &kPerson}});

// Takes the way of a request without the permission check: split, look up, call, and turn an error
// into "status message". Works for handlers of type Call; std::get throws on the others.
std::string call(std::string_view http_method, std::string_view path) {
  PathParameters parameters;
  std::vector<std::string_view> components;
  // Empty pieces are dropped, so "/" has no components and stays at the root.
  for (std::string_view piece : text::split(path, '/'))
    if (!piece.empty()) components.push_back(piece);
  const ApiMethod* method = lookup_method(index_of<kChildren>, components, http_method, parameters);
  if (!method) return "nothing there";
  RpcEnvironment env(RpcEnvironmentType::command_line);
  env.set_auth_id("root@pam");
  try {
    // The path parameters are all the parameters the method gets, which is why "times" is absent
    // in these tests.
    return async::run(std::get<ApiMethod::Call>(method->handler)(JsonValue(parameters), env)).bytes();
  } catch (const Error& error) {
    return fmt::format("{} {}", error.status(), error.message());
  }
}

TEST(Router, FindsAndCallsTypedFunctions) {
  EXPECT_EQ(call("GET", "/"), R"([{"subdir":"doors"},{"subdir":"people"}])");
  // %70 is "p", so branch names are compared after decoding; %C3%B6 is the UTF-8 form of "ö". The
  // plus sign stays, as in a path it doesn't stand for a space.
  EXPECT_EQ(call("GET", "/%70eople/J%C3%B6rg+x"), "[{\"text\":\"Hello J\u00F6rg+x from root@pam\"}]");
  EXPECT_EQ(call("PUT", "/people/Eve"), R"([{"text":"Hello"}])");
  EXPECT_EQ(call("POST", "/people/Eve"), "404 no Eve");
  // In turn: a method without a slot, an empty slot, a name that isn't UTF-8, an unknown branch,
  // and a component below a node that has no children.
  for (auto [method, path] : {std::pair{"HEAD", "/"},
                              {"DELETE", "/people/Eve"},
                              {"GET", "/people/%FF"},
                              {"GET", "/nope"},
                              {"GET", "/people/a/b"}})
    EXPECT_EQ(call(method, path), "nothing there") << path;
}

// Every id holds the same privileges, and those on one path alone, so the results for privileges
// depend on the path and the mask. The last path asked for is kept in a mutable member, since the
// lookup is const.
struct Users : UserInfo {
  mutable std::string asked;
  bool is_superuser(std::string_view id) const override { return id == "root@pam"; }
  bool is_group_member(std::string_view user, std::string_view group) const override {
    return user == "eve@pam" && group == "admins";
  }
  std::uint64_t lookup_privs(std::string_view, std::span<const std::string_view> path) const override {
    asked = fmt::format("{}", fmt::join(path, "|"));
    return asked == "resource|a|b" ? 0b0110 : 0;
  }
};

TEST(Permissions, AreDecidedByExpression) {
  Users users;
  PathParameters parameters{{"remote", "a/b"}, {"userid", "eve@pam"}};
  auto allowed = [&](const Permission& permission, std::optional<std::string_view> id) {
    return check_api_permission(permission, id, parameters, users);
  };
  EXPECT_TRUE(allowed(world, {}));
  EXPECT_FALSE(allowed(anybody, {}));
  EXPECT_TRUE(allowed(only_user("eve@pam"), "eve@pam"));
  EXPECT_FALSE(allowed(only_user("eve@pam"), "bob@pam"));
  EXPECT_TRUE(allowed(group_member("admins"), "eve@pam"));
  EXPECT_FALSE(allowed(group_member("admins"), {}));
  EXPECT_TRUE(allowed(user_param("userid"), "eve@pam"));
  // Ids are compared exactly, including case.
  EXPECT_FALSE(allowed(user_param("userid"), "Eve@pam"));
  EXPECT_TRUE(allowed(privilege("resource/{remote}", 0b0110), "eve@pam"));
  // Shows the path of the latest lookup, so it must follow the check directly.
  EXPECT_EQ(users.asked, "resource|a|b");
  // 0110 covers just one bit of 1100: not enough for privilege, but enough for any_privilege.
  EXPECT_FALSE(allowed(privilege("resource/{remote}", 0b1100), "eve@pam"));
  EXPECT_TRUE(allowed(any_privilege("resource/{remote}", 0b1100), "eve@pam"));
  // An empty mask is covered by whatever is held, yet has no bit that any_privilege could find.
  EXPECT_TRUE(allowed(privilege("resource/{remote}", 0), "eve@pam"));
  EXPECT_FALSE(allowed(any_privilege("resource/{remote}", 0), "eve@pam"));
  EXPECT_FALSE(allowed(privilege("system", 1), "eve@pam"));
  // Denied for the missing parameter, although the mask is empty; root passes next because
  // superusers are let in before the expression is looked at.
  EXPECT_FALSE(allowed(privilege("resource/{missing}", 0), "eve@pam"));
  EXPECT_TRUE(allowed(privilege("resource/{missing}", 1), "root@pam"));
  static constexpr Permission both[] = {anybody, superuser};
  // eve@pam meets anybody but not superuser, so the two ways of combining differ.
  EXPECT_FALSE(allowed(all_of(both), "eve@pam"));
  EXPECT_TRUE(allowed(any_of(both), "eve@pam"));
  // An empty all_of holds even without an id.
  EXPECT_TRUE(allowed(all_of({}), {}));
  EXPECT_FALSE(allowed(any_of({}), "eve@pam"));
}

// Each record is 1 MiB of the digit 1, which is a valid JSON number, and next() never returns an
// empty optional. Only the count kept in own can end the loop.
struct Endless : RecordSource {
  json::Memory own;
  Async<std::optional<Item>> next() override { co_return Item(std::string(1 << 20, '1')); }
  json::Memory* memory() override { return &own; }
};

TEST(Records, FillNoListWithoutEnd) {
  EXPECT_EQ(outcome([] { async::run(collect_records(std::make_unique<Endless>())); }),
            "what is read takes more than 256 MiB of memory");
}

}  // namespace
}  // namespace router
