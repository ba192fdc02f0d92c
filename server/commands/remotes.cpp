/*
 * Implements the commands that list, add, remove, update and query remotes. Listing and the
 * version go through API methods found by path, while adding and removing call the API's functions
 * directly. Updating has no handler here: the API's function is wrapped with a parameter schema
 * that is adapted at compile time.
 */
#include "server/api/remotes/changes.hpp"
#include "server/commands/calls.hpp"
#include "server/commands/commands.hpp"

using namespace command_line;
using namespace router;
using namespace schema;

namespace commands {
namespace {

using zek_config::Remote;

Async<void> list(OutputParameters parameters, RpcEnvironment env) {
  const ApiMethod& method = api_method_at("GET remotes/remote");
  // Formats other than text go through show(); the text layout below is made by hand.
  if (get_output_format(parameters) != "text") co_return co_await show(method, JsonValue::object(), env, parameters);
  const auto remotes = from_value<std::vector<Remote>>(co_await call_method(method, JsonValue::object(), env));
  if (remotes.empty()) print_out("No remotes configured\n");
  for (const Remote& remote : remotes) {
    std::string text = fmt::format("Quorvex {} node {}:\n    auth id: {}\n    token: {}\n",
                                   remote.type == zek::RemoteType::vxq ? "VXQ" : "DQZ", remote.id,
                                   remote.authid.to_string(), remote.token);
    // One node is printed on the line of its label. With several, "nodes:" stands above an
    // indented list; with none, that heading stands alone.
    const bool single = remote.nodes.size() == 1;
    if (!single) text += "    nodes:\n";
    for (const auto& node : remote.nodes)
      text += fmt::format("{}{}\n", single ? "    node: " : "        ", to_value(node).get<std::string>());
    print_out(text);
  }
}

// With its token: none is made on the remote.
Async<void> add(Remote remote, RpcEnvironment env) { return api::add_remote({std::move(remote), {}}, std::move(env)); }

struct RemoveRemote : api::RemoteId {
  bool delete_token = true;

  static constexpr auto fields() {
    return Fields{RemoteId::fields(),
                  field<&RemoveRemote::delete_token>("If set to false, token deletion on the remote is skipped.",
                                                     BooleanSchema{.default_value = true})
                      .defaulted()};
  }
};

Async<void> remove(RemoveRemote parameters, RpcEnvironment env) {
  try {
    co_await api::remove_remote({parameters.id, parameters.delete_token}, std::move(env));
  } catch (const Error& error) {
    // The hint helps only where a token was to be deleted; without that, or with status 404, the
    // error goes on unchanged.
    if (!parameters.delete_token || error.status() == 404) throw;
    throw Error("{}; with --delete-token false the remote is removed here, and keeps the token", error.message());
  }
}

Async<void> show_version(api::RemoteId remote, RpcEnvironment env) {
  // Plain default options replace those that show() would take from the environment.
  return show(api_method_at("GET remotes/remote/{id}/version"), to_value(remote), std::move(env), {},
              TextTableOptions());
}

constexpr ApiMethod kList = api_method<list>({.description = "List all the remotes this instance is managing."});
constexpr ApiMethod kAdd = api_method<add>({.description = "Add a new remote."});
constexpr ApiMethod kRemove = api_method<remove>({.description = "Remove a remote."});
constexpr ApiMethod kVersion = api_method<show_version>({.description = "Show the version of a remote."});

// All that the API method takes, but for what deletes properties and for the digest of what an editor saw.
constexpr auto kChanges = [] {
  // Static, because the entry made below stores its address and is used after this lambda has
  // ended.
  static constexpr Schema kId{Remote::kId};
  // A copy, in which "id" takes the slot of "delete", so the number of entries stays the same.
  // This runs at compile time: were there no "delete", the build would fail.
  auto properties = Update<Remote>::kProperties;
  *std::ranges::find(properties, "delete", &SchemaPropertyEntry::name) = {"id", false, &kId};
  // "id" now stands where "delete" was, so the order by name has to be restored.
  std::ranges::sort(properties, {}, &SchemaPropertyEntry::name);
  return properties;
}();
constexpr Schema kUpdateParameters{ObjectSchema{.properties = kChanges}};
// The handler stays that of the API; just the schema pointer is exchanged, so that the command
// takes the parameters in kChanges.
constexpr ApiMethod kUpdate = [] {
  ApiMethod method = api_method<api::update_remote>({.description = "Update a remote."});
  method.parameters = &kUpdateParameters;
  return method;
}();

}  // namespace

CliCommandGroup remote_command_group() {
  return {{{"list", {&kList}},
           {"add", {&kAdd}},
           {"remove", {&kRemove, {"id"}}},
           {"update", {&kUpdate, {"id"}}},
           {"version", {&kVersion, {"id"}}}}};
}

}  // namespace commands
