// Views: named selections of resources, each with the layout of its dashboard.
#pragma once
#include "config/config_file.hpp"
#include "schema/update.hpp"
#include "zek-api-types/enumerations.hpp"

namespace zek_config {

// "exact:tag=production". The prefix may be left out when it is read.
struct FilterRule {
  enum Key { resource_type, resource_pool, resource_id, tag, remote };
  Key key;
  std::string value;

  static FilterRule parse(std::string_view text);
  std::string to_string() const;
};

struct ViewConfig {
  std::string id;
  std::optional<bool> include_all;
  std::vector<FilterRule> include, exclude;
  std::string layout;  // JSON, as the client gave it; empty where the view has none
};

using Views = section_config::SectionConfigData<ViewConfig>;
using ViewsFile = config::ConfigFile<Views>;
extern const ViewsFile views_file;

}  // namespace zek_config

template <>
struct schema::describe<zek_config::FilterRule> {
  static constexpr StringSchema text{
      .description = "Filter rule for resources.",
      .format = VerifyFn([](std::string_view text) { zek_config::FilterRule::parse(text); }),
      .type_text =
          "[exact:]resource-type=<storage|qemu|lxc|network|datastore|node>|[exact:]resource-pool=<pool-name>|"
          "[exact:]tag=<tag-name>|[exact:]remote=<remote-name>|[exact:]resource-id=<resource-id>"};
};

template <>
struct schema::describe<zek_config::ViewConfig> {
  using ViewConfig = zek_config::ViewConfig;
  static constexpr StringSchema kId{
      .description = "View name.", .min_length = 2, .max_length = 32, .format = &identifier_pattern};
  static constexpr Fields fields{field<&ViewConfig::id>("id", "", kId).fixed(),
                                 field<&ViewConfig::include_all>("include-all", "Include all resources by default.")
                                     .when_deleted("Delete include-all flag"),
                                 field<&ViewConfig::include>("include", "List of filter rules.")
                                     .defaulted()
                                     .unless_empty()
                                     .when_deleted("Delete the include filters."),
                                 field<&ViewConfig::exclude>("exclude", "List of filter rules.")
                                     .defaulted()
                                     .unless_empty()
                                     .when_deleted("Delete the exclude filters."),
                                 field<&ViewConfig::layout>("layout", "The configured layout, encoded as json")
                                     .defaulted()
                                     .unless_empty()
                                     .when_deleted("Delete the layout.")};
  static constexpr Record record{"ViewConfig", "View definition", fields};
};
