/*
 * Runs each shared pattern against texts it has to accept and texts it has to refuse, and pins the
 * length of its source after expansion. All of it sits in one table, so a further format needs a
 * row and no new test.
 */
#include "schema/formats.hpp"

#include <gtest/gtest.h>

namespace schema {
namespace {

TEST(Formats, AcceptAndRefuse) {
  struct Case {
    const char* name;
    const text::Regex& format;
    // IPV4 expands to 95 characters and IPV6 to 1658; with the 7 of ^(?:|)$ the row for ip comes
    // to 1760. A piece that changes its length moves the number of each row that uses it.
    std::size_t length;  // of the whole pattern
    std::vector<std::string_view> good, bad;
  };
  // Ends up as 32 pairs, 95 characters. The string has to outlive the table, whose views point
  // into it. The refused text without the first pair is cut from a view, since std::string::substr
  // would return a temporary that is gone before the loop.
  std::string pair_list = "aa";
  for (int i = 0; i < 31; ++i) pair_list += ":0F";
  // Some refused texts end in a line feed, because in many regex dialects $ also matches just
  // before a final one.
  Case cases[] = {
      {"url",
       url_pattern,
       3653,
       {"https://a-b.example:8443", "http://[::1]:80/x y", "https://fe80::1", "http://1.2.3.4/"},
       {"https://a:65536", "ftp://a", "https://a/\n", "https://a/\x7F", "https://a_b"}},
      {"domain", domain_pattern, 103, {"a.b-c.d", "1"}, {"a.", "-a", "a..b", "_a", "a\n"}},
      {"alias",
       alias_domain_pattern,
       105,
       {"_acme.example"},
       {"a._"
        "-"}},
      {"node", node_name_pattern, 47, {"node-1"}, {"-node", "node-", "a.b", ""}},
      {"ipv4", ipv4_pattern, 97, {"0.0.0.0", "255.255.255.255"}, {"256.1.1.1", "01.2.3.4", "1.2.3", "1.2.3.4\n"}},
      {"ipv6",
       ipv6_pattern,
       1660,
       {"::", "::1", "fe80::1", "::ffff:1.2.3.4", "1:2:3:4:5:6:7:8", "ABCD:EF01:2345:6789:abcd:ef01:2345:6789"},
       {"1:2:3:4:5:6:7:8:9", "1::2::3", ":1", "1:2:3:4:5:6:7", "g::"}},
      {"ip", ip_pattern, 1760, {"1.2.3.4", "::1"}, {"1.2.3.4:5"}},
      {"ipv4 network", ipv4_cidr_pattern, 110, {"1.2.3.4/99"}, {"1.2.3.4", "1.2.3.4/100"}},
      {"ipv6 network", ipv6_cidr_pattern, 1673, {"::/0", "::1/128"}, {"::1/", "::1/1280"}},
      {"network", cidr_pattern, 1786, {"10.0.0.0/8", "fe80::/64"}, {"10.0.0.0"}},
      {"uuid", uuid_pattern, 45, {"01234567-89ab-cdef-0123-456789abcdef"}, {"01234567-89AB-cdef-0123-456789abcdef"}},
      {"digest",
       sha256_digest_pattern,
       14,
       {std::string_view("e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855")},
       {"e3b0"}},
      {"fingerprint", fingerprint_pattern, 59, {pair_list}, {std::string_view(pair_list).substr(3), "aa"}},
      {"identifier", identifier_pattern, 34, {"_a.b-c"}, {".a", "-a", "", "a b", "a\n"}},
      {"single line", single_line_pattern, 24, {"", "Gr\u00FC\u00DFe", "\u00A0"}, {"a\nb", "a\t", "a\x7F", "a\u0092"}},
      {"uri text", uri_text_pattern, 24, {"api://x"}, {"a b", "a#b", "a\x01"}},
      {"date", date_time_pattern, 43, {"2024-01-31", "2024-01-31 12:00", "2024-01-31 12:00:59"}, {"2024-01-31T12:00"}},
      {"block device", block_device_pattern, 40, {"sda", "vdb", "xvdc", "nvme0n1", "sda1x"}, {"loop0", "nvme0n1p1"}},
  };
  // EXPECT lets the remaining rows run after a failure, and the name and text printed with it tell
  // which one failed.
  for (const Case& c : cases) {
    EXPECT_EQ(c.format.pattern().size(), c.length) << c.name;
    for (std::string_view text : c.good) EXPECT_TRUE(c.format.matches(text)) << c.name << ": " << text;
    for (std::string_view text : c.bad) EXPECT_FALSE(c.format.matches(text)) << c.name << ": " << text;
  }
}

}  // namespace
}  // namespace schema
