#include <algorithm>

#include "network/addresses.hpp"
#include "network/interfaces_file.hpp"
#include "network/lines.hpp"
#include "schema/formats.hpp"
#include "text/number.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

// The stanza that is being read. Its addresses are complete only at its end, as the netmask may follow them.
struct Stanza {
  Interface* interface = nullptr;
  bool only_ipv6 = false;
  std::vector<std::pair<std::string, Address>> addresses = {};
  std::optional<std::uint8_t> netmask = {};
  std::size_t end = 0;       // the line after its last one
  bool interrupted = false;  // by an empty line, after which comments are the file's own

  std::vector<std::string>& lines() const { return only_ipv6 ? interface->lines6 : interface->lines; }
  std::optional<std::string>& comments() const { return only_ipv6 ? interface->comments6 : interface->comments; }
};

void set_type(Interface& interface, InterfaceType type) {
  if (interface.type != InterfaceType::unknown && interface.type != type)
    throw Error("interface type already defined - cannot change from {} to {}", display_name(interface.type),
                display_name(type));
  interface.type = type;
}

template <class Enum>
Enum read_word(Lines& line, std::string_view what) {
  const std::string text = line.text();
  const auto value = schema::from_name<Enum>(text);
  if (!value) throw Error("invalid {} '{}'", what, text);
  return *value;
}

std::uint64_t read_number(std::string_view text, std::uint64_t largest, std::string_view what) {
  try {
    return text::parse_unsigned(text, largest);
  } catch (const Error& error) {
    throw Error("unable to parse {} '{}' - {}", what, text, error.message());
  }
}

void set_once(std::optional<std::string>& member, std::string value, std::string_view what) {
  if (member) throw Error("duplicate {}.", what);
  member = std::move(value);
}

struct Attribute {
  std::string_view name;
  void (*read)(Lines& line, Stanza& stanza);  // up to the end of the line
};

constexpr Attribute kAttributes[] = {
    {"address",
     [](Lines& line, Stanza& stanza) {
       std::string text = line.text();
       Address address = parse_address_or_cidr(text);
       line.end();
       stanza.addresses.emplace_back(std::move(text), std::move(address));
     }},
    {"netmask",
     [](Lines& line, Stanza& stanza) {
       const std::string text = line.text();
       stanza.netmask = prefix_of_mask(text);
       if (!stanza.netmask) stanza.netmask = static_cast<std::uint8_t>(read_number(text, UINT8_MAX, "netmask"));
       line.end();
     }},
    {"gateway",
     [](Lines& line, Stanza& stanza) {
       std::string text = line.text();
       if (!schema::ip_pattern.matches(text)) throw Error("unable to parse gateway address");
       if (text.contains(':')) {
         set_once(stanza.interface->gateway6, std::move(text), "IPv6 gateway");
       } else {
         set_once(stanza.interface->gateway, std::move(text), "IPv4 gateway");
       }
       line.end();
     }},
    {"mtu",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->mtu = read_number(line.text(), UINT64_MAX, "mtu value");
       line.end();
     }},
    {"bridge-ports",
     [](Lines& line, Stanza& stanza) {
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
       stanza.interface->bond_mode = read_word<BondMode>(line, "bond_mode");
       line.end();
     }},
    {"bond-primary",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->bond_primary = line.text();
       line.end();
     }},
    {"bond-xmit-hash-policy",
     [](Lines& line, Stanza& stanza) {
       stanza.interface->bond_xmit_hash_policy = read_word<BondHashPolicy>(line, "bond_xmit_hash_policy");
       line.end();
     }},
};

// What ifupdown2 counts as a part of the address above it.
constexpr std::string_view kOfAddress[] = {"netmask", "broadcast", "scope", "preferred-lifetime"};

// Words that begin something new, indented or not; every other line belongs to the stanza above it. Lines of the
// template engine stay between the stanzas.
bool is_top_level(std::string_view word) {
  constexpr std::string_view kWords[] = {"auto",    "iface",    "source", "source-directory", "vlan",
                                         "mapping", "template", "rename", "no-auto-down",     "no-scripts"};
  return std::ranges::find(kWords, word) != std::end(kWords) || word.starts_with("allow-") || word.starts_with('%');
}

class Parser {
 public:
  explicit Parser(std::string_view text) : lines_(text) {}

  NetworkConfig parse() {
    try {
      while (lines_.next()) {
        config_.file.push_back({lines_.as_written()});
        read_line();
      }
      end_stanza();
    } catch (const Error& error) {
      throw Error("line {}: {}", lines_.number, error.message());
    }
    settle_autostart();
    return std::move(config_);
  }

