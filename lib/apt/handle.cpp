/*
 * Parses handles of standard repositories and turns Debian release names into enum values and
 * back. A handle is split once, in parse(), which stores the length of the product part; later
 * queries just slice the text.
 */
#include "apt/handle.hpp"

#include <algorithm>

#include "text/error.hpp"
#include "text/regex.hpp"
#include "text/utf8.hpp"

namespace apt {

constinit const text::Regex handle_pattern{"^[a-z][a-z0-9]*(-[a-z0-9]+)*$"};

constexpr std::string_view kComponents[]{"no-subscription", "enterprise", "staging", "test", "main"};
constexpr std::string_view kProducts[]{"debian",        "dqz-client",      "ceph-squid",
                                       "ceph-tentacle", "debian-security", "debian-backports"};
// Must keep the order of DebianCodename: a position in this array is cast to the enum, and back in
// name_of().
constexpr std::string_view kCodenames[]{"lenny",    "squeeze",  "wheezy", "jessie", "stretch", "buster",
                                        "bullseye", "bookworm", "trixie", "forky",  "duke"};

APTRepoHandle APTRepoHandle::parse(std::string_view name) {
  const std::string text = text::to_lower(name);
  if (!handle_pattern.matches(text)) throw Error("quorvex-apt error - invalid APT repository handle: '{}'", text);
  APTRepoHandle handle;
  handle.text_ = text;
  for (std::string_view component : kComponents) {
    // Equality is tested first, so that below the text is longer than the component and the index
    // stays in range. "ceph-squid-test" has its dash at 15 - 4 - 1 = 10, the product's length.
    // Without a match the whole text counts as component, and is_known() is false.
    if (text == component) break;
    if (text.ends_with(component) && text[text.size() - component.size() - 1] == '-') {
      handle.product_size_ = text.size() - component.size() - 1;
      break;
    }
  }
  return handle;
}

bool APTRepoHandle::is_known() const {
  return std::ranges::count(kComponents, component()) &&
         (product().empty() || std::ranges::count(kProducts, product()));
}

DebianCodename parse_debian_codename(std::string_view text) {
  const auto found = std::ranges::find(kCodenames, text::to_lower(text));
  if (found == std::end(kCodenames)) throw Error("unknown Debian code name '{}'", text);
  return static_cast<DebianCodename>(found - std::begin(kCodenames));
}

std::string_view name_of(DebianCodename codename) { return kCodenames[static_cast<std::size_t>(codename)]; }

}  // namespace apt
