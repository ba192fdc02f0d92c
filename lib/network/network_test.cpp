/*
 * Checks the parser, the writer, the rules and the link table against each other and against the
 * tools of the host. Sample files go through `ifquery` and through the parser, which must agree on
 * addresses, and then back through the writer, which must return them unchanged. Changes are
 * judged by the lines they take away and bring, and refusals by the exact text of their message,
 * which `outcome` hands back in place of a result. The host must offer `ifquery` and `ip`, since
 * two of the tests run them for real.
 */
#include <gmock/gmock.h>
#include <set>

#include "json/reader.hpp"
#include "network/addresses.hpp"
#include "network/interfaces_file.hpp"
#include "network/rules.hpp"
#include "sys/command.hpp"
#include "sys/file.hpp"
#include "sys/testing.hpp"
#include "text/testing.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

// Each key repeats the name inside its link. Only the rules test passes this table, and there it
// makes `eth0` and `eth1` count as network cards. The other tests parse with an empty table, so an
// interface such as `a` stays of unknown type.
const LinkTable kLinks = {{"eth0", {"eth0", "UP", {"enp1s0"}, true}}, {"eth1", {"eth1", "DOWN", {}, true}}};

// What ifupdown2 makes of a file: the values of each attribute of each interface, and `auto`.
using Attributes = std::map<std::string, std::multiset<std::string>>;
// Multisets leave out the order in which values are reported but still count repeated ones, so an
// address that is read twice would not match one that is read once.
std::map<std::string, Attributes> query(const std::string& text) {
  const sys::TemporaryDirectory folder;
  const std::string path = folder / "interfaces";
  sys::replace_file_atomically(path, text, {}, false);
  // The text has to be on disk before this runs, because `ifquery` is pointed at the file by its
  // path instead of reading the configuration of the host.
  const JsonValue answer = json::parse(sys::run_command({.arguments = {"ifquery", "-a", "-o", "json", "-i", path}}));
  std::map<std::string, Attributes> interfaces;
  for (const JsonValue& stanza : answer) {
    // A reference to the entry, which a second stanza of the same name finds again. The `inet` and
    // `inet6` parts of `eth1` thus add up to one set of addresses instead of replacing each other.
    Attributes& attributes = interfaces[stanza["name"]];
    for (const auto& [name, value] : stanza["config"].items()) {
      // An attribute may come as one string or as an array of them. Both end up in the same
      // multiset, so the comparison need not know which form it was.
      if (value.is_string()) attributes[name].insert(value.get<std::string>());
      if (value.is_array()) attributes[name].insert(value.begin(), value.end());
    }
    // The console writes the length of the prefix in place of a mask.
    if (attributes.contains("netmask"))
      attributes["address"] = {*attributes["address"].begin() + "/" +
                               std::to_string(*prefix_of_mask(*attributes["netmask"].begin()))};
    attributes.erase("netmask");
  }
  return interfaces;
}

