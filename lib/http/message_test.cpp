#include "http/message.hpp"

#include <gmock/gmock.h>

#include "text/error.hpp"

namespace http {
namespace {

TEST(Address, SocketAddressAsText) {
  for (const char* text : {"192.0.2.7:8443", "[2001:db8::1]:4711", "[::ffff:192.0.2.7]:50123"}) {
    const auto parsed = parse_socket_address(text);
    ASSERT_TRUE(parsed) << text;
    EXPECT_EQ(parsed->text(), text);
  }
  for (const char* text :
       {"", "word", "192.0.2.7", "2001:db8::1:80", "[192.0.2.7]:80", "[::1]", "[::1]:65536", "::1]:80"})
    EXPECT_FALSE(parse_socket_address(text)) << text;
}

TEST(Address, AllNetworksOfOneCustomerAreOneParty) {
  const auto party = [](const char* text) { return SocketAddress{*parse_ip(text)}.party(); };
  EXPECT_EQ(party("2001:db8:1:12ff::1"), party("2001:db8:1:1200:1::"));
  EXPECT_NE(party("2001:db8:1:1200::1"), party("2001:db8:1:1300::1"));
  EXPECT_EQ(party("::ffff:192.0.2.7"), "::ffff:192.0.2.7");
  EXPECT_NE(party("192.0.2.7"), party("192.0.2.8"));
}

TEST(Address, NetworkContains) {
  struct Case {
    const char* network;
    std::uint8_t prefix;
    const char* address;
    bool inside;
  };
  for (const Case& c : std::vector<Case>{
           {"10.0.0.0", 8, "10.255.1.2", true},
           {"10.0.0.0", 8, "11.0.0.1", false},
           {"10.128.0.0", 9, "10.127.0.1", false},
           {"0.0.0.0", 0, "::ffff:1.2.3.4", true},
           {"0.0.0.0", 0, "::1", false},
           {"::", 0, "1.2.3.4", true},
           {"192.168.1.0", 24, "::ffff:192.168.1.7", true},
           {"192.168.1.0", 24, "::192.168.1.7", false},
           {"::ffff:0:0", 96, "127.0.0.1", true},
           {"192.168.1.10", 40, "192.168.1.10", true},
           {"192.168.1.10", 40, "192.168.1.11", false},
           {"2001:db8::", 32, "2001:db8:ffff::1", true},
           {"2001:db8::", 32, "2001:db9::1", false},
           {"2001:db8::", 200, "2001:db8::1", false},
       })
    EXPECT_EQ(contains({*parse_ip(c.network), c.prefix}, *parse_ip(c.address)), c.inside)
        << c.network << " " << c.address;
}

TEST(Headers, FindReplaceAndRefuse) {
  Headers headers = {{"Host", "a"}, {"set-cookie", "1"}, {"Set-Cookie", "2"}, {"Agent", "b\xC3\xA9"}};
  EXPECT_EQ(*headers.find("SET-COOKIE"), "1");
  headers.set("Set-Cookie", "3");
  EXPECT_EQ(*headers.find("set-cookie"), "3");
  EXPECT_EQ(headers.size(), 3);
  EXPECT_TRUE(headers.find("agent"));
  EXPECT_FALSE(headers.text("agent"));
  EXPECT_FALSE(headers.find("none"));
  for (const char* value : {"a\r\nSet-Cookie: forged", "a\n", "\x01", "\x7f"})
    EXPECT_THROW(headers.add("X", value), Error) << value;
  for (const char* name : {"", "a b", "a:", "a\n"}) EXPECT_THROW(headers.add(name, "x"), Error) << name;
}

}  // namespace
}  // namespace http
