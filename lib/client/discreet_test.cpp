#include "client/discreet.hpp"

#include <gtest/gtest.h>

namespace client {
namespace {

TEST(HideSecret, FindsItInAllItsForms) {
  struct Case {
    std::string_view text, shown;
  };
  const std::string_view secret = "5ec4e700-\"ab\"/1";
  for (const auto& [text, shown] : {
           Case{R"(apitoken=a=5ec4e700-"ab"/1,fingerprint=AA)", "apitoken=a=***,fingerprint=AA"},
           Case{R"(5ec4e700%2D%22ab%22%2f1%)", "***%"},
           Case{R"("5ec4e700-\"ab\"\/1" 5ec4e700\u002d\u0022ab\u0022/1)", R"("***" ***)"},
           Case{"cut short: 5ec4e700-\"a", "cut short: ***"},
           Case{"5ec4e70 5ec4e75 %5 \\", "5ec4e70 5ec4e75 %5 \\"},
       })
    EXPECT_EQ(hide_secret(text, secret), shown);
  EXPECT_EQ(hide_secret("abc", ""), "abc");
  EXPECT_EQ(hide_secret("abcabd", "abc"), "***abd");
}

}  // namespace
}  // namespace client
