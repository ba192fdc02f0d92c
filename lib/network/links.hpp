// What the kernel knows about the network links of this host.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace network {

struct Link {
  std::string name;
  std::string state;  // UP, DOWN, UNKNOWN, …
  std::vector<std::string> altnames;
  bool physical = false;  // a network card, or named like one
};
using LinkTable = std::map<std::string, Link>;

LinkTable read_link_table();  // asks `ip`, which takes some milliseconds
LinkTable parse_link_table(std::string_view json);

}  // namespace network
