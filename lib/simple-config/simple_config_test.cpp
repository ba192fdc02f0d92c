/*
 * Checks reading, writing and the merging of comments by tables of input and expected text. Errors
 * are compared like results, as their message, so a case can expect either. Settings accepts
 * unknown keys through its OtherMembers, while Strict has no such member and shows how an unknown
 * key is refused.
 */
#include "simple-config/simple_config.hpp"

#include <gtest/gtest.h>

#include "schema/record.hpp"
#include "text/testing.hpp"

using namespace schema;

struct Settings {
  std::optional<std::string> proxy, name;
  std::optional<std::int64_t> port;
  std::optional<bool> enable;
  OtherMembers others;

  static constexpr auto fields() {
    return Fields{field<&Settings::proxy>(), field<&Settings::name>(StringSchema{.min_length = 1}),
                  field<&Settings::port>(IntegerSchema{.maximum = 65535}), field<&Settings::enable>(),
                  schema::others<&Settings::others>()};
  }
};
struct Strict {
  std::optional<std::string> a;

  static constexpr auto fields() { return Fields{field<&Strict::a>()}; }
};
namespace simple_config {
namespace {

template <class T>
std::string read(std::string_view text) {
  return outcome([&] { return json::to_text(parse_simple_config(schema::describe<T>::record.schema, text)); });
}

// The cases cover the description block with its line ends, blanks around entries, the last of two
// equal keys winning, and line numbers that count from 0.
TEST(SimpleConfig, Reads) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"", "{}"},
      {"# one\n#\r\n#two\n\n # three\nport:8443", R"({"description":" one\n\ntwo\n","port":8443})"},
      {"\n# no description\n  proxy:  host:80 \nenable: Yes\r\n", R"({"enable":true,"proxy":"host:80"})"},
      {"port: 1\nport: 2\nfree:\n", R"({"free":"","port":2})"},
      {"#a\n\nname:", "line 2: value must be at least 1 characters long"},
      {"port", "line 0: missing colon to separate key from value"},
      {" : x", "line 0: empty key not allowed"},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(read<Settings>(text), expected) << text;
  EXPECT_EQ(read<Strict>("a : 1"), "line 0: invalid key 'a ' and schema does not allow additional properties");
}

// Null members vanish and members come out sorted by key. The no-break space at the end of a value
// is trimmed like a blank.
TEST(SimpleConfig, Writes) {
  auto write = [](std::string_view json) {
    return outcome([&] { return write_simple_config(schema::describe<Settings>::record.schema, json::parse(json)); });
  };
  std::pair<std::string_view, std::string_view> cases[] = {
      {"{}", ""},
      {R"({"port":5,"enable":true,"free":null,"description":"x\ny"})", "#x\n#y\nenable: true\nport: 5\n"},
      {R"({"free":"a\nport: 1"})", "value for free contains control characters"},
      {R"({"free":" a b\u00A0","name":"x "})", "free: a b\nname: x\n"},
      {R"({"name":" "})", "parameter verification failed - 'name': value must be at least 1 characters long"},
      {R"({"free":[]})", "arrays are not supported in config files"},
      {R"({"free":{}})", "complex objects are not supported in config files"},
      {R"({"port":70000})",
       "parameter verification failed - 'port': value must have a maximum value of 65535 (got 70000)"},
  };
  for (auto [json, expected] : cases) EXPECT_EQ(write(json), expected) << json;
}

TEST(SimpleConfig, KeepsComments) {
  const std::string_view before = "# by hand\n\n  b : 1\na: 2\n #c: 3\nb: 4\nd: 5\n# end";
  // No new line has the key b, so both old ones go, while d takes its new value in place. The
  // comment " #c: 3" doesn't count as an entry, so c is new and lands at the end.
  EXPECT_EQ(keep_comments(before, "a: 2\nc: 6\nd: 7\n"), "# by hand\n\na: 2\n #c: 3\nd: 7\n# end\nc: 6\n");
  EXPECT_EQ(keep_comments("", "a: 2\nc: 6\n"), "a: 2\nc: 6\n");
}

}  // namespace
}  // namespace simple_config
