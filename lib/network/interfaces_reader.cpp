/*
 * Reads the text in one pass and then settles what can't be known before its end. The parser takes
 * one line after another, keeps each in the configuration as it was written, and marks it with the
 * interface and the attribute that it tells, which is what the writer later goes by. Values go
 * straight to the interface of the current stanza, while lines without a member of their own are
 * kept as plain text beside them. After that come the auto lines, the state of the links and types
 * guessed from names, and last a copy of each interface with a header, against which changes are
 * measured.
 */
#include <algorithm>
#include <span>

#include "network/addresses.hpp"
#include "network/interfaces_file.hpp"
#include "network/lines.hpp"
#include "schema/formats.hpp"
#include "text/number.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

// The stanza that is being read.
struct Stanza {
  // Points into the map of the configuration, so that map must not move its elements when further
  // interfaces are added.
  Interface* interface = nullptr;
  bool only_ipv6 = false;
  bool is_further = false;              // the interface had one of this kind before
  std::optional<Address> address = {};  // the one that is shown, while the lines below may belong to it
  bool interrupted = false;             // by an empty line, after which comments are the file's own

  std::vector<std::string>& lines() const { return only_ipv6 ? interface->lines6 : interface->lines; }
  std::optional<std::string>& comments() const { return only_ipv6 ? interface->comments6 : interface->comments; }
  std::optional<std::string>& cidr(bool ipv6) const { return ipv6 ? interface->cidr6 : interface->cidr; }
  std::optional<std::string>& gateway(bool ipv6) const { return ipv6 ? interface->gateway6 : interface->gateway; }
};

// Several attributes may imply a type, and they have to agree: bridge-ports and bond-slaves in one
// interface are an error, while vlan-id beside vlan-raw-device is fine.
void set_type(Interface& interface, InterfaceType type) {
  if (interface.type != InterfaceType::unknown && interface.type != type)
    throw Error("interface type already defined - cannot change from {} to {}", display_name(interface.type),
                display_name(type));
  interface.type = type;
}

// The kernel's words for bonds in the order of its numbers, which may stand in their place.
constexpr std::string_view kBondModes[] = {"balance-rr", "active-backup", "balance-xor", "broadcast",
                                           "802.3ad",    "balance-tlb",   "balance-alb"};
constexpr std::string_view kHashPolicies[] = {"layer2", "layer3+4", "layer2+3", "encap2+3", "encap3+4"};

// A number below the count of words is an index, so a bond mode of "1" gives "active-backup". A
// number beyond that, such as "7", is looked up as a word, isn't found and ends in the error.
std::string read_word(Lines& line, std::span<const std::string_view> words, std::string_view what) {
  const std::string text = line.text();
  const auto number = text::to_unsigned(text);
  const auto found = number && *number < words.size() ? words.begin() + *number : std::ranges::find(words, text);
  if (found == words.end()) throw Error("invalid {} '{}'", what, text);
  return std::string(*found);
}

std::uint64_t read_number(std::string_view text, std::uint64_t largest, std::string_view what) {
  try {
    return text::parse_unsigned(text, largest);
  } catch (const Error& error) {
    throw Error("unable to parse {} '{}' - {}", what, text, error.message());
  }
}

// A reader is called when the attribute's name has been taken already. It must finish the line
// through end(), rest() or list(), as the line number moves on only there. Names are in their
// hyphen form, since they are compared with canonical words.
struct Attribute {
  std::string_view name;
  void (*read)(Lines& line, Stanza& stanza);  // up to the end of the line
};

