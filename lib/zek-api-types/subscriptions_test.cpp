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

}  // namespace
}  // namespace zek
