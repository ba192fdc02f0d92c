#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "installer/rendering.hpp"
#include "json/reader.hpp"
#include "text/error.hpp"
#include "text/testing.hpp"

namespace installer {
namespace {

TEST(Addresses, HaveOneForm) {
  struct {
    const char *given, *text;
  } const cidrs[] = {
      {"192.0.2.7", "192.0.2.7/32"},
      {"192.0.2.7/0", "192.0.2.7/0"},
      {"192.0.2.07/24", "invalid IP address"},
      {"192.0.2.7/33", "invalid netmask"},
      {"192.0.2.7/", "invalid netmask"},
      {"2001:DB8:0:0:1:0:0:1/64", "2001:db8::1:0:0:1/64"},
      {"::ffff:192.0.2.7", "::ffff:192.0.2.7/128"},
      {"::192.0.2.7", "::c000:207/128"},
      {"::7", "::7/128"},
      {"2001:db8::1/129", "invalid netmask"},
  };
  for (const auto& [given, text] : cidrs) EXPECT_EQ(outcome([&] { return Cidr::parse(given).to_string(); }), text);

  EXPECT_EQ(MacAddress::parse("a:b:0c:DD:ee:f").text, "0A:0B:0C:DD:EE:0F");
  for (const char* wrong : {"", "00:11:22:33:44", "00:11:22:33:44:55:66", "00:11:22:33:44:GG", "00:11:22:33:44:100"})
    EXPECT_THROW(MacAddress::parse(wrong), Error) << wrong;
}

TEST(Fqdn, NeedsAHostAndADomain) {
  const std::string longest(63, 'a');
  for (const std::string& good : {std::string("web1.example.com"), longest + ".b", std::string("1a.2")})
    EXPECT_EQ(outcome([&] { check_fqdn(good); }), "no error");
  EXPECT_EQ(outcome([] { check_fqdn("web"); }), "missing hostname part");
  EXPECT_EQ(outcome([] { check_fqdn("12.example.com"); }), "hostname cannot be purely numeric");
  for (const std::string& wrong : {std::string("a.b."), std::string("-a.b"), std::string("a_.b"), longest + "a.b"})
    EXPECT_THAT(outcome([&] { check_fqdn(wrong); }), testing::HasSubstr("Invalid part: '")) << wrong;
  EXPECT_EQ(outcome([] { check_fqdn(std::string(254, 'a')); }), "FQDN too long: 254 > 253");
}

TEST(TargetFilters, MatchWholeTexts) {
  const JsonValue info = json::parse(R"({"a/b": "1", "m~n": "2", "": "3", "flag": true, "list": ["x", "y"],
                                         "name": "Box äé [7]\nend", "empty": ""})");
  struct {
    const char *pointer, *pattern;
    bool fits;
  } const cases[] = {
      {"/a~1b", "1", true},
      {"/m~0n", "2", true},
      {"/", "3", true},
      {"/list/1", "y", true},
      {"/list/01", "y", false},
      {"/list/2", "*", false},
      {"/list/-", "*", false},
      {"", "*", false},
      {"name", "*", false},
      {"/flag", "*", false},
      {"/nosuch/deeper", "*", false},
      {"/empty", "*", true},
      {"/empty", "?", false},
      {"/name", "Box*", true},
      {"/name", "Box", false},
      {"/name", "box*", false},
      {"/name", "Box ?? [[]7[]]*", true},
      {"/name", "[A-C]o[!a-w]*end", true},
      {"/name", "Box [*", false},
      {"/name", "Box .. .*", false},
      {"/name", "[z-a]*", false},
  };
  for (const auto& [pointer, pattern, expected] : cases)
    EXPECT_EQ(fits({{pointer, pattern}}, info), expected) << pointer << " " << pattern;
}

TEST(FilesystemOptions, BelongToTheirFilesystem) {
  auto rewritten = [](const char* text) {
    return outcome([&] { return schema::write_json(schema::read_json<FilesystemOptions>(text)); });
  };
  EXPECT_EQ(rewritten(R"({"raid": "raidz-2", "hdsize": 32, "filesystem": "zfs"})"),
            R"({"filesystem":"zfs","hdsize":32.0,"raid":"RAIDZ-2"})");
  EXPECT_EQ(rewritten(R"({"filesystem": "xfs"})"), R"({"filesystem":"xfs"})");
  EXPECT_THAT(rewritten(R"({"filesystem": "ext4", "raid": "RAID1"})"), testing::HasSubstr("unknown field `raid`"));
  EXPECT_THAT(rewritten(R"({"filesystem": "btrfs", "raid": "RAIDZ-1"})"), testing::HasSubstr("unknown variant"));
  EXPECT_THAT(rewritten(R"({"filesystem": "zfs", "raid": "Raid1"})"), testing::HasSubstr("unknown variant"));
  EXPECT_THAT(rewritten(R"({"raid": "RAID1"})"), testing::HasSubstr("missing field `filesystem`"));
}

}  // namespace
}  // namespace installer