constexpr Attribute kAttributes[] = {
    {"address",
     [](Lines& line, Stanza& stanza) {
       const std::string text = line.text();
       const Address address = parse_address_or_cidr(text);
       line.end();
       stanza.cidr(address.is_ipv6) = address.prefix ? text : fmt::format("{}/{}", text, address.longest_prefix());
       stanza.address = address;
     }},
    {"netmask",
     [](Lines& line, Stanza& stanza) {
       const std::string text = line.text();
       const auto mask = prefix_of_mask(text);
       const std::uint64_t prefix = mask ? *mask : read_number(text, UINT8_MAX, "netmask");
       line.end();
       if (stanza.address->prefix) return;
       check_prefix(*stanza.address, prefix);
       stanza.cidr(stanza.address->is_ipv6) = fmt::format("{}/{}", stanza.address->address, prefix);
     }},
    {"gateway",
     [](Lines& line, Stanza& stanza) {
       const std::string text = line.text();
       if (!schema::ip_pattern.matches(text)) throw Error("unable to parse gateway address");
       stanza.gateway(text.contains(':')) = text;
       line.end();
     }},
    {"mtu",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->mtu = read_number(line.text(), UINT64_MAX, "mtu value");
       line.end();
     }},
    {"bridge-ports",
     [](Lines& line, Stanza& stanza) {
       // The list reads up to the end of the line and counts it, so there is no end() here; a
       // second one would count the line twice.
       stanza.interface->bridge_ports = line.list();
       set_type(*stanza.interface, InterfaceType::bridge);
     }},
    {"bridge-vlan-aware",
     [](Lines& line, Stanza& stanza) {
       const std::string text = line.text(), lower = text::to_lower(text);
       if (lower != "yes" && lower != "no") throw Error("unable to bool value '{}' - (expected yes/no)", text);
       stanza.interface->bridge_vlan_aware = lower == "yes";
       line.end();
     }},
    {"vlan-id",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->vlan_id = static_cast<std::uint16_t>(text::parse_unsigned(line.text(), UINT16_MAX));
       set_type(*stanza.interface, InterfaceType::vlan);
       line.end();
     }},
    {"vlan-raw-device",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->vlan_raw_device = line.text();
       set_type(*stanza.interface, InterfaceType::vlan);
       line.end();
     }},
    {"bond-slaves",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->slaves = line.list();
       set_type(*stanza.interface, InterfaceType::bond);
     }},
    {"bond-mode",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->bond_mode = schema::from_name<BondMode>(read_word(line, kBondModes, "bond_mode"));
       line.end();
     }},
    {"bond-primary",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->bond_primary = line.text();
       line.end();
     }},
    {"bond-xmit-hash-policy",
     [](Lines& line, Stanza& stanza) {
       const std::string policy = read_word(line, kHashPolicies, "bond_xmit_hash_policy");
       stanza.interface->bond_xmit_hash_policy = schema::from_name<BondHashPolicy>(policy);
       // A policy that the enumeration lacks is kept as a line of its own, so that it isn't lost.
       // A number has become its word by then: "3" is kept as "encap2+3".
       if (!stanza.interface->bond_xmit_hash_policy) stanza.lines().push_back("bond-xmit-hash-policy " + policy);
       line.end();
     }},
};

// What ifupdown2 counts as a part of the address above it.
constexpr std::string_view kOfAddress[] = {"netmask", "broadcast", "scope", "preferred-lifetime"};

// Methods that the console can't set, but leaves as they are.
constexpr std::string_view kOtherMethods[] = {"auto", "dhcp6", "ppp", "tunnel"};

// Words that begin something new, indented or not; every other line belongs to the stanza above it. Lines of the
// template engine stay between the stanzas.
bool is_top_level(std::string_view word) {
  constexpr std::string_view kWords[] = {"auto",    "iface",    "source", "source-directory", "vlan",
                                         "mapping", "template", "rename", "no-auto-down",     "no-scripts"};
  return std::ranges::find(kWords, word) != std::end(kWords) || word.starts_with("allow-") || word.starts_with('%');
}

// Good for one call of parse(), which moves the configuration out. While a line is being read, it
// is the last one in config_.file, and the methods below rely on that when they mark it.
class Parser {
 public:
  explicit Parser(std::string_view text) : lines_(text) {}

  NetworkConfig parse() {
    try {
      while (lines_.next()) {
        config_.file.push_back({lines_.as_written()});
        read_line();
      }
    } catch (const Error& error) {
      throw Error("line {}: {}", lines_.number, error.message());
    }
    // Only now, because an auto line usually stands above the stanza that it names.
    settle_autostart();
    return std::move(config_);
  }

