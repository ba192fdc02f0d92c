/*
 * Brings the lines that were read up to date with the interfaces as they are now. Each interface
 * is turned into a fixed row of statements twice, once as it was read and once as it is, and just
 * those whose text differs reach the file. Everything else keeps its spelling and place. Lines of
 * removed interfaces go first, then names on auto lines, and then each interface updates its own
 * stanzas. The marks that the reader left on the lines decide which of them a statement replaces.
 */
#include <algorithm>

#include "network/interfaces_file.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

using FileLines = std::vector<FileLine>;

// Also true of a line whose text say() has taken away, so such a line doesn't count as the end of
// a stanza.
bool is_empty(const FileLine& line) { return line.text.find_first_not_of(" \t\r\n\f") == line.text.npos; }

// What the file says of one attribute; an empty text where it says nothing.
struct Statement {
  std::string_view name;
  std::string text;
  std::optional<bool> of_ipv6 = {};  // unset for what both kinds of addresses share

  // A statement for both kinds looks for lines marked false, which is what the reader leaves on
  // them.
  bool is_told_by(const FileLine& line) const { return line.tells == name && line.of_ipv6 == of_ipv6.value_or(false); }
};

template <class T>
Statement statement(std::string_view name, const std::optional<T>& value, std::optional<bool> of_ipv6 = {}) {
  return {name, value ? fmt::format("\t{} {}\n", name, *value) : "", of_ipv6};
}
template <class T>
Statement word(std::string_view name, const std::optional<T>& value) {
  return statement(name, value.transform([](T known) { return schema::name_of(known); }));
}
// An empty list is written as "none", which Lines::list() reads back as no names.
Statement list(std::string_view name, bool is_wanted, const std::optional<std::vector<std::string>>& names) {
  const std::string text = names && !names->empty() ? fmt::format("{}", fmt::join(*names, " ")) : "none";
  return statement(name, is_wanted ? std::optional(text) : std::nullopt);
}
// All lines of a comment form one statement: "a\nb" becomes "#a\n#b\n". When it changes, say()
// puts the whole text in place of the first comment line and drops the others.
Statement comment(const std::optional<std::string>& comments, bool of_ipv6) {
  Statement all{"comment", {}, of_ipv6};
  for (const std::string_view line : text::split_lines(comments.value_or(""))) all.text += fmt::format("#{}\n", line);
  return all;
}

// In the order in which a new interface is written.
std::vector<Statement> statements(const Interface& interface) {
  const auto of_type = [&](InterfaceType type, const auto& value) {
    return interface.type == type ? value : std::nullopt;
  };
  const bool is_bond = interface.type == InterfaceType::bond;
  const bool is_vlan_aware = interface.bridge_vlan_aware.value_or(false);
  return {
      statement("address", interface.cidr, false),
      statement("gateway", interface.gateway, false),
      comment(interface.comments, false),
      statement("address", interface.cidr6, true),
      statement("gateway", interface.gateway6, true),
      comment(interface.comments6, true),
      statement("bridge-vlan-aware", is_vlan_aware ? std::optional("yes") : std::nullopt),
      list("bridge-ports", interface.type == InterfaceType::bridge, interface.bridge_ports),
      word("bond-mode", is_bond ? interface.bond_mode.value_or(BondMode::balance_rr) : interface.bond_mode),
      statement("bond-primary", interface.bond_primary),
      {"bond-xmit-hash-policy", word("bond_xmit_hash_policy", interface.bond_xmit_hash_policy).text},
      list("bond-slaves", is_bond, interface.slaves),
      // No member tells how often the kernel looks after the links. New bonds say so: it never does on its own account.
      statement("bond-miimon", is_bond ? std::optional(100) : std::nullopt),
      statement("vlan-id", of_type(InterfaceType::vlan, interface.vlan_id)),
      statement("vlan-raw-device", of_type(InterfaceType::vlan, interface.vlan_raw_device)),
      statement("mtu", interface.mtu),
  };
}

// The lines of one interface, which are brought to what is known of it now.
class Stanzas {
 public:
  Stanzas(FileLines& file, const Interface& interface) : file_(file), now_(interface) {}

