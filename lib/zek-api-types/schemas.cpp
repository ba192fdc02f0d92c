#include "zek-api-types/schemas.hpp"

namespace zek {

constinit const text::Regex resource_id_pattern{
    R"(^(?:[A-Za-z0-9_][A-Za-z0-9._\-]*)(\/(?:[A-Za-z0-9_][A-Za-z0-9._\-]*))+$)"};
constinit const text::Regex cipher_list_pattern{R"(^[0-9A-Za-z_:, +!\-@=.]+$)"};
constinit const text::Regex host_pattern{R"(^(?:{DNS_NAME}|{IPV4}|\[{IPV6}\])(?::{PORT})?$)", schema::expand_pieces};
constinit const text::Regex udev_filter_key_pattern{"^(?:[A-Z_]+)$"};
constinit const text::Regex template_counter_pattern{"^(?:[A-Za-z_][A-Za-z0-9_]*)$"};

}  // namespace zek
