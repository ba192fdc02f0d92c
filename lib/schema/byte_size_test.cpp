/*
 * Runs a table of texts through parse(), to_string() and bytes() and compares the resulting line,
 * or the error's message, with the expected one.
 */
#include "schema/byte_size.hpp"

#include <gtest/gtest.h>

#include "text/testing.hpp"

namespace schema {
namespace {

TEST(ByteSizes, AreReadAsPeopleWriteThem) {
  auto read = [](std::string_view text) {
    return outcome([&] {
      ByteSize size = ByteSize::parse(text);
      // What to_string() writes must read back as the same number of bytes.
      EXPECT_EQ(ByteSize::parse(size.to_string()).bytes(), size.bytes());
      return fmt::format("{} = {}", size.to_string(), size.bytes());
    });
  };
  // Space is dropped before the unit but not before the number, and only a small i marks a binary
  // unit. -0 passes because it isn't less than 0.
  std::pair<std::string_view, std::string_view> cases[] = {
      {"512MiB", "512 MiB = 536870912"},
      {"512 mib", "512 MiB = 536870912"},
      {"512MIB", "invalid float literal"},
      {"1.5t", "1.5 TB = 1500000000000"},
      {"100 b", "100 B = 100"},
      {"100ib", "100 B = 100"},
      {"2.5e-1K", "0.25 KB = 250"},
      {"-0", "-0 B = -0"},
      {"-1K", "byte size may not be negative"},
      {" 5G", "invalid float literal"},
      {"  ", "cannot parse float from empty string"},
      {"inf", "invalid float literal"},
      {"B", "cannot parse float from empty string"},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(read(text), expected) << text;
}

}  // namespace
}  // namespace schema