 private:
  void read_line() {
    if (lines_.line().starts_with('#')) {
      read_comment();
    } else if (lines_.word().empty()) {
      stanza_.interrupted = true;
      if (stanza_.interface) remember("");
      lines_.end();
    } else if (stanza_.interface && !is_top_level(lines_.word())) {
      read_attribute();
    } else {
      end_stanza();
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
    FileLine& line = config_.file.back();
    return line = {std::move(line.text), stanza_.interface->name, stanza_.only_ipv6, tells};
  }

  void read_comment() {
    std::string text(text::trim(lines_.line().substr(1)));
    lines_.rest();
    if (!stanza_.interface || stanza_.interrupted) return;
    remember("comment").of_ipv6 = stanza_.only_ipv6;
    auto& comments = stanza_.comments();
    comments = comments && !comments->empty() ? *comments + '\n' + text : std::move(text);
    stanza_.end = lines_.number;
  }

  void read_attribute() {
    const std::string name = canonical(lines_.word());
    const auto known = std::ranges::find(kAttributes, name, &Attribute::name);
    FileLine& line = remember(known == std::end(kAttributes) ? "" : known->name);
    if (known == std::end(kAttributes)) {
      stanza_.lines().push_back(lines_.rest());
    } else {
      lines_.take();
      known->read(lines_, stanza_);
    }
    if (name == "address" || name == "gateway") {
      line.of_ipv6 = line.text.contains(':');
    } else if (std::ranges::count(kOfAddress, name) && !stanza_.addresses.empty()) {
      line.tells = "address";
      line.of_ipv6 = stanza_.addresses.back().second.is_ipv6;
      line.stays_with_changes = name != "netmask" && name != "broadcast";
    }
    stanza_.interrupted = false;
    stanza_.end = lines_.number;
  }

  static void check_auto_line(Lines line) {
    for (line.take(); !line.word().empty(); line.take())
      if (kind_of(line.word()) != "Text")
        throw Error("expected Text, got ({}, {})", kind_of(line.word()), text::quoted(line.word()));
  }

  void read_header() {
    lines_.take();
    const std::string name = lines_.text();
    bool ipv4 = false, ipv6 = false;
    ConfigMethod method = ConfigMethod::fixed;
    while (!lines_.word().empty()) {
      const std::string_view word = lines_.take();
      if (word == "inet") {
        ipv4 = true;
      } else if (word == "inet6") {
        ipv6 = true;
      } else if (const auto known = schema::from_name<ConfigMethod>(word)) {
        method = *known;
      } else {
        throw Error("unknown iface option {}", word);
      }
    }
    lines_.end();
    if (!ipv4 && !ipv6) ipv4 = ipv6 = true;

    Interface& interface = config_.interfaces.try_emplace(name, Interface{.name = name}).first->second;
    if (ipv4 && interface.method) throw Error("inet configuration method already set.");
    if (ipv6 && interface.method6) throw Error("inet6 configuration method already set.");
    if (ipv4) interface.method = method;
    if (ipv6) interface.method6 = method;
    stanza_ = {.interface = &interface, .only_ipv6 = !ipv4, .end = lines_.number};
    remember("iface");
  }

  void end_stanza() {
    const Stanza stanza = std::exchange(stanza_, {});
    if (!stanza.interface) return;
    const std::size_t number = std::exchange(lines_.number, stanza.end);  // for messages
    if (stanza.netmask && stanza.addresses.size() > 1)
      throw Error("unable to apply netmask to multiple addresses (please use cidr notation)");
    for (const auto& [text, address] : stanza.addresses) {
      if (!address.prefix && !stanza.netmask) throw Error("missing netmask in '{}'", text);
      if (!address.prefix) check_prefix(address, *stanza.netmask);
      set_once(address.is_ipv6 ? stanza.interface->cidr6 : stanza.interface->cidr,
               address.prefix ? text : fmt::format("{}/{}", text, *stanza.netmask),
               address.is_ipv6 ? "IPv6 address" : "IPv4 address");
    }
    lines_.number = number;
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
      if (!link.physical) continue;
      found = config.interfaces.emplace(name, Interface{.name = name, .method = ConfigMethod::manual}).first;
    } else {
      found->second.altnames = link.altnames;
    }
    found->second.active = link.state == "UP";
    if (link.physical && found->second.type == InterfaceType::unknown) found->second.type = InterfaceType::eth;
  }
}

InterfaceType type_from_name(const std::string& name) {
  static constexpr text::Regex kAlias(R"(^\S+:\d+$)"), kVlan(R"(^\S+\.\d+|vlan\d+$)");
  if (name == "lo") return InterfaceType::loopback;
  if (kAlias.matches(name)) return InterfaceType::alias;
  return kVlan.matches(name) ? InterfaceType::vlan : InterfaceType::unknown;
}

}  // namespace

NetworkConfig parse_interfaces(std::string_view text, const LinkTable& links) {
  NetworkConfig config = Parser(text).parse();
  add_links(config, links);
  for (auto& [name, interface] : config.interfaces)
    if (interface.type == InterfaceType::unknown) interface.type = type_from_name(name);
  config.interfaces.try_emplace(
      "lo",
      Interface{.name = "lo", .type = InterfaceType::loopback, .autostart = true, .method = ConfigMethod::loopback});
  for (const FileLine& line : config.file)
    if (line.tells == "iface") config.as_read.emplace(line.interface, config.interfaces.at(line.interface));
  return config;
}

}  // namespace network
