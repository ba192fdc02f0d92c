/*
 * Runs texts through the JSON reader and writer and compares what comes out: values as text
 * written anew, errors by their message. Reading and writing are tested as a pair, so a failing
 * case may have its cause on either side. Tables keep an input next to what is expected of it.
 */
#include <cmath>
#include <gmock/gmock.h>

#include "json/reader.hpp"
#include "json/writer.hpp"
#include "text/testing.hpp"

namespace json {
namespace {

// The message of the error that parsing ends in, or "no error" where there is none.
std::string failure(std::string_view text) {
  return outcome([&] { parse(text); });
}

TEST(Json, ReadsAndWritesTheSameValues) {
  std::pair<std::string_view, std::string_view> cases[] = {
      // read, written
      {" [ 1 , -2 , 3.5 , true , false , null ] ", "[1,-2,3.5,true,false,null]"},
      {R"({"b":{},"a":[],"b":1})", R"({"a":[],"b":1})"},
      {R"("\u00fc\ud83d\ude00\/\n\u0001\u007f")", "\"\u00FC\U0001F600/\\n\\u0001\x7F\""},
      {"18446744073709551615", "18446744073709551615"},
      {"18446744073709551616", "1.8446744073709552e19"},
      {"-9223372036854775808", "-9223372036854775808"},
      {"-9223372036854775809", "-9.223372036854776e18"},
      {"-0", "-0.0"},
      {"0.00001", "0.00001"},
      {"0.000001", "1e-6"},
      {"1e15", "1000000000000000.0"},
      {"1E+16", "1e16"},
      {"1.5e300", "1.5e300"},
      {"1e-999", "0.0"},
  };
  for (auto [text, written] : cases) {
    EXPECT_EQ(to_text(parse(text)), written) << text;
    // The written form has to be stable: read again, it gives itself. A number that changed with a
    // second pass would show here.
    EXPECT_EQ(to_text(parse(written)), written);
  }
  // No text can give NaN, so it is put in directly.
  EXPECT_EQ(to_text(JsonValue(NAN)), "null");
}

// Columns count what lies before the reader's position, so an error at the very first character is
// at column 0.
TEST(Json, SaysWhatIsWrongAndWhere) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"", "EOF while parsing a value at line 1 column 0"},
      {"{\"a\":1,\n\"b\" 2}", "expected `:` at line 2 column 4"},
      {"[1,]", "trailing comma at line 1 column 3"},
      {"{\"a\":1,}", "trailing comma at line 1 column 7"},
      {"[1 2]", "expected `,` or `]` at line 1 column 3"},
      {"{1:2}", "key must be a string at line 1 column 1"},
      {"[1", "EOF while parsing a list at line 1 column 2"},
      {"{\"a\":1", "EOF while parsing an object at line 1 column 6"},
      {"tru", "EOF while parsing a value at line 1 column 0"},
      {"trap", "expected ident at line 1 column 0"},
      {"NaN", "expected value at line 1 column 0"},
      {"1 2", "trailing characters at line 1 column 2"},
      {"1e999", "number out of range at line 1 column 5"},
      {"\"\xFF\"", "invalid UTF-8 in JSON text"},
  };
  for (auto [text, message] : cases) EXPECT_EQ(failure(text), message) << text;
  for (std::string_view wrong :
       {"01", "-", "1.", ".5", "1e", "+1", "\"\n\"", "\"\\x\"", "\"\\u12\"", "\"\\ud800\"", "'a'", "[}"})
    EXPECT_NE(failure(wrong), "no error") << wrong;
}

TEST(Json, LimitsNesting) {
  EXPECT_EQ(failure(std::string(127, '[') + std::string(127, ']')), "no error");
  // The 128th bracket ends it, long before that many nested calls could exhaust the stack.
  EXPECT_THAT(failure(std::string(500'000, '[')), testing::StartsWith("recursion limit exceeded"));
}

TEST(Json, IndentsForReaders) {
  EXPECT_EQ(to_indented_text(parse(R"({"b":{},"a":[1,{"x":"\n"}]})")),
            "{\n  \"a\": [\n    1,\n    {\n      \"x\": \"\\n\"\n    }\n  ],\n  \"b\": {}\n}");
}

// Members are sorted by their bytes, so "B" comes before "a", and a null is refused even inside a
// list.
TEST(Json, WritesOneCanonicalForm) {
  EXPECT_EQ(encode_canonical_json(parse(R"({"b":1,"B":"\t\"","a":[true,1.5]})")),
            R"({"B":"\t\"","a":[true,1.5],"b":1})");
  EXPECT_THROW(encode_canonical_json(parse(R"({"a":[null]})")), Error);
}

}  // namespace
}  // namespace json
