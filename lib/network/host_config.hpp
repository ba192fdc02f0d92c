// The network configuration of this host. Changes are collected in a pending copy of the interfaces file, which
// replaces the file when they are applied; until then everybody reads the pending copy. All this blocks.
#pragma once
#include <functional>
#include <set>

#include "network/interface.hpp"

namespace network {

inline constexpr const char* kInterfacesFile = "/etc/network/interfaces";
inline constexpr const char* kPendingFile = "/etc/network/interfaces.new";

struct CurrentConfig {
  NetworkConfig config;
  std::string digest;       // of the text, as 64 hexadecimal digits
  bool is_private = false;  // not everybody on this host may read the file
};
CurrentConfig read_network_config();

// Changes the pending copy, unless its text has another digest than its editor saw, or the change brings a new fault.
void edit_network_config(const std::optional<std::string>& digest, const std::function<void(NetworkConfig&)>& change);

// What the pending changes are, as a unified diff; empty where there are none.
std::string network_config_changes();

// Both return whether there were changes. They can't be applied once somebody else has changed the interfaces file.
bool apply_network_config();
bool revert_network_config();

void check_ifupdown2_installed();
// Brings the interfaces into the state that the file describes, unless it is given up on the way. Returns those that
// are in another one all the same, with the attributes that differ.
using Differences = std::map<std::string, std::set<std::string>>;
Differences network_reload(const std::function<bool()>& is_given_up);

}  // namespace network
