// Texts that records and methods of this system share.
#pragma once
#include "schema/formats.hpp"
#include "schema/schema.hpp"

namespace zek {

inline constexpr schema::StringSchema kNode{.description = "Node name (or 'localhost')",
                                            .format = &schema::node_name_pattern};
extern const text::Regex resource_id_pattern;  // two or more identifiers joined by "/"
extern const text::Regex cipher_list_pattern;
extern const text::Regex host_pattern;  // a name or address with an optional port
extern const text::Regex udev_filter_key_pattern;
extern const text::Regex template_counter_pattern;

}  // namespace zek