  // The order matters: methods may create stanzas or move addresses between them, statements then
  // fill them, and only when all lines are in place can two stanzas be joined.
  void update(const Interface& before) {
    set_method(false, before.method, now_.method);
    set_method(true, before.method6, now_.method6);
    const auto old = statements(before), fresh = statements(now_);
    for (std::size_t i = 0; i < fresh.size(); ++i)
      if (fresh[i].text != old[i].text) say(fresh[i]);
    for (const bool inet6 : {false, true})
      if (has_only_dhcp(now_, inet6) && !has_only_dhcp(before, inet6)) join_stanzas(inet6);
    // Only the step from off to on is handled here; update_auto() has already dealt with the other
    // direction. The new line goes above the interface's first one.
    if (!now_.autostart || before.autostart) return;
    const auto header = std::ranges::find_if(file_, [&](const FileLine& line) { return line.interface == now_.name; });
    file_.insert(header, FileLine{fmt::format("auto {}\n", now_.name)});
  }

 private:
  bool is_in(const FileLine& line, bool inet6) const {
    return line.interface == now_.name && line.in_inet6 == inet6 && !line.in_further_stanza;
  }

  // Behind its last line; the beginning of the file where there is no such stanza.
  FileLines::iterator end_of(bool inet6) {
    const auto last = std::find_if(file_.rbegin(), file_.rend(),
                                   [&](const FileLine& line) { return is_in(line, inet6) && !is_empty(line); });
    // A line that is found gives a place behind it, which can't be the beginning. The beginning
    // therefore means that there is no such stanza, and has() relies on it.
    return last.base();
  }
  bool has(bool inet6) { return end_of(inet6) != file_.begin(); }

  FileLine header(bool inet6) const {
    const auto method = (inet6 ? now_.method6 : now_.method).value_or(ConfigMethod::manual);
    return {fmt::format("iface {} {} {}\n", now_.name, inet6 ? "inet6" : "inet", schema::name_of(method)), now_.name,
            inet6, "iface"};
  }

  // Returns the place for further lines of this stanza and creates it where needed, beside the one
  // of the other kind or else at the end. It may insert lines, so iterators taken before the call
  // are no longer valid.
  FileLines::iterator stanza(bool inet6) {
    if (has(inet6)) return end_of(inet6);
    auto place = has(!inet6) ? end_of(!inet6) : file_.end();
    // "iface eth0 static" becomes "iface eth0 inet static" before an inet6 stanza is added. A
    // header whose method has no member, such as "auto", is left as it is, since header() would
    // turn it into manual.
    if (FileLine* other = find_header(file_, now_.name, !inet6); other && (inet6 ? now_.method : now_.method6))
      *other = header(!inet6);  // which may have spoken for both
    // The loopback stanza goes to the top, below the comments that open the file.
    if (now_.name == "lo")
      place = std::ranges::find_if(file_, [](const auto& line) { return !is_empty(line) && line.text[0] != '#'; });
    // Both are determined before the first insertion, which invalidates iterators. Behind a last
    // line "\tmtu 1500", the result is an empty line, the header and another empty line; an empty
    // line that is already there is used instead of a new one.
    const bool follows_empty = place == file_.begin() || is_empty(*std::prev(place));
    const bool precedes_empty = place != file_.end() && is_empty(*place);
    if (!precedes_empty) place = file_.insert(place, FileLine{"\n", now_.name, inet6});
    place = file_.insert(place, header(inet6));
    if (!follows_empty) file_.insert(place, FileLine{"\n"});
    return end_of(inet6);
  }

  void set_method(bool inet6, std::optional<ConfigMethod> before, std::optional<ConfigMethod> now) {
    if (now == before) return;
    if (FileLine* known = find_header(file_, now_.name, inet6)) {
      *known = header(inet6);
      return move_others(inet6);
    }
    // Without an address, static means no more than manual, which is nothing to say beside another stanza.
    const bool says_nothing = now == ConfigMethod::manual || now == ConfigMethod::fixed;
    // A static or manual IPv6 method alone creates nothing; say() adds the stanza once there is an
    // address. For IPv4 the stanza is left out only if there is an IPv6 one, so that a new
    // interface gets at least one.
    if (!says_nothing || !(inet6 || has(true))) stanza(inet6);
  }