 private:
  void read_line() {
    if (lines_.line().starts_with('#')) {
      read_comment();
    } else if (lines_.word().empty()) {
      stanza_.interrupted = true;
      // The empty line goes with the interface, so that it disappears from the file together with
      // it.
      if (stanza_.interface) remember("");
      lines_.end();
    } else if (stanza_.interface && !is_top_level(lines_.word())) {
      read_attribute();
    } else {
      // Attributes above the first header get here, too. They and the other lines without a stanza
      // stay in the file, but belong to no interface.
      stanza_ = {};
      if (lines_.word() == "iface") return read_header();
      if (lines_.word() == "auto") {
        check_auto_line(lines_);
        config_.file.back().tells = "auto";
      }
      lines_.rest();
    }
  }

  // What the line that is being read says of the stanza's interface.
  FileLine& remember(std::string_view tells) {
    // Replaces all marks of the line and keeps just its text, so of_ipv6 and stays_with_changes
    // have to be set after this call.
    FileLine& line = config_.file.back();
    return line = {.text = std::move(line.text),
                   .interface = stanza_.interface->name,
                   .in_inet6 = stanza_.only_ipv6,
                   .tells = tells,
                   .in_further_stanza = stanza_.is_further};
  }

  void read_comment() {
    std::string text(text::trim(lines_.line().substr(1)));
    lines_.rest();
    // A comment behind an empty line gets no interface, and so it outlives the stanza above it.
    // Within the stanza, "#a" and "#b" become one text of two lines.
    if (!stanza_.interface || stanza_.interrupted) return;
    remember("comment").of_ipv6 = stanza_.only_ipv6;
    auto& comments = stanza_.comments();
    comments = comments && !comments->empty() ? *comments + '\n' + text : std::move(text);
  }

  // An interface is shown with one address and one gateway of each kind. Lines that tell more of them count as unknown
  // ones, and so does a netmask that belongs to none that is shown.
  bool has_no_member(std::string_view name) const {
    const bool is_ipv6 = lines_.line().contains(':');
    if (name == "address") return stanza_.is_further || stanza_.cidr(is_ipv6);
    if (name == "gateway") return stanza_.is_further || stanza_.gateway(is_ipv6);
    return name == "netmask" && !stanza_.address;
  }

  void read_attribute() {
    const std::string name = canonical(lines_.word());
    if (name == "address") stanza_.address.reset();
    const auto known =
        has_no_member(name) ? std::end(kAttributes) : std::ranges::find(kAttributes, name, &Attribute::name);
    // The mark is a view, so it must come from the table, whose names last; the local name is gone
    // when this method returns.
    FileLine& line = remember(known == std::end(kAttributes) ? "" : known->name);
    if (known == std::end(kAttributes)) {
      stanza_.lines().push_back(lines_.rest());
    } else {
      lines_.take();
      known->read(lines_, stanza_);
    }
    if (name == "address" || name == "gateway") {
      line.of_ipv6 = line.text.contains(':');
    } else if (std::ranges::count(kOfAddress, name) && stanza_.address) {
      // Marked as a part of the address, so that the writer finds these lines with it. A new
      // address makes netmask and broadcast obsolete, while scope and preferred-lifetime hold for
      // the new one as well and go only when the address does.
      line.tells = "address";
      line.of_ipv6 = stanza_.address->is_ipv6;
      line.stays_with_changes = name != "netmask" && name != "broadcast";
    }
    stanza_.interrupted = false;
  }

  // Takes a copy, so that the caller can still read the same line to its end and the line is
  // counted once.
  static void check_auto_line(Lines line) {
    for (line.take(); !line.word().empty(); line.take())
      if (kind_of(line.word()) != "Text")
        throw Error("expected Text, got ({}, {})", kind_of(line.word()), text::quoted(line.word()));
  }

