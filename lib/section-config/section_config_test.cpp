/*
 * Tests section files mostly as round trips: rewrite() parses a text and writes it again, and the
 * result is either the new text or the error message, so good and bad input are compared in the
 * same way. The sample remotes cover two section types with one record, User and Token two types
 * with a record each. The last test uses SectionConfigData alone, with plain strings as records.
 */
#include <gmock/gmock.h>

#include "section-config/remote_sample.hpp"
#include "text/testing.hpp"

using namespace schema;

using testing::ElementsAre;

// Has no place for free members, so an unknown property in a user section is an error.
struct User {
  std::string userid;
  std::optional<std::string> comment;

  static constexpr auto fields() {
    return Fields{field<&User::userid>(StringSchema{.min_length = 3}), field<&User::comment>()};
  }
};
// Unknown properties land in `others`, while `expire` is still checked against its minimum.
struct Token {
  std::string tokenid;
  std::optional<std::int64_t> expire;
  OtherMembers others;

  static constexpr auto fields() {
    return Fields{field<&Token::tokenid>(), field<&Token::expire>(IntegerSchema{.minimum = 0}),
                  schema::others<&Token::others>()};
  }
};
namespace section_config {
namespace {

// The plugins must stand in the order of the variant's alternatives: the index of a section's type
// selects the record to read, and the index of the record selects the type to write.
constexpr auto kUsers = section_config<std::variant<User, Token>>({{"user", "userid"}, {"token", "tokenid"}});

template <class Config>
std::string rewrite(const Config& config, std::string_view text) {
  return outcome([&] { return write_section_config(config, "a.cfg", parse_section_config(config, "a.cfg", text)); });
}

TEST(SectionConfig, WritesWhatItReads) {
  // Already in the form that the writer produces, with properties sorted by name, one line for
  // each node and a blank line between sections, so it must come back unchanged.
  std::string_view remotes =
      "dqz: backup\n\tauthid root@pam\n\tenable true\n\tnodes [::1]:8007\n\ttoken -\n\n"
      "vxq: site-1\n\tauthid a@vxq!t\n\tnodes n1\n\tnodes n2:8006\n\ttoken a  b\n";
  EXPECT_EQ(rewrite(sample::kRemotes, remotes), remotes);
  // Free order, Windows line ends, further blanks, a list in two places.
  EXPECT_EQ(
      rewrite(sample::kRemotes,
              "\r\n \t\nvxq :  site-1 \r\n  token a  b \r\n\tnodes  n1\r\n\tauthid a@vxq!t\r\n\tnodes n2:8006\r\n"),
      remotes.substr(remotes.find("vxq")));
  EXPECT_EQ(rewrite(sample::kRemotes, ""), "");
  // Free members, an empty value, and a section given twice: its last content at its first place.
  EXPECT_EQ(rewrite(kUsers, "user: a@b\n\tcomment 1\n\ntoken: t\n\tz 1\n\ta \n\texpire 7\n\nuser: a@b\n\tcomment 2"),
            "user: a@b\n\tcomment 2\n\ntoken: t\n\ta \n\texpire 7\n\tz 1\n");
}

// Line numbers count from 1 and include blank lines, as the unknown type after an empty first line
// shows.
TEST(SectionConfig, SaysWhatIsWrongAndWhere) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"# comment", "line 1 - syntax error (expected header)"},
      {" user: a@b", "line 1 - syntax error (expected header)"},
      {"user a@b", "line 1 - syntax error (expected header)"},
      {"\nusers: a@b", "line 2 - unknown section type 'users'"},
      {"user: a", "line 1 - syntax error in section identifier: value must be at least 3 characters long"},
      {"user: a@b\nuser: b@b\n", "line 2 - syntax error (expected section properties)"},
      {"user: a@b\n\tcomment\n", "line 2 - syntax error (expected section properties)"},
      {"user: a@b\n\tnote x\n", "line 2 - unknown property 'note'"},
      {"user: a@b\n\tcomment 1\n\tcomment 2\n\n", "line 3 - duplicate property 'comment'"},
      {"token: t\n\texpire -1\n", "line 2 - property 'expire': value must have a minimum value of 0 (got -1)"},
  };
  for (auto [text, expected] : cases)
    EXPECT_EQ(rewrite(kUsers, text), fmt::format("parsing \"a.cfg\" failed: {}", expected));
  // The header has already set `type`, so a line that names it again is a duplicate even with the
  // same word.
  EXPECT_EQ(rewrite(sample::kRemotes, "vxq: ab\n\tnodes a\n\ttype vxq\n"),
            "parsing \"a.cfg\" failed: line 3 - duplicate property 'type'");
  EXPECT_EQ(rewrite(sample::kRemotes, "vxq: ab\n\tnodes a\n\ttoken -\n\n\n"),
            "parsing \"a.cfg\" failed: line 4 - property 'authid' is missing and it is not optional.");
}

