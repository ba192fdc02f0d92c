#include <cmath>
#include <gmock/gmock.h>

#include "text/base64.hpp"
#include "text/number.hpp"
#include "text/quote.hpp"
#include "text/regex.hpp"
#include "text/system_error.hpp"
#include "text/testing.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

using testing::ElementsAre;

namespace text {
namespace {

TEST(Utf8, AcceptsExactlyTheWellFormedTexts) {
  for (std::string_view good : {"", "plain", "\xC3\xBC", "\xE2\x82\xAC", "\xF0\x9F\x98\x80", "\xF4\x8F\xBF\xBF"})
    EXPECT_TRUE(is_utf8(good)) << quoted(good);
  for (std::string_view bad :
       {"\x80", "\xC3", "a\xC0\x80", "\xED\xA0\x80", "\xE0\x80\x80", "\xF4\x90\x80\x80", "\xFF", "\xE2\x82"})
    EXPECT_FALSE(is_utf8(bad)) << to_hex(bad);
  EXPECT_EQ(to_utf8("a\xFFz"), "a\uFFFDz");
  EXPECT_EQ(count_characters("\u00FC\u20AC!"), 3u);
}

TEST(Utf8, TrimsUnicodeWhiteSpaceAndSplitsLines) {
  EXPECT_EQ(trim("\u2003 \ta b\u00A0\n"), "a b");
  EXPECT_EQ(trim("\u3000"), "");
  EXPECT_THAT(split_lines("a\r\nb\n\nc"), ElementsAre("a", "b", "", "c"));
  EXPECT_THAT(split_lines("a\n"), ElementsAre("a"));
  EXPECT_THAT(split(",a,", ','), ElementsAre("", "a", ""));
  EXPECT_THAT(split_words("\ta  b\r\n"), ElementsAre("a", "b"));
}

TEST(Number, ReadsIntegersAndSaysWhatIsWrong) {
  EXPECT_EQ(parse_integer("+5"), 5);
  EXPECT_EQ(parse_integer("007"), 7);
  EXPECT_EQ(parse_integer("-9223372036854775808"), INT64_MIN);
  for (std::string_view wrong : {"+", "-", "+-5", "++5", " 5", "5 ", "0x5", "1_000"})
    EXPECT_EQ(outcome([&] { parse_integer(wrong); }), "invalid digit found in string") << wrong;
  EXPECT_EQ(outcome([] { parse_integer(""); }), "cannot parse integer from empty string");
  EXPECT_EQ(outcome([] { parse_integer("9223372036854775808"); }), "number too large to fit in target type");
  EXPECT_EQ(outcome([] { parse_integer("-9223372036854775809"); }), "number too small to fit in target type");
  EXPECT_EQ(parse_unsigned("+255", 255), 255u);
  EXPECT_EQ(outcome([] { parse_unsigned("256", 255); }), "number too large to fit in target type");
  EXPECT_EQ(outcome([] { parse_unsigned("-1"); }), "invalid digit found in string");
}

TEST(SystemError, HasTwoForms) {
  EXPECT_EQ(SystemError(EACCES).message(), "Permission denied (os error 13)");
  EXPECT_EQ(named_system_error(EACCES), "EACCES: Permission denied");
  EXPECT_EQ(system_error(0), "unknown error");
}

TEST(Number, ReadsAndWritesFloats) {
  EXPECT_EQ(to_number("+1.5"), 1.5);
  EXPECT_EQ(to_number(".5"), 0.5);
  EXPECT_EQ(to_number("5."), 5.0);
  EXPECT_EQ(to_number("1E3"), 1000.0);
  EXPECT_EQ(to_number("1e999"), INFINITY);
  EXPECT_EQ(to_number("-1e-999"), 0.0);
  EXPECT_EQ(to_number("-Infinity"), -INFINITY);
  EXPECT_TRUE(std::isnan(*to_number("nan")));
  for (std::string_view wrong : {"", ".", "1e", "nan(1)", "0x1p3", "1,5", " 1", "+-1"})
    EXPECT_FALSE(to_number(wrong)) << wrong;
  EXPECT_EQ(format_number(2.0), "2");
  EXPECT_EQ(format_number(0.1), "0.1");
  EXPECT_EQ(format_number(1e21), "1000000000000000000000");
}

TEST(Quote, EscapesWhatCannotStandInAMessage) {
  EXPECT_EQ(quoted("a\"b\\\n\x01'\u00FC"), "\"a\\\"b\\\\\\n\\u{1}'\u00FC\"");
  EXPECT_EQ(one_of(std::vector<std::string_view>{"a", "b"}), "`a` or `b`");
  EXPECT_EQ(one_of(std::vector<std::string_view>{"a", "b", "c"}), "one of `a`, `b`, `c`");
}

TEST(Base64, KeepsBytesAndRefusesWrongTexts) {
  std::pair<std::string_view, std::string_view> vectors[] = {
      {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"fooba", "Zm9vYmE="}};
  for (auto [bytes, encoded] : vectors) {
    EXPECT_EQ(to_base64(bytes), encoded);
    EXPECT_EQ(from_base64(encoded), bytes);
  }
  EXPECT_EQ(to_base64_url("\xFB\xFF"), "-_8");
  EXPECT_EQ(from_base64_url("-_8="), "\xFB\xFF");
  for (std::string_view wrong : {"Zg=", "Z", "Zh==", "Z g=", "Zg==="}) EXPECT_FALSE(from_base64(wrong)) << wrong;
  EXPECT_EQ(to_base32("fooba"), "MZXW6YTB");
  for (std::string_view foob : {"MZXW6YQ", "mzxw6yq=", "MZXW6YR"}) EXPECT_EQ(from_base32(foob), "foob") << foob;
  for (std::string_view wrong : {"M", "MZX", "MZXW1"}) EXPECT_FALSE(from_base32(wrong)) << wrong;
  EXPECT_EQ(from_hex("00fF"), std::string("\0\xFF", 2));
  EXPECT_FALSE(from_hex("0g"));
}

TEST(Url, DecodesAndEncodes) {
  EXPECT_EQ(percent_decode("%6Eodes+%zz%2"), "nodes+%zz%2");
  EXPECT_EQ(percent_encode("a b/\u00FC~"), "a%20b%2F%C3%BC~");
  std::vector<std::pair<std::string, std::string>> expected{{"a", "1 2"}, {"b", ""}, {"c", "x=y"}, {"d", "\uFFFD"}};
  EXPECT_EQ(parse_form("a=1+2&&b&c=x=y&d=%FF"), expected);
}

constinit Regex name_pattern{R"(^[^\s:[:cntrl:]]+@\d\s?$)"};

TEST(Regexes, KnowUnicodeClassesAndTheAbsoluteEnd) {
  for (std::string_view good : {"user@1", "a.b\\@\u0663", "\u00FC@2\u2003"})
    EXPECT_TRUE(name_pattern.matches(good)) << good;
  for (std::string_view bad : {"us er@1", "us\u2003er@1", "a:b@1", "a\x01@1", "a@1 \n"})
    EXPECT_FALSE(name_pattern.matches(bad)) << quoted(bad);
}

TEST(Errors, KeepTheirCauseAndStatus) {
  std::exception_ptr error;
  try {
    try {
      throw Error::http(404, "no such remote '{}'", "a");
    } catch (...) {
      throw with_context("unable to read");
    }
  } catch (...) {
    error = std::current_exception();
  }
  EXPECT_EQ(message_of(error), "unable to read");
  EXPECT_EQ(chain(error), "unable to read: no such remote 'a'");
  EXPECT_EQ(chain(with_context("can't start: unable to read: no such remote 'a'", error)),
            "can't start: unable to read: no such remote 'a'");
  EXPECT_EQ(find_error<Error>(error)->status(), 404);
}

}  // namespace
}  // namespace text