  void read_header() {
    const std::string header = Lines(lines_).rest();
    lines_.take();
    const std::string name = lines_.text();
    bool ipv4 = false, ipv6 = false;
    // A header without a method counts as static.
    std::optional<ConfigMethod> method = ConfigMethod::fixed;
    while (!lines_.word().empty()) {
      const std::string_view word = lines_.take();
      if (word == "inet") {
        ipv4 = true;
      } else if (word == "inet6") {
        ipv6 = true;
      } else {
        method = schema::from_name<ConfigMethod>(word);
        // A method that has no member is accepted only behind exactly one of inet and inet6.
        // "iface eth0 inet6 auto" is kept as text with the method unset, whereas "iface eth0 auto"
        // is an error.
        if (!method && (ipv4 == ipv6 || !std::ranges::count(kOtherMethods, word)))
          throw Error("unknown iface option {}", word);
      }
    }
    lines_.end();
    // A header that names no kind speaks for both. Its stanza is then filed under IPv4, as
    // only_ipv6 is false.
    if (!ipv4 && !ipv6) ipv4 = ipv6 = true;

    Interface& interface = config_.interfaces.try_emplace(name, Interface{.name = name}).first->second;
    // Looks for an earlier header before remember() gives this line its name. A second "iface eth0
    // inet static" is a further stanza: its header is kept as text and leaves the method alone.
    stanza_ = {
        .interface = &interface, .only_ipv6 = !ipv4, .is_further = find_header(config_.file, name, !ipv4) != nullptr};
    if (stanza_.is_further || !method) stanza_.lines().push_back(header);
    if (!stanza_.is_further && ipv4) interface.method = method;
    // An inet6 stanza that came earlier keeps its method, even if this header speaks for both
    // kinds.
    if (!stanza_.is_further && ipv6 && !find_header(config_.file, name, true)) interface.method6 = method;
    remember(stanza_.is_further ? "" : "iface");
  }

  void settle_autostart() {
    for (const FileLine& line : config_.file)
      if (line.tells == "auto")
        for (const std::string_view name : line.words())
          if (const auto found = config_.interfaces.find(std::string(name)); found != config_.interfaces.end())
            found->second.autostart = true;
  }

  Lines lines_;
  Stanza stanza_;
  NetworkConfig config_;
};

void add_links(NetworkConfig& config, const LinkTable& links) {
  for (const auto& [name, link] : links) {
    auto found = config.interfaces.find(name);
    if (found == config.interfaces.end()) {
      // Links that are neither in the text nor physical, such as bridges made by other programs,
      // are left out.
      if (!link.physical) continue;
      found = config.interfaces.emplace(name, Interface{.name = name, .method = ConfigMethod::manual}).first;
    } else {
      found->second.altnames = link.altnames;
    }
    found->second.active = link.state == "UP";
    // What the attributes said goes first; a card becomes eth only if its type is still open.
    if (link.physical && found->second.type == InterfaceType::unknown) found->second.type = InterfaceType::eth;
  }
}

InterfaceType type_from_name(const std::string& name) {
  static constexpr text::Regex kAlias(R"(^\S+:\d+$)"), kVlan(R"(^\S+\.\d+|vlan\d+$)");
  if (name == "lo") return InterfaceType::loopback;
  // Asked before the VLAN pattern, which would also match an alias such as "eth0.5:1".
  if (kAlias.matches(name)) return InterfaceType::alias;
  return kVlan.matches(name) ? InterfaceType::vlan : InterfaceType::unknown;
}

}  // namespace

NetworkConfig parse_interfaces(std::string_view text, const LinkTable& links) {
  NetworkConfig config = Parser(text).parse();
  // The links come before the names, because the type of a real card is better founded than a
  // guess from its name.
  add_links(config, links);
  for (auto& [name, interface] : config.interfaces)
    if (interface.type == InterfaceType::unknown) interface.type = type_from_name(name);
  config.interfaces.try_emplace(
      "lo",
      Interface{.name = "lo", .type = InterfaceType::loopback, .autostart = true, .method = ConfigMethod::loopback});
  // Copied last, so that types and link states found above are in both versions and don't look
  // like changes. Interfaces without a header in the text get no copy, which makes the writer
  // treat them as new.
  for (const FileLine& line : config.file)
    if (line.tells == "iface") config.as_read.emplace(line.interface, config.interfaces.at(line.interface));
  return config;
}

}  // namespace network