  // One stanza may hold addresses of both kinds, but a new method is meant for its own kind.
  void move_others(bool inet6) {
    const auto is_other = [&](const FileLine& line) {
      return is_in(line, inet6) && line.of_ipv6 != inet6 && (line.tells == "address" || line.tells == "gateway");
    };
    FileLines moved;
    std::ranges::copy_if(file_, std::back_inserter(moved), is_other);
    if (moved.empty()) return;
    std::erase_if(file_, is_other);
    for (FileLine& line : moved) line.in_inet6 = !inet6;
    file_.insert(stanza(!inet6), moved.begin(), moved.end());
  }

  // The other kind must have no address and be static or manual. A method that is unset doesn't
  // count, since it may stand for one that is only kept as text.
  static bool has_only_dhcp(const Interface& interface, bool inet6) {
    const auto other = inet6 ? interface.method : interface.method6;
    return (inet6 ? interface.method6 : interface.method) == ConfigMethod::dhcp &&
           !(inet6 ? interface.cidr : interface.cidr6) &&
           (other == ConfigMethod::manual || other == ConfigMethod::fixed);
  }

  // ifupdown2 would wait for DHCP of both kinds, or of none, if there were a stanza for the other one.
  void join_stanzas(bool inet6) {
    FileLines moved;
    // All but the header is moved, so attributes such as the MTU survive in the stanza that stays.
    std::ranges::copy_if(file_, std::back_inserter(moved),
                         [&](const FileLine& line) { return is_in(line, !inet6) && line.tells != "iface"; });
    std::erase_if(file_, [&](const FileLine& line) { return is_in(line, !inet6); });
    for (FileLine& line : moved) line.in_inet6 = inet6;
    file_.insert(end_of(inet6), moved.begin(), moved.end());
  }

  void say(const Statement& statement) {
    const auto tells_it = [&](const FileLine& line) {
      return line.interface == now_.name && statement.is_told_by(line);
    };
    const auto known = std::ranges::find_if(file_, tells_it);
    if (known == file_.end()) {
      // What both kinds share goes to the inet6 stanza only if that is the only one.
      const bool inet6 = statement.of_ipv6.value_or(!has(false) && has(true));
      file_.insert(stanza(inet6),
                   FileLine{statement.text, now_.name, inet6, statement.name, statement.of_ipv6.value_or(false)});
      return;
    }
    known->text = statement.text;
    const auto others = std::remove_if(std::next(known), file_.end(), [&](const FileLine& line) {
      return tells_it(line) && (statement.text.empty() || !line.stays_with_changes);
    });
    file_.erase(others, file_.end());
  }

  FileLines& file_;
  const Interface& now_;
};

// Only what was started and isn't any more is taken off the list.
void update_auto(FileLine& line, const NetworkConfig& config) {
  const auto is_off = [&](std::string_view word) {
    const std::string name(word);
    const auto before = config.as_read.find(name), now = config.interfaces.find(name);
    return before != config.as_read.end() && (now == config.interfaces.end() || !now->second.autostart);
  };
  auto words = line.words();
  if (std::erase_if(words, is_off) > 0) line.text = words.size() > 1 ? fmt::format("{}\n", fmt::join(words, " ")) : "";
}

}  // namespace

std::string write_interfaces(const NetworkConfig& config) {
  FileLines file = config.file;
  std::erase_if(file, [&](const FileLine& line) {
    return !line.interface.empty() && !config.interfaces.contains(line.interface);
  });
  for (FileLine& line : file)
    if (line.tells == "auto") update_auto(line, config);
  for (const auto& [name, interface] : config.interfaces) {
    const auto before = config.as_read.find(name);
    // A new interface is compared with a blank one, so everything that it has is written.
    Stanzas(file, interface).update(before == config.as_read.end() ? Interface{.name = name} : before->second);
  }
  std::string text;
  for (const FileLine& line : file) text += line.text;
  return text;
}

}  // namespace network
