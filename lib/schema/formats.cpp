/*
 * Builds the shared patterns from named pieces, so that the grammar of an address or a name is
 * written once. A pattern that refers to pieces in braces comes with expand_pieces, which replaces
 * them; one without references stands as it is. All patterns are constinit, so they exist before
 * any dynamic initializer runs, and the expansion, which is no constant expression, has to happen
 * later.
 */
#include "schema/formats.hpp"

#include <algorithm>
#include <iterator>

using namespace std::string_view_literals;

namespace schema {
namespace {

struct Piece {
  std::string_view name, text;
};

// A piece must not refer to itself, directly or through others, or expand_pieces would recurse
// without end. Each is wrapped in a group, so that what stands beside a reference applies to the
// whole piece: the \. behind {OCTET} belongs to both branches of OCTET.
constexpr Piece kPieces[] = {
    {"OCTET", "(?:25[0-5]|(?:2[0-4]|1[0-9]|[1-9])?[0-9])"},
    {"IPV4", R"((?:(?:{OCTET}\.){3}{OCTET}))"},
    {"H16", "(?:[0-9a-fA-F]{1,4})"},
    {"LS32", "(?:(?:{IPV4}|{H16}:{H16}))"},
    // The number of groups in front of "::" decides how many may follow it.
    {"IPV6",
     "(?:(?:(?:(?:{H16}:){6}){LS32})"
     "|(?:(?:::(?:{H16}:){5}){LS32})"
     "|(?:(?:(?:{H16})?::(?:{H16}:){4}){LS32})"
     "|(?:(?:(?:(?:{H16}:){0,1}{H16})?::(?:{H16}:){3}){LS32})"
     "|(?:(?:(?:(?:{H16}:){0,2}{H16})?::(?:{H16}:){2}){LS32})"
     "|(?:(?:(?:(?:{H16}:){0,3}{H16})?::(?:{H16}:){1}){LS32})"
     "|(?:(?:(?:(?:{H16}:){0,4}{H16})?::){LS32})"
     "|(?:(?:(?:(?:{H16}:){0,5}{H16})?::){H16})"
     "|(?:(?:(?:(?:{H16}:){0,6}{H16})?::)))"},
    {"LABEL", R"((?:[a-zA-Z0-9](?:[a-zA-Z0-9\-]*[a-zA-Z0-9])?))"},
    {"DNS_NAME", R"((?:(?:{LABEL}\.)*{LABEL}))"},
    {"ALIAS_LABEL", R"((?:[a-zA-Z0-9_](?:[a-zA-Z0-9\-]*[a-zA-Z0-9])?))"},
    {"ALIAS_NAME", R"((?:(?:{ALIAS_LABEL}\.)*{ALIAS_LABEL}))"},
    {"PORT", "(?:[0-9]{1,4}|[1-5][0-9]{4}|6[0-4][0-9]{3}|65[0-4][0-9]{2}|655[0-2][0-9]|6553[0-5])"},
};

}  // namespace

std::string expand_pieces(std::string_view pattern) {
  std::string out;
  while (true) {
    std::size_t brace = std::min(pattern.find('{'), pattern.size());
    out.append(pattern.substr(0, brace));
    pattern.remove_prefix(brace);
    if (pattern.empty()) return out;
    std::string_view name = pattern.substr(1, pattern.find('}') - 1);
    auto piece = std::ranges::find(kPieces, name, &Piece::name);
    if (piece == std::end(kPieces)) {  // a counted repetition
      // For {1,2} only the brace is copied here; the rest, 1,2}, then passes through the loop as
      // plain text.
      out += '{';
      pattern.remove_prefix(1);
    } else {
      out += expand_pieces(piece->text);
      pattern.remove_prefix(name.size() + 2);
    }
  }
}

// The sv suffix keeps the full length of the literal, whose last class begins with a real NUL; a
// plain C string would end there. IPV6 without brackets takes no port, because in fe80::1:80 the
// 80 is read as the last group.
constinit const text::Regex url_pattern{
    "^https?://(?:(?:(?:{DNS_NAME}|(?:{IPV4}|\\[(?:{IPV6})\\]))(?::{PORT})?)|{IPV6})(?:/[^\0-\x1F\x7F]*)?$"sv,
    expand_pieces};
constinit const text::Regex domain_pattern{"^{DNS_NAME}$", expand_pieces};
constinit const text::Regex alias_domain_pattern{"^{ALIAS_NAME}$", expand_pieces};
constinit const text::Regex node_name_pattern{"^{LABEL}$", expand_pieces};
constinit const text::Regex ipv4_pattern{"^{IPV4}$", expand_pieces};
constinit const text::Regex ipv6_pattern{"^{IPV6}$", expand_pieces};
constinit const text::Regex ip_pattern{"^(?:{IPV4}|{IPV6})$", expand_pieces};
constinit const text::Regex ipv4_cidr_pattern{R"(^(?:{IPV4}/\d{1,2})$$)", expand_pieces};
constinit const text::Regex ipv6_cidr_pattern{R"(^(?:{IPV6}/\d{1,3})$$)", expand_pieces};
constinit const text::Regex cidr_pattern{R"(^(?:(?:{IPV4}/\d{1,2})$|(?:{IPV6}/\d{1,3})$)$)", expand_pieces};
constinit const text::Regex uuid_pattern{"^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$"};
constinit const text::Regex sha256_digest_pattern{"^[a-f0-9]{64}$"};
constinit const text::Regex fingerprint_pattern{"^(?:[0-9a-fA-F][0-9a-fA-F])(?::[0-9a-fA-F][0-9a-fA-F]){31}$"};
constinit const text::Regex identifier_pattern{R"(^(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)$)"};
// The ranges count code points, not bytes: U+00DF is C3 9F in UTF-8, and its second byte would
// otherwise fall into \x7F-\x9F.
constinit const text::Regex single_line_pattern{R"(^[^\x00-\x1F\x7F-\x9F]*$)"};
constinit const text::Regex uri_text_pattern{R"(^[^\x00-\x1F\x7F <>#"]*$)"};
constinit const text::Regex date_time_pattern{R"(^\d{4}-\d{2}-\d{2}( \d{2}:\d{2}(:\d{2})?)?$)"};
constinit const text::Regex block_device_pattern{R"(^(?:(?:h|s|x?v)d[a-z]+)|(?:nvme\d+n\d+)$)"};

}  // namespace schema
