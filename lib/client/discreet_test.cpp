/*
 * Checks hide_secrets with secrets that stand plain, percent-encoded or JSON-escaped, directly
 * after one another, cut short, or behind stray escape signs.
 */
#include "client/discreet.hpp"

#include <gtest/gtest.h>

namespace client {
namespace {

TEST(HideSecrets, FindsThemInAllTheirForms) {
  struct Case {
    std::string_view text, shown;
  };
  // The empty secret must change nothing.
  const ToldSecrets secrets{ToldSecret::of("5ec4e700-\"ab\"/1"), ToldSecret::of("abc"), ToldSecret::of("")};
  for (const auto& [text, shown] : {
           Case{R"(apitoken=a=5ec4e700-"ab"/1,fingerprint=AA)", "apitoken=a=***,fingerprint=AA"},
           Case{R"(5ec4e700%2D%22ab%22%2f1%)", "***%"},
           Case{R"("5ec4e700-\"ab\"\/1" 5ec4e700\u002d\u0022ab\u0022/15ec4e700-"ab"/1)", R"("***" ******)"},
           Case{"5ec4e70 5ec4e75 %5 \\", "5ec4e70 5ec4e75 %5 \\"},
           Case{"ababcabd %abc \\uabc %%61bc", "ab***abd %*** \\u*** %***"},
           Case{"", ""},
       })
    EXPECT_EQ(hide_secrets(std::string(text), secrets), shown);
}

}  // namespace
}  // namespace client
