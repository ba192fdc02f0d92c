/*
 * Tests the CBOR writer, the Reader and the tree that parse() builds, against fixed encodings in
 * hex and against each other. The first test takes numbers both ways, the second reads one tree
 * from two encodings, and the third feeds damaged input to parse() and to Reader::skip(), which
 * mostly have to fail with the same message.
 */
#include <cmath>
#include <gtest/gtest.h>

#include "cbor/reader.hpp"
#include "cbor/value.hpp"
#include "cbor/writer.hpp"
#include "text/base64.hpp"
#include "text/testing.hpp"

namespace cbor {
namespace {

std::string written(auto&& write) {
  std::string out;
  Writer writer(out);
  write(writer);
  return text::to_hex(out);
}

// Needs valid hex, since the result is dereferenced unchecked.
std::string bytes(std::string_view hex) { return *text::from_hex(hex); }

// Most of these encodings are those of RFC 8949, appendix A.
TEST(Cbor, WritesTheShortestFormAndReadsItBack) {
  // The values sit where the form changes: 23 still fits into the first byte, 24 needs a second
  // one. A negative n is stored as -1 - n, so -100 becomes 38 and then 63, which is 99, and
  // INT64_MIN becomes the largest int64.
  for (auto [value, hex] :
       std::initializer_list<std::pair<std::int64_t, std::string>>{{0, "00"},
                                                                   {23, "17"},
                                                                   {24, "1818"},
                                                                   {100, "1864"},
                                                                   {1000, "1903e8"},
                                                                   {1000000, "1a000f4240"},
                                                                   {1000000000000, "1b000000e8d4a51000"},
                                                                   {-1, "20"},
                                                                   {-100, "3863"},
                                                                   {-1000, "3903e7"},
                                                                   {INT64_MIN, "3b7fffffffffffffff"}}) {
    EXPECT_EQ(written([&](Writer& to) { to.integer(value); }), hex);
    EXPECT_EQ(parse(bytes(hex)).as<std::int64_t>(), value);
  }
  // Each number takes the narrowest width that loses nothing. 65504 is the largest half and
  // 5.96e-8, or 2^-24, the smallest; 100000 and 2^-25 lie outside that range and need a single,
  // while 1.1 is exact in neither and stays a double.
  for (auto [value, hex] : std::initializer_list<std::pair<double, std::string>>{{0.0, "f90000"},
                                                                                 {-0.0, "f98000"},
                                                                                 {1.5, "f93e00"},
                                                                                 {65504.0, "f97bff"},
                                                                                 {5.960464477539063e-8, "f90001"},
                                                                                 {0.00006103515625, "f90400"},
                                                                                 {-4.0, "f9c400"},
                                                                                 {100000.0, "fa47c35000"},
                                                                                 {3.4028234663852886e+38, "fa7f7fffff"},
                                                                                 {2.98023223876953125e-8, "fa33000000"},
                                                                                 {1.1, "fb3ff199999999999a"},
                                                                                 {1.0e+300, "fb7e37e43c8800759c"},
                                                                                 {INFINITY, "f97c00"},
                                                                                 {-INFINITY, "f9fc00"}}) {
    EXPECT_EQ(written([&](Writer& to) { to.number(value); }), hex);
    // 0.0 and -0.0 compare equal, so the sign of zero is proved by the hex above.
    EXPECT_EQ(parse(bytes(hex)).as<double>(), value);
  }
  // A NaN loses its sign when written. Reading is checked with isnan(), as a NaN equals nothing,
  // not even itself.
  EXPECT_EQ(written([&](Writer& to) { to.number(-NAN); }), "f97e00");
  EXPECT_TRUE(std::isnan(parse(bytes("f97e00")).as<double>()));
  EXPECT_TRUE(std::isnan(parse(bytes("fb7ff8000000000001")).as<double>()));

  // 83 begins an array of three, and each element chooses its own width: 3, 9 and 5 bytes.
  std::string array = written([](Writer& to) { to.numbers(std::vector{1.5, 1.1, 100000.0}); });
  EXPECT_EQ(array, "83f93e00fb3ff199999999999afa47c35000");
  EXPECT_EQ(Reader(bytes(array)).numbers(), (std::vector{1.5, 1.1, 100000.0}));
}

TEST(Cbor, ReadsTreesOfAnyWellFormedEncoding) {
  // {"fmt": "none", "attStmt": {}, -2: h'0102', "list": [true, null, 1]}, once short, once in pieces that breaks end
  std::string plain = "a463666d74646e6f6e656761747453746d74a02142010264" + text::to_hex("list") + "83f5f601";
  // bf, 7f, 5f and 9f open a map, a text, bytes and an array without a length, and ff ends each.
  // "none" comes as "no" and "ne", c1 puts a tag on the true, f7 stands in for null, and the 1
  // fills eight bytes.
  std::string pieces = "bf63666d747f626e6f626e65ff6761747453746d74bfff215f41014102ff64" + text::to_hex("list") +
                       "9fc1f5f71b0000000000000001ffff";
  EXPECT_EQ(plain, written([](Writer& to) {
              to.map(4);
              to.text("fmt"), to.text("none");
              to.text("attStmt"), to.map(0);
              to.integer(-2), to.bytes("\x01\x02");
              to.text("list"), to.array(3), to.flag(true), to.null(), to.unsigned_integer(1);
            }));
  for (const std::string& hex : {plain, pieces}) {
    std::string item = bytes(hex);
    Value map = parse(item);
    EXPECT_EQ(map.at("fmt").as<std::string>(), "none");
    EXPECT_TRUE(map.at("attStmt").as<Map>().empty());
    EXPECT_EQ(map.at(-2).as<Bytes>(), "\x01\x02");
    const Array& list = map.at("list").as<Array>();
    ASSERT_EQ(list.size(), 3u);
    EXPECT_TRUE(list[0].as<bool>());
    // Null and undefined both end up as the first alternative.
    EXPECT_EQ(list[1].content.index(), 0u);
    EXPECT_EQ(list[2].as<std::int64_t>(), 1);
    EXPECT_EQ(map.find("other"), nullptr);
    EXPECT_EQ(outcome([&] { map.at(3); }), "missing member 3 in CBOR item");

    Reader reader(item);
    reader.skip();
    EXPECT_NO_THROW(reader.expect_end());
    // Appending may move the string's storage, so `reader`, which views the old one, must not be
    // used from here on.
    std::string_view two = item += "after";
    take(two);
    EXPECT_EQ(two, "after");
  }
}

TEST(Cbor, RefusesWhatIsDamaged) {
  // Runs both ways of reading and joins their messages, so a case passes only if each refuses the
  // item as expected.
  auto read = [](std::string_view hex) {
    std::string item = bytes(hex), tree = outcome([&] { parse(item); });
    Reader reader(item);
    return tree + "|" + outcome([&] { reader.skip(), reader.expect_end(); });
  };
  std::string ended = "unexpected end of CBOR item", malformed = "malformed CBOR item";
  std::string unexpected = "unexpected type of CBOR item", deep = "CBOR item nested too deeply";
  // The lengths of all ones claim 2^64 - 1 bytes or entries. They must fail for want of input, not
  // by an attempt to reserve that much memory.
  for (std::string_view hex : {"", "18", "62", "6261", "8201", "a101", "9f01", "5bffffffffffffffff",
                               "9bffffffffffffffff", "bbffffffffffffffff00", "7f6161"})
    EXPECT_EQ(read(hex), ended + "|" + ended) << hex;
  // 1c has a reserved length code, 1f and df are a number and a tag without a value, and the last
  // has a piece that is itself in pieces.
  for (std::string_view hex : {"1c", "1f", "df", "5f5f4101ffff"})
    EXPECT_EQ(read(hex), malformed + "|" + malformed) << hex;
  // A break with nothing open, a break where an array of one needs its element, and a piece of
  // text among bytes.
  for (std::string_view hex : {"ff", "81ff", "5f6161ff"}) EXPECT_EQ(read(hex), unexpected + "|" + unexpected) << hex;
  std::string nested;
  // Without a limit on depth, this many arrays inside each other could exhaust the stack.
  for (int i = 0; i < 100000; ++i) nested += "81";
  EXPECT_EQ(read(nested), deep + "|" + deep);
  EXPECT_EQ(read("0000"), "unexpected bytes after the CBOR item|unexpected bytes after the CBOR item");
  // Only parse() is asked here and below: skip() looks neither at UTF-8 nor at the range of
  // integers. The second case is 2^63, one more than an int64 holds.
  EXPECT_EQ(outcome([] { parse(bytes("61ff")); }), "text of CBOR item is not UTF-8");
  EXPECT_EQ(outcome([] { parse(bytes("1b8000000000000000")); }), "too large an integer in CBOR item");
}

}  // namespace
}  // namespace cbor
