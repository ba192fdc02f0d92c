// The text of /etc/network/interfaces, as ifupdown2 understands it.
#pragma once
#include "network/interface.hpp"
#include "network/links.hpp"

namespace network {

// Also tells which interfaces are up, and adds network cards that the text doesn't mention.
NetworkConfig parse_interfaces(std::string_view text, const LinkTable& links);

// Every line stays as it was read, unless it tells what has changed since. Network cards that the text doesn't mention
// get a stanza, and so does the loopback interface.
std::string write_interfaces(const NetworkConfig& config);

}  // namespace network
