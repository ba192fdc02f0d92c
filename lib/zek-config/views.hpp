// Views: named selections of resources, each with the layout of its dashboard.
#pragma once
#include "config/config_file.hpp"
#include "schema/update.hpp"
#include "zek-api-types/enumerations.hpp"

namespace zek_config {

// "exact:tag=production". The prefix may be left out when it is read.
struct FilterRule {
  // The numbers are positions in the table of words in views.cpp, so a new key goes into both at
  // the same place, and parse() needs a check for its value.
  enum Key { resource_type, resource_pool, resource_id, tag, remote };
  Key key;
  std::string value;

  static FilterRule parse(std::string_view text);
  std::string to_string() const;

  // The format check runs parse() and drops its result, so a schema refuses just what parse()
  // refuses, with the same message.
  static constexpr auto text_form() {
    return schema::StringSchema{
        .description = "Filter rule for resources.",
        .format = schema::VerifyFn([](std::string_view text) { FilterRule::parse(text); }),
        .type_text =
            "[exact:]resource-type=<storage|qemu|lxc|network|datastore|node>|[exact:]resource-pool=<pool-name>|"
            "[exact:]tag=<tag-name>|[exact:]remote=<remote-name>|[exact:]resource-id=<resource-id>"};
  }
};

struct ViewConfig {
  std::string id;
  // Unset is kept apart from an explicit false.
  std::optional<bool> include_all;
  std::vector<FilterRule> include, exclude;
  std::string layout;  // JSON, as the client gave it; empty where the view has none

  static constexpr schema::StringSchema kId{
      .description = "View name.", .min_length = 2, .max_length = 32, .format = &schema::identifier_pattern};

  static constexpr schema::RecordOptions options{.description = "View definition"};
  static constexpr auto fields() {
    using namespace schema;
    // The id alone is fixed and has no text for its deletion. The lists and the layout are
    // defaulted and left out when empty, since for them empty and absent mean the same.
    return Fields{
        field<&ViewConfig::id>(kId).fixed(),
        field<&ViewConfig::include_all>("Include all resources by default.").when_deleted("Delete include-all flag"),
        field<&ViewConfig::include>("List of filter rules.")
            .defaulted()
            .unless_empty()
            .when_deleted("Delete the include filters."),
        field<&ViewConfig::exclude>("List of filter rules.")
            .defaulted()
            .unless_empty()
            .when_deleted("Delete the exclude filters."),
        field<&ViewConfig::layout>("The configured layout, encoded as json")
            .defaulted()
            .unless_empty()
            .when_deleted("Delete the layout.")};
  }
};

using Views = section_config::SectionConfigData<ViewConfig>;
using ViewsFile = config::ConfigFile<Views>;
// Constant-initialised in views.cpp, so it is ready before any dynamic initialiser runs.
extern const ViewsFile views_file;

}  // namespace zek_config
