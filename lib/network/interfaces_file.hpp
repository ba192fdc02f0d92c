// The text of /etc/network/interfaces, as ifupdown2 understands it.
#pragma once
#include "network/interface.hpp"
#include "network/links.hpp"

namespace network {

// Also tells which interfaces are up, and adds network cards that the text doesn't mention.
NetworkConfig parse_interfaces(std::string_view text, const LinkTable& links);

// Lines that the console has no use for stay where they were; blanks and the order within a stanza don't.
std::string write_interfaces(const NetworkConfig& config);

}  // namespace network
