/*
 * Cuts the text into lines, joins those that end in a backslash, and hands out their words from
 * left to right. next() prepares a line, the other methods take words off its front, and end()
 * makes sure that nothing is left and moves the line number on. Each line has to be ended exactly
 * once, or the numbers in messages go wrong.
 */
#include "network/lines.hpp"

#include <algorithm>

#include "text/error.hpp"
#include "text/utf8.hpp"

namespace network {
namespace {

// A word in this table is refused wherever text() or list() expects a name or value, so no
// interface can be called "auto". Entries need hyphens, because words are looked up in canonical
// form.
constexpr std::pair<std::string_view, std::string_view> kKeywords[] = {
    {"dhcp", "DHCP"},
    {"address", "Address"},
    {"auto", "Auto"},
    {"gateway", "Gateway"},
    {"inet", "Inet"},
    {"inet6", "Inet6"},
    {"iface", "Iface"},
    {"loopback", "Loopback"},
    {"manual", "Manual"},
    {"netmask", "Netmask"},
    {"static", "Static"},
    {"mtu", "MTU"},
    {"bridge-ports", "BridgePorts"},
    {"bridge-vlan-aware", "BridgeVlanAware"},
    {"vlan-id", "VlanId"},
    {"vlan-raw-device", "VlanRawDevice"},
    {"bond-slaves", "BondSlaves"},
    {"bond-mode", "BondMode"},
    {"bond-primary", "BondPrimary"},
    {"bond-xmit-hash-policy", "BondXmitHashPolicy"},
};

}  // namespace

std::string canonical(std::string_view word) {
  std::string name(word);
  std::ranges::replace(name, '_', '-');
  return name;
}

std::string_view kind_of(std::string_view word) {
  if (word.empty()) return "Newline";
  const auto found =
      std::ranges::find(kKeywords, canonical(word), &std::pair<std::string_view, std::string_view>::first);
  return found == std::end(kKeywords) ? "Text" : found->second;
}

bool Lines::next() {
  if (rest_.empty()) return false;
  const std::string_view start = rest_;
  line_.clear();
  length_ = 0;
  bool joins = true;
  for (; joins && !rest_.empty(); ++length_) {
    // Capped at the size, as the last line may lack its line feed.
    const std::size_t end = std::min(rest_.find('\n'), rest_.size());
    std::string_view part = rest_.substr(0, end);
    part = part.substr(0, part.find_last_not_of(text::kBlanks) + 1);
    rest_.remove_prefix(std::min(end + 1, rest_.size()));
    // Once a line is being joined, empty lines don't stop it: "a \", an empty line and "b" give
    // the words "a" and "b" and count as three lines.
    joins = part.ends_with('\\') || (length_ > 0 && part.empty());
    line_.append(length_ > 0 ? " " : "").append(part.substr(0, part.find_last_not_of("\\ \t") + 1));
  }
  if (!text::is_utf8(line_)) throw Error("input error - stream did not contain valid UTF-8");
  // A view of line_, so it is set only when that is complete. Words from take() are valid until
  // the next call of next().
  words_ = line_;
  skip_blanks();
  as_written_ = start.substr(0, start.size() - rest_.size());
  // What is written behind the file's last line must not become a part of it.
  if (joins) as_written_.resize(as_written_.find_last_not_of("\\ \t\r\n\f") + 1);
  if (!as_written_.ends_with('\n')) as_written_ += '\n';
  return true;
}

std::string_view Lines::word() const { return words_.substr(0, words_.find_first_of(text::kBlanks)); }

std::string_view Lines::take() {
  const std::string_view taken = word();
  words_.remove_prefix(taken.size());
  skip_blanks();
  return taken;
}

// Fails at the end of the line as well, where the kind is Newline, so a missing value is an error.
std::string Lines::text() {
  if (kind_of(word()) != "Text") throw Error("got unexpected token {} (expecting Text)", kind_of(word()));
  return std::string(take());
}

void Lines::end() {
  if (!word().empty()) throw Error("expected Newline, got {}", kind_of(word()));
  number += length_;
}

std::string Lines::rest() {
  std::string all;
  while (!word().empty()) all.append(all.empty() ? "" : " ").append(take());
  end();
  return all;
}

std::vector<std::string> Lines::list() {
  std::vector<std::string> names;
  while (!word().empty()) {
    if (kind_of(word()) != "Text")
      throw Error("unable to parse interface list - unexpected token '{}'", kind_of(word()));
    if (const auto name = take(); name != "none") names.emplace_back(name);
  }
  end();
  return names;
}

void Lines::skip_blanks() { words_.remove_prefix(std::min(words_.find_first_not_of(text::kBlanks), words_.size())); }

}  // namespace network
