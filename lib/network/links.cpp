/*
 * Asks the ip command for all links and turns its JSON output into a table by name. A command that
 * can't be run, one that fails and output that can't be read each end in an error of their own.
 */
#include "network/links.hpp"

#include "json/reader.hpp"
#include "sys/command.hpp"
#include "text/regex.hpp"

namespace network {
namespace {

// Virtual links have a kind. They count as cards, too, where they are named like one.
bool is_physical(const JsonValue& link) {
  // A container's "eth0" has a kind, but counts as a card because of its name. "enp3s0.5" doesn't
  // match, since dots and colons mark VLANs and aliases.
  static constexpr text::Regex kCard(R"(^(?:eth\d+|en[^:.]+|ib\d+)$)");
  const bool is_ether = link.at("link_type") == "ether" && link.contains("address");
  const bool is_virtual = link.contains("linkinfo") && link["linkinfo"].contains("info_kind");
  return (is_ether && !is_virtual) || kCard.matches(link.at("ifname").get<std::string>());
}

}  // namespace

LinkTable parse_link_table(std::string_view json) {
  LinkTable links;
  try {
    // Name, state and link type must be there, or the whole table fails; alternative names may be
    // missing.
    for (const JsonValue& link : json::parse(json))
      links[link.at("ifname")] = {.name = link.at("ifname"),
                                  .state = link.at("operstate"),
                                  .altnames = link.value("altnames", std::vector<std::string>()),
                                  .physical = is_physical(link)};
  } catch (const std::exception&) {
    throw with_context("could not deserialize ip link output");
  }
  return links;
}

LinkTable read_link_table() {
  sys::CommandOutput output;
  try {
    // The details contain the kind of a link, without which is_physical() would take virtual links
    // for cards.
    output = sys::execute({.arguments = {"ip", "-details", "-json", "link", "show"}});
  } catch (const std::exception&) {
    throw with_context("could not obtain ip link output");
  }
  if (output.wait_status != 0) throw Error("ip link returned non-zero exit code");
  return parse_link_table(output.output);
}

}  // namespace network
