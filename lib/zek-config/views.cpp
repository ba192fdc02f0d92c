/*
 * Turns filter rules into text and back, and describes where the views are stored. A rule is split
 * at its first equals sign, its word looked up in a table, and its value checked in the way its
 * key asks for.
 */
#include "zek-config/views.hpp"

#include "schema/verify.hpp"
#include "zek-api-types/schemas.hpp"
#include "zek-config/remotes.hpp"

namespace zek_config {
namespace {

constexpr std::string_view kPrefix = "exact:";
// The order is that of FilterRule::Key: parse() casts the position to the enum and to_string()
// indexes with it, so "tag" at 3 must be Key::tag.
constexpr std::array<std::string_view, 5> kKeys{"resource-type", "resource-pool", "resource-id", "tag", "remote"};

constexpr auto kViews = section_config::section_config<ViewConfig>({{"view", "id"}});

}  // namespace

constinit const ViewsFile views_file{.path = "/etc/quorvex-fleet-console/views.cfg",
                                     .lock_path = "/etc/quorvex-fleet-console/.views.lock",
                                     .codec = config::sections<kViews>};

FilterRule FilterRule::parse(std::string_view text) {
  if (text.starts_with(kPrefix)) text.remove_prefix(kPrefix.size());
  // Later equals signs belong to the value: "tag=a=b" has the value "a=b", which the pattern then
  // judges.
  std::size_t equals = text.find('=');
  if (equals == text.npos) throw Error("invalid filter rule: {}", text);
  std::string_view word = text.substr(0, equals), value = text.substr(equals + 1);
  auto key = std::ranges::find(kKeys, word);
  if (key == kKeys.end()) throw Error("invalid type: {}", word);
  FilterRule rule{static_cast<Key>(key - kKeys.begin()), std::string(value)};
  if (rule.key == resource_type) {
    zek::parse_resource_type(value);
  } else if (rule.key == remote) {
    schema::check_string_constraints(Remote::kId, value);
  } else if (!(rule.key == resource_id ? zek::resource_id_pattern : schema::identifier_pattern).matches(value)) {
    throw Error("invalid {} value: {}", word, value);
  }
  return rule;
}

std::string FilterRule::to_string() const { return fmt::format("{}{}={}", kPrefix, kKeys[key], value); }

}  // namespace zek_config
