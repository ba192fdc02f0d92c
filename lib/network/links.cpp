#include "network/links.hpp"

namespace network {
LinkTable parse_link_table(std::string_view) { return {}; }
}  // namespace network
