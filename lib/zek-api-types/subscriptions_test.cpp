#include "zek-api-types/subscriptions.hpp"

#include <gtest/gtest.h>

namespace zek {
namespace {

TEST(Subscriptions, AreReadInAllSpellingsAndWrittenInOne) {
  const auto state = schema::read_json<CachedSubscriptionState>(
      R"({"node_info":{"a":null,"b":{"status":"Active","level":"p","serverid":"x"},"c":{"status":"new","level":"gold"}}})");
  EXPECT_EQ(schema::write_json(state, json::Writer::Order::declared),
            R"({"node_info":{"a":null,"b":{"status":"active","level":"Premium"},)"
            R"("c":{"status":"new","level":"Unknown"}}})");
  EXPECT_THROW(schema::read_json<SubscriptionStatus>(R"("ACTIVE")"), Error);
  EXPECT_EQ(schema::read_json<SubscriptionLevel>(R"("")"), SubscriptionLevel::none);
  EXPECT_EQ(schema::read_json<SubscriptionInfo>(R"({"status":"New","validdirectory":"x"})").serverid, "x");
}

TEST(Subscriptions, OnlyKnownLevelsAreCompared) {
  using enum RemoteSubscriptionState;
  for (
      const auto& [nodes, state] : std::initializer_list<std::pair<std::string_view, RemoteSubscriptionState>>{
          {R"({"a":null})", unknown},
          {R"({"a":null,"b":{"status":"new","level":"p"},"c":{"status":"active","level":"p"}})", active},
          {R"({"a":{"status":"active","level":"?"},"b":{"status":"active","level":"c"},"c":{"status":"active","level":"p"}})",
           mixed},
          {R"({"a":null,"b":{"status":"active","level":"c"},"c":{"status":"notfound","level":""}})", none}})
    EXPECT_EQ(summarize_subscription_state(schema::read_json<NodeSubscriptions>(nodes)), state) << nodes;
}

}  // namespace
}  // namespace zek