// Builds the records directly, without the parser, to get values into the writer that no file
// could have supplied.
TEST(SectionConfig, RefusesToWriteWhatWouldNotReadBack) {
  auto write = [](const std::string& id, std::variant<User, Token> record) {
    SectionConfigData<std::variant<User, Token>> data;
    data.insert(id, std::move(record));
    return outcome([&] { return write_section_config(kUsers, "a.cfg", data); });
  };
  std::string failed = "writing \"a.cfg\" failed: ";
  // Written as it is, this comment would add a second line that reads back as a property `admin`.
  EXPECT_EQ(write("a@b", User{"a@b", "x\n\tadmin 1"}),
            failed + "detected unexpected control character in section 'a@b' key 'comment'");
  // The name of a free member can smuggle in a line just as a value can, so names are checked too.
  EXPECT_EQ(write("t", Token{"t", {}, {{"x 1\n\tadmin", "1"}}}),
            failed + "detected unexpected control character in section 't' key 'x 1\n\tadmin'");
  EXPECT_EQ(write("a@b\n", User{"a@b", {}}), failed + "detected unexpected control character in section ID.");
  // Blanks around a value are dropped, the no-break space among them, and the one inside stays.
  // Around an ID they are refused, as the next case shows.
  EXPECT_EQ(write("a@b", User{"a@b", " x y\u00A0"}), "user: a@b\n\tcomment x y\n");
  EXPECT_EQ(write(" a@b", User{" a@b", {}}), failed + "the ID ' a@b' has blanks around it");
  EXPECT_EQ(write("a", User{"a", {}}),
            failed + "syntax error in section identifier: value must be at least 3 characters long");
  // The writer checks records against their schema as well; -1 fits the C++ type but not the
  // minimum of `expire`.
  EXPECT_EQ(write("t", Token{"t", -1, {}}),
            failed +
                "verify section 't' failed - parameter verification failed - 'expire': value must have a minimum "
                "value of 0 (got -1)");
}

TEST(SectionConfig, KeepsTheOrderOfSections) {
  SectionConfigData<std::string> data;
  auto ids = [&] {
    std::vector<std::string> out;
    for (const auto& [id, record] : data) out.push_back(id + record);
    return out;
  };
  for (std::string id : {"b", "a", "c"}) EXPECT_EQ(data.insert(id, "1"), std::nullopt);
  // Replacing returns the old record and keeps the position, so "a" remains between "b" and "c".
  EXPECT_EQ(data.insert("a", "2"), "1");
  EXPECT_THAT(ids(), ElementsAre("b1", "a2", "c1"));
  // Removing the first section moves "a" from position 1 to 0 and "c" from 2 to 1; the stored
  // positions have to follow.
  EXPECT_EQ(data.remove("b"), "1");
  EXPECT_EQ(data.remove("b"), std::nullopt);
  // Once removed, "b" counts as new and goes to the end.
  data.insert("b", "3");
  EXPECT_THAT(ids(), ElementsAre("a2", "c1", "b3"));
  // Looks "c" up by its ID after the move, which fails if its stored position is still 2, where
  // "b" is now.
  EXPECT_EQ(*data.find("c"), "1");
}

}  // namespace
}  // namespace section_config
