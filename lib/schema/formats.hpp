// The text formats that many schemas share: StringSchema{.max_length = 15, .format = &ipv4_pattern}
#pragma once
#include "text/regex.hpp"

namespace schema {

extern const text::Regex url_pattern;  // http and https
extern const text::Regex domain_pattern;
extern const text::Regex alias_domain_pattern;  // labels may begin with an underscore
extern const text::Regex node_name_pattern;
extern const text::Regex ipv4_pattern;
extern const text::Regex ipv6_pattern;
extern const text::Regex ip_pattern;
extern const text::Regex ipv4_cidr_pattern;
extern const text::Regex ipv6_cidr_pattern;
extern const text::Regex cidr_pattern;
extern const text::Regex uuid_pattern;
extern const text::Regex sha256_digest_pattern;
extern const text::Regex fingerprint_pattern;  // 32 pairs of digits joined by colons
extern const text::Regex identifier_pattern;
extern const text::Regex single_line_pattern;  // no control characters: what a line of a file can hold
extern const text::Regex uri_text_pattern;
extern const text::Regex date_time_pattern;     // 2024-01-31 12:00:59, from the right as short as a date
extern const text::Regex block_device_pattern;  // matches parts of texts too: no guard for a path

// Puts named pieces into a pattern, for further patterns with addresses and names in them: "^{DNS_NAME}(?::{PORT})?$".
// The pieces are OCTET, IPV4, IPV6, LABEL, DNS_NAME, ALIAS_LABEL, ALIAS_NAME, PORT.
std::string expand_pieces(std::string_view pattern);

}  // namespace schema