// Everything that ifupdown2 takes into account stands in one of these files.
constexpr std::string_view kFiles[] = {
    R"(# Loopback addresses, and masks in three forms
auto lo eth0 eth1 eth7
iface lo inet loopback
    address 192.0.2.99/32
source /etc/network/none.d/*

iface eth0 inet static
    address   192.0.2.2
    netmask   255.255.255.0
    gateway   192.0.2.1
    broadcast 192.0.2.255
    post-up ip route add 10.0.0.0/8 via 192.0.2.1
    post-up echo a; \
       echo b
# the second card
iface eth1 inet manual
    address 198.51.100.2/24
    mtu 9000
iface eth1 inet6 static
    address 2001:db8::2/64
    accept_ra 0
)",
    R"(auto all
iface lo inet loopback
iface bond0 inet manual
    bond_slaves eth0 eth1
    bond_mode 802.3ad
    bond-xmit-hash-policy layer2+3
    bond-miimon 100
iface bond1 inet manual
    bond-mode active-backup
    bond-primary eth2
iface br0
    bridge_ports bond0.5 bond0
    bridge-vlan-aware yes
    bridge-vids 2-4094

    address 192.0.2.3/24
    address 2001:db8::3/64
mtu 1400
iface bond0.5 inet manual
iface vlan7 inet static
    address 192.0.2.4/24
    vlan-raw-device bond0
iface services inet static
    address 192.0.2.5/24
    vlan_id 9
    vlan-raw-device bond0
    iface br1 inet dhcp
    bridge-ports none
    bridge-stp off
)"};

TEST(InterfacesFile, SaysToTheConsoleWhatItSaysToIfupdown) {
  for (const std::string_view text : kFiles) {
    // Not const, because the lookup below uses `operator[]`. An interface that `ifquery` doesn't
    // report gets an empty set there, which matches only if the parser found no address either.
    auto known = query(std::string(text));
    for (const auto& [name, interface] : parse_interfaces(text, {}).interfaces) {
      std::multiset<std::string> addresses;
      for (const auto& cidr : {interface.cidr, interface.cidr6})
        if (cidr) addresses.insert(*cidr);
      EXPECT_EQ(addresses, known[name]["address"]) << name;
    }
  }
}

// Gives the written text, or the message if reading or writing throws. Tests of good and of bad
// input can therefore compare plain strings.
std::string rewritten(std::string_view text) {
  return outcome([&] { return write_interfaces(parse_interfaces(text, {})); });
}

TEST(InterfacesFile, KeepsEveryLineThatTellsNothingNew) {
  for (const std::string_view text : kFiles) EXPECT_EQ(rewritten(text), text);
  // The exceptions to an exact copy: a file without `lo` gets its stanza, placed after the leading
  // comment and blank line, and the last line loses its dangling backslash and gains a line feed.
  // Odd spacing and the carriage return stay.
  EXPECT_EQ(rewritten("#  one\n\n source  x\r\niface a\n\tmtu 1 \\"),
            "#  one\n\nauto lo\niface lo inet loopback\n\n source  x\r\niface a\n\tmtu 1\n");

  // One start for all the cases below, so a new stanza here must not disturb the others. It mixes
  // spellings (`bond-xmit_hash-policy`), masks on lines of their own, several stanzas of one
  // interface and methods that the console can't set, such as `ppp`.
  constexpr std::string_view kStart = R"(auto lo eth1
auto bond0
iface lo inet loopback
iface eth1 inet static
  address 192.0.2.2/24
  broadcast 192.0.2.255
  scope link
  address 2001:db8::2/64
  preferred-lifetime 0
# by  hand ${x}
iface eth1 inet6 dhcp

  post-up echo "a  b"
iface bond0 inet manual
  bond-mode balance-alb
  bond-primary eth2
  bond-xmit_hash-policy layer2
iface br0
  address 2001:db8::3/64
iface br1 inet manual
  address 192.0.2.9
  netmask 24
iface wan inet dhcp
iface wan inet6 auto
  privext 2
iface wan inet static
  address 192.0.2.10
  netmask 24
iface lan inet static
  address 192.0.2.11
  netmask 24
  address 192.0.2.12
  netmask 24
iface dsl inet ppp
  provider dsl
iface dmz inet6 static
  mtu 1400
iface dmz inet static
iface bond1 inet manual
  bond-mode 4
  bond-xmit-hash-policy encap2+3
)";
  // Each change, and the lines that it takes away and brings.
  const struct {
    // `changes` is the request as JSON, with `delete` as a list of member names. The other two are
    // whole lines in any order, blank ones included. A new address for `eth1`, for instance, also
    // removes the `broadcast` line that belonged to the old one, while `scope link` stays.
    std::string name, changes, removed, added;
  } cases[] = {
      {"eth1", R"({"mtu": 1400})", "", "\tmtu 1400\n"},
      {"eth1", R"({"cidr": "192.0.2.3/25"})", "  address 192.0.2.2/24\n  broadcast 192.0.2.255\n",
       "\taddress 192.0.2.3/25\n"},
      {"eth1", R"({"delete": ["cidr"]})",
       "iface eth1 inet static\n  address 192.0.2.2/24\n  broadcast 192.0.2.255\n  scope link\n", ""},
      {"br1", R"({"cidr": "192.0.2.9/25"})", "iface br1 inet manual\n  address 192.0.2.9\n  netmask 24\n",
       "iface br1 inet static\n\taddress 192.0.2.9/25\n"},
      {"eth1", R"({"autostart": false})", "auto lo eth1\n", "auto lo\n"},
      {"bond0", R"({"autostart": false})", "auto bond0\n", ""},
      {"eth1", R"({"comments6": "b"})", "", "#b\n"},
      {"eth1", R"({"method": "dhcp"})",
       "iface eth1 inet static\n  address 192.0.2.2/24\n  broadcast 192.0.2.255\n  scope link\n",
       "iface eth1 inet dhcp\n"},
      {"eth1", R"({"delete": ["method"]})",
       "iface eth1 inet static\n  address 192.0.2.2/24\n  broadcast 192.0.2.255\n  scope link\n", ""},
      {"bond0", R"({"comments": "a", "bond_mode": "balance-alb", "bond-primary": "eth2"})", "", "#a\n"},
      {"bond0", R"({"bond_mode": "balance-rr"})",
       "  bond-mode balance-alb\n  bond-primary eth2\n  bond-xmit_hash-policy layer2\n", "\tbond-mode balance-rr\n"},
      {"br0", R"({"method": "dhcp"})", "iface br0\n", "iface br0 inet dhcp\n\niface br0 inet6 static\n\n"},
      {"br0", R"({"autostart": true})", "", "auto br0\n"},
      {"wan", R"({"mtu": 1400})", "", "\tmtu 1400\n"},
      {"wan", R"({"cidr": "192.0.2.13/24"})", "iface wan inet dhcp\n",
       "iface wan inet static\n\taddress 192.0.2.13/24\n"},
      {"lan", R"({"cidr": "192.0.2.13/24"})", "  address 192.0.2.11\n  netmask 24\n", "\taddress 192.0.2.13/24\n"},
      {"wan", R"({"method6": "dhcp"})", "iface wan inet6 auto\n", "iface wan inet6 dhcp\n"},
      {"wan", R"({"delete": ["method6"]})", "iface wan inet6 auto\n", ""},
      {"dmz", R"({"method": "dhcp"})", "iface dmz inet6 static\niface dmz inet static\n", "iface dmz inet dhcp\n"},
      {"dsl", R"({"method6": "dhcp"})", "", "\niface dsl inet6 dhcp\n\n"},
      {"bond1", R"({"bond_mode": "802.3ad", "comments": "a"})", "", "#a\n"},
      {"bond1", R"({"bond_mode": "802.3ad", "bond_xmit_hash_policy": "layer2"})", "  bond-xmit-hash-policy encap2+3\n",
       "\tbond_xmit_hash_policy layer2\n"},
  };
  for (const auto& [name, changes, removed, added] : cases) {
    // Parsed anew for each case, so that no change builds on an earlier one.
    NetworkConfig config = parse_interfaces(kStart, {});
    update_interface(config, name, {json::parse(changes)});
    std::multiset<std::string_view> gone, come;
    // The views in `come` point into this string, so it has to live until the comparisons are
    // done.
    const std::string after = write_interfaces(config);
    // All the old lines count as gone at first, and each line of the new text strikes out one
    // equal line. Erasing by iterator matters: `  netmask 24` stands four times in the start, and
    // when `lan` loses one of them, three are struck out and one remains as gone. Erasing by value
    // would drop all four at once.
    for (const std::string_view line : text::split_lines(kStart)) gone.insert(line);
    for (const std::string_view line : text::split_lines(after))
      if (const auto same = gone.find(line); same != gone.end())
        gone.erase(same);
      else
        come.insert(line);
    // The views point into the strings of `cases`, not into the local list, so they may be
    // returned.
    const auto lines = [](std::string_view text) {
      const auto all = text::split_lines(text);
      return std::multiset<std::string_view>(all.begin(), all.end());
    };
    EXPECT_EQ(gone, lines(removed)) << after;
    EXPECT_EQ(come, lines(added)) << after;
  }
}

// Lines that the members of an interface can't express must still be visible to whoever reads it,
// as `options`. That includes the `iface` line itself if its method is unknown to the console or
// another stanza has already set the method.
TEST(InterfacesFile, ShowsLinesThatNoMemberTells) {
  // Also shows how values are completed and normalized: an address without a mask gets `/32` or
  // `/128`, bond mode `4` reads `802.3ad` and hash policy `1` reads `layer3+4`. Of two IPv4
  // addresses the first becomes `cidr`, and the second goes to the options together with its
  // netmask.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"iface a inet6 auto\n\tprivext 2", R"({"options6":["iface a inet6 auto","privext 2"]})"},
      {"iface a inet tunnel\n\taddress 192.0.2.2", R"({"cidr":"192.0.2.2/32","options":["iface a inet tunnel"]})"},
      {"iface a inet dhcp\niface a inet static\n\taddress 192.0.2.2/24",
       R"({"method":"dhcp","options":["iface a inet static","address 192.0.2.2/24"]})"},
      {"iface a inet manual\n\taddress 1.1.1.1/8\n\taddress 1.1.1.2\n\tnetmask 8\n\taddress ::2",
       R"({"method":"manual","cidr":"1.1.1.1/8","cidr6":"::2/128","options":["address 1.1.1.2","netmask 8"]})"},
      {"iface a inet manual\n\tbond_mode 4\n\tbond-xmit-hash-policy 1",
       R"({"method":"manual","bond_mode":"802.3ad","bond_xmit_hash_policy":"layer3+4"})"},
  };
  for (const auto& [text, shown] : cases) {
    JsonValue expected = json::parse(shown);
    // The members that all cases share. The type is unknown because the link table is empty, and
    // `autostart` is false because no text has an `auto` line.
    expected.update({{"name", "a"}, {"type", "unknown"}, {"autostart", false}, {"active", false}});
    EXPECT_EQ(json::parse(schema::write_json(parse_interfaces(text, {}).interfaces.at("a"))), expected) << text;
  }
}

TEST(InterfacesFile, SaysWhatItCannotRead) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"auto eth0 inet", R"(line 1: expected Text, got (Inet, "inet"))"},
      {"\niface eth0 inet pppp", "line 2: unknown iface option pppp"},
      {"iface a\n\taddress 192.0.2.2\n\tnetmask 33", "line 4: IPv4 mask '33' is out of range (1..32)."},
      {"iface a\n\taddress 192.0.2.2/0", "line 2: IPv4 mask '0' is out of range (1..32)."},
      {"iface a\n\taddress 192.0.2.2/024", "line 2: invalid address/mask '192.0.2.2/024'"},
      {"iface a\n\tmtu 9000 x", "line 2: expected Newline, got Text"},
      {"iface a\n\tmtu -1", "line 2: unable to parse mtu value '-1' - invalid digit found in string"},
      {"iface a\n\tbridge-ports x\n\tbond-slaves y",
       "line 4: interface type already defined - cannot change from Bridge to Bond"},
      {"iface a\n\tbond_mode 7", "line 2: invalid bond_mode '7'"},
      {"iface a\n\tgateway 1.1.1.1/8", "line 2: unable to parse gateway address"},
      {"#\n\xff", "line 2: input error - stream did not contain valid UTF-8"},
  };
  for (const auto& [text, message] : cases) EXPECT_EQ(rewritten(text), message) << text;
}

// `lan` stays a card although it is the slave of a bond, and `eth5` counts as one by its name
// although it is a VLAN. The bridge and the loopback link don't count.
TEST(Links, KnowCardsFromOtherLinks) {
  const LinkTable links = parse_link_table(R"([
    {"ifname": "lo", "operstate": "UNKNOWN", "link_type": "loopback", "address": "00:00:00:00:00:00"},
    {"ifname": "lan", "operstate": "UP", "link_type": "ether", "address": "x", "altnames": ["enp1s0"],
     "linkinfo": {"info_slave_kind": "bond"}},
    {"ifname": "vmbr0", "operstate": "UP", "link_type": "ether", "address": "x", "linkinfo": {"info_kind": "bridge"}},
    {"ifname": "eth5", "operstate": "DOWN", "link_type": "ether", "address": "x", "linkinfo": {"info_kind": "vlan"}}])");
  std::string cards;
  for (const auto& [name, link] : links)
    if (link.physical) cards += name + " " + link.state + "|";
  // The table is sorted by name, so `eth5` comes before `lan` although the JSON has them the other
  // way round.
  EXPECT_EQ(cards, "eth5 DOWN|lan UP|");
  EXPECT_EQ(links.at("lan").altnames, std::vector<std::string>{"enp1s0"});
  // An entry that lacks the other members makes the whole output unreadable instead of being
  // skipped.
  EXPECT_EQ(outcome([] { parse_link_table(R"([{"ifname": "lo"}])"); }), "could not deserialize ip link output");
  EXPECT_TRUE(read_link_table().contains("lo"));
}

TEST(Rules, KeepTheConfigurationWhole) {
  // Each part gets in the way of some case below: `eth0` holds the IPv4 default gateway, `br0`
  // already uses port `eth1`, `lo` has an address without being static, and `eth1` has an IPv6
  // method that the console can't set.
  const NetworkConfig start = parse_interfaces(
      "iface eth0 inet static\n\taddress 192.0.2.2/24\n\tgateway 192.0.2.1\niface br0\n\tbridge-ports eth1\n"
      "iface lo inet loopback\n\taddress 192.0.2.9/32\niface eth1 inet6 auto\n",
      kLinks);
  const auto refuse_faults = [](const NetworkConfig& config) {
    // Throws the first fault in alphabetical order, so a case with several faults would show just
    // that one. The text goes in as an argument, since braces in it would otherwise be read as a
    // format.
    for (const std::string& fault : faults_of(config)) throw Error("{}", fault);
  };
  const auto create = [&](const std::string& name, const InterfaceUpdater& given) {
    NetworkConfig config = start;
    return outcome([&] {
      create_interface(config, name, given);
      // Has to come before the configuration is cut down to one interface, because the faults
      // arise between interfaces. Clearing `file` and `as_read` afterwards makes the writer put
      // out this interface alone.
      refuse_faults(config);
      config.interfaces = {{name, config.lookup(name)}};
      config.file.clear();
      config.as_read.clear();
      return write_interfaces(config);
    });
  };
  const auto update = [&](const std::string& name, const JsonValue& changes) {
    NetworkConfig config = start;
    return outcome([&] {
      update_interface(config, name, {changes});
      refuse_faults(config);
      // The right side copies the interface before the old map is replaced, so the lookup still
      // finds it.
      config.interfaces = {{name, config.lookup(name)}};
      config.file.clear();
      config.as_read.clear();
      return write_interfaces(config);
    });
  };
  using enum InterfaceType;

  EXPECT_EQ(create("br1", {.type = bridge, .autostart = true, .cidr = "192.0.2.10/24"}),
            "auto br1\niface br1 inet static\n\taddress 192.0.2.10/24\n\tbridge-ports none\n\n");
  EXPECT_EQ(create("b", {.type = bond}),
            "iface b inet manual\n\tbond-mode balance-rr\n\tbond-slaves none\n\tbond-miimon 100\n\n");
  // The name already tells the VLAN and its device, so neither is written. `vlan5` below tells
  // only the number, and `eth9.5` names a device that isn't configured.
  EXPECT_EQ(create("eth0.7", {.type = vlan}), "iface eth0.7 inet manual\n\n");
  EXPECT_EQ(create("vlan5", {.type = vlan}), "vlan-raw-device must be set");
  EXPECT_EQ(create("eth9.5", {.type = vlan}), "vlan-raw-device eth9 does not exist");
  EXPECT_EQ(create("br0", {.type = bridge}), "interface 'br0' already exists");
  EXPECT_EQ(create("eth3", {.type = eth}), "creating network interface type 'Eth' is not supported");
  EXPECT_EQ(create("br1", {.type = bridge, .gateway = "192.0.2.3"}),
            "Default IPv4 gateway already exists on interface 'eth0'");
  // `eth0` already has a gateway, but the wrong family is reported, since the addresses are
  // checked before the default gateway when an interface is created.
  EXPECT_EQ(create("br1", {.type = bridge, .gateway = "::1"}), "invalid address type (expected IPv4, got IPv6)");
  EXPECT_EQ(create("br1", {.type = bridge, .bridge_ports = {{{"eth1"}}}}),
            "iface 'br1' port 'eth1' is already used on interface 'br0'");
  EXPECT_EQ(create("b", {.type = bond, .bond_mode = BondMode::balance_rr, .bond_primary = "eth0"}),
            "bond-primary is only valid with Active/Backup mode");
  EXPECT_EQ(create("b", {.type = bond, .slaves = {{{"br0"}}}}),
            "bond 'b' - wrong interface type on slave 'br0' (Bridge != Eth)");

  EXPECT_EQ(update("lo", {{"comments", "x"}}), "iface lo inet loopback\n\taddress 192.0.2.9/32\n#x\n\n");
  // The gateway is both deleted and given, so the given one stays. The address is only deleted,
  // and the method remains static.
  EXPECT_EQ(update("eth0", {{"gateway", "192.0.2.3"}, {"delete", {"gateway", "cidr"}}}),
            "iface eth0 inet static\n\tgateway 192.0.2.3\n\n");
  // `br0` has no MTU of its own and is taken to have 1500, so the change to its port makes the
  // bridge the faulty one.
  EXPECT_EQ(update("eth1", {{"mtu", 9000}}), "interface 'br0' - mtu 1500 is lower than 'eth1' - mtu 9000\n");
  EXPECT_EQ(update("eth1", {{"cidr6", "::2/64"}}),
            "addresses can't be changed beside 'iface eth1 inet6 auto' - give a new method, too");
  const std::string beside = "interface 'br0' - DHCP can't stand beside a static address";
  EXPECT_EQ(update("br0", {{"method", "dhcp"}, {"cidr6", "::2/64"}}), beside);
  EXPECT_EQ(update("br0", {{"method6", "dhcp"}, {"cidr", "192.0.2.10/24"}}), beside);
  EXPECT_EQ(update("br0", {{"delete", {"slaves"}}}), "interface 'br0' is no bond (type is Bridge)");
  EXPECT_EQ(update("eth0", {{"type", "bond"}}), "got unexpected interface type (Bond != Eth)");
  // Even an empty change needs an existing interface.
  EXPECT_EQ(update("eth5", JsonValue::object()), "interface 'eth5' does not exist.");
}

}  // namespace
}  // namespace network
