/*
 * Assembles the command tree of zek-admin from the groups for ACME and remotes and two commands
 * defined here, which print the system report and the package versions. Both get their data from
 * API methods, called for this host: the report is printed as it comes, the versions go through a
 * table layout.
 */
#include "server/commands/commands.hpp"

#include "server/api/nodes/host.hpp"
#include "server/commands/acme.hpp"
#include "server/commands/calls.hpp"

using namespace command_line;
using namespace router;
using namespace schema;

namespace commands {
namespace {

const JsonValue kThisHost{{"node", "localhost"}};

Async<void> report(NoParameters, RpcEnvironment env) {
  const JsonValue text = co_await call_method(api_method_at("GET nodes/{node}/report"), kThisHost, std::move(env));
  // The report is a single string and is printed raw, so quotes and line breaks stay unescaped.
  print_out(text.get_ref<const std::string&>());
}

struct ListVersions : OutputParameters {
  bool verbose = false;

  static constexpr auto fields() {
    return Fields{OutputParameters::fields(),
                  field<&ListVersions::verbose>(
                      "Output verbose package information. It is ignored if output-format is specified.",
                      BooleanSchema{.default_value = false})
                      .defaulted()};
  }
};

// The second package is the console itself, the first one only brings it.
Async<void> list_versions(ListVersions parameters, RpcEnvironment env) {
  const ApiMethod& method = api_method_at("GET nodes/{node}/apt/versions");
  JsonValue packages = co_await call_method(method, kThisHost, std::move(env));
  // at() throws if fewer than two packages come back. The one kept is wrapped in an array again,
  // because the schema used for printing describes a list.
  if (!parameters.verbose) packages = JsonValue::array({packages.at(1)});
  TextTableOptions options = table_options_from_env();
  options.columns = {{"Package"}, {"Version"}, {"ExtraInfo", "Extra Info"}};
  // Sets an empty list of sort keys, which differs from leaving it unset: no column is named to
  // sort by.
  options.sort_keys.emplace();
  options.no_border = true;
  format_and_print_result(packages, *method.returns, get_output_format(parameters), options);
}

constexpr ApiMethod kReport = api_method<report>({.description = "Generate the system report."});
constexpr ApiMethod kVersions =
    api_method<list_versions>({.description = "List package versions for important Quorvex Fleet Console packages."});

}  // namespace

CliCommandGroup admin_command_tree() {
  return {{{"acme", build_acme_command_group()},
           {"remote", remote_command_group()},
           {"report", {&kReport}},
           {"versions", {&kVersions}}}};
}

}  // namespace commands
