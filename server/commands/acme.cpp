/*
 * Builds the command tree for ACME accounts, plugins and certificates. A handler's parameter
 * struct names the options in fields(), api_method<>() makes a method of the handler, and
 * build_acme_command_group() sorts the methods into groups. The usual handler looks up an API
 * method by verb and path and passes it to show(), which prints the result, or to run_task(),
 * which waits for the task it starts. Revoking starts its task without an API method, and the
 * completion functions read their choices directly.
 */
#include "server/commands/acme.hpp"

#include "acme/config.hpp"
#include "json/writer.hpp"
#include "server/commands/calls.hpp"
#include "server/host/certificate_tasks.hpp"
#include "sys/read.hpp"
#include "text/base64.hpp"

using namespace command_line;
using namespace router;
using namespace schema;

namespace commands {
namespace {

constexpr std::string_view kContact = "List of email addresses.";

struct AccountName {
  std::string name;

  static constexpr auto fields() { return Fields{field<&AccountName::name>(acme::kAccountName)}; }
};

// The base is OutputParameters, so the whole struct can be handed to show(), which takes just that
// part; the name goes separately, among the method's parameters.
struct ShowAccount : OutputParameters {
  std::string name;

  static constexpr auto fields() {
    return Fields{OutputParameters::fields(), field<&ShowAccount::name>(acme::kAccountName)};
  }
};

struct RegisterAccount : AccountName {
  std::string contact;
  std::optional<std::string> directory;

  static constexpr auto fields() {
    return Fields{AccountName::fields(), field<&RegisterAccount::contact>(kContact),
                  field<&RegisterAccount::directory>("The ACME Directory.")};
  }
};

struct UpdateAccount : AccountName {
  std::optional<std::string> contact;

  static constexpr auto fields() { return Fields{AccountName::fields(), field<&UpdateAccount::contact>(kContact)}; }
};

struct DeactivateAccount : AccountName {
  std::optional<bool> force;  // takes a value, and nothing is forced without it

  static constexpr auto fields() {
    constexpr BooleanSchema kForce{"Delete account data even if the server refuses to deactivate the account.", true};
    return Fields{AccountName::fields(), field<&DeactivateAccount::force>(kForce)};
  }
};

Async<void> list_accounts(OutputParameters parameters, RpcEnvironment env) {
  return show(api_method_at("GET config/acme/account"), JsonValue::object(), std::move(env), parameters);
}

Async<void> show_account(ShowAccount parameters, RpcEnvironment env) {
  TextTableOptions options = table_options_from_env();
  const CellRenderer as_json = [](const JsonValue& value, const JsonValue&) { return json::to_indented_text(value); };
  // The account column shows its value as indented JSON; the other three keep the default
  // rendering.
  options.columns = {{.name = "account", .renderer = as_json}, {"directory"}, {"location"}, {"tos"}};
  return show(api_method_at("GET config/acme/account/{name}"), {{"name", parameters.name}}, std::move(env), parameters,
              std::move(options));
}

Async<void> register_account(RegisterAccount parameters, RpcEnvironment env) {
  return register_acme_account(parameters.name, parameters.contact, parameters.directory, std::move(env));
}

// Field names double as the API's parameter names: to_value() yields the {name} of the path
// together with the contact.
Async<void> update_account(UpdateAccount parameters, RpcEnvironment env) {
  return run_task(api_method_at("PUT config/acme/account/{name}"), to_value(parameters), std::move(env));
}

Async<void> deactivate_account(DeactivateAccount parameters, RpcEnvironment env) {
  return run_task(api_method_at("DELETE config/acme/account/{name}"), to_value(parameters), std::move(env));
}

struct ShowPlugin : OutputParameters {
  std::string id;

  static constexpr auto fields() { return Fields{OutputParameters::fields(), field<&ShowPlugin::id>("Plugin ID")}; }
};

struct AddPlugin : acme::DnsPluginCore {
  // On the command line data names a file; add_plugin() overwrites it with the file's content
  // before the call.
  std::string type, data;

  static constexpr auto fields() {
    return Fields{DnsPluginCore::fields(), field<&AddPlugin::type>("The ACME challenge plugin type."),
                  field<&AddPlugin::data>("File containing the plugin data.")};
  }
};

Async<void> list_plugins(OutputParameters parameters, RpcEnvironment env) {
  return show(api_method_at("GET config/acme/plugins"), JsonValue::object(), std::move(env), parameters);
}

Async<void> show_plugin(ShowPlugin parameters, RpcEnvironment env) {
  return show(api_method_at("GET config/acme/plugins/{id}"), {{"id", parameters.id}}, std::move(env), parameters);
}

Async<void> add_plugin(AddPlugin parameters, RpcEnvironment env) {
  // Replaces the path by the content in base64: a file holding a=b is sent as YT1i. The capture by
  // reference holds because the coroutine keeps its parameters alive while it waits here.
  parameters.data = co_await async::blocking([&] { return text::to_base64(sys::read_named_file(parameters.data)); });
  co_await call_method(api_method_at("POST config/acme/plugins"), to_value(parameters), std::move(env));
}

struct OrderCertificate {
  bool force = false;

  static constexpr auto fields() {
    constexpr BooleanSchema kForce{"Force renewal even if the certificate does not expire soon.", false};
    return Fields{field<&OrderCertificate::force>(kForce).defaulted()};
  }
};

Async<void> order_certificate(OrderCertificate parameters, RpcEnvironment env) {
  // With force the expiry isn't looked at. Otherwise a certificate that isn't due ends the command
  // normally, with a message and no task.
  if (!parameters.force && !co_await async::blocking(server::is_certificate_due))
    co_return print_out("Certificate does not expire within the next 30 days, not renewing.\n");
  co_await run_task(api_method_at("PUT nodes/{node}/certificates/acme/certificate"),
                    {{"node", "localhost"}, {"force", parameters.force}}, std::move(env));
}

Async<void> revoke_certificate(NoParameters, RpcEnvironment env) {
  // The inner wait yields the id of the started task, the outer one waits for its end. A missing
  // auth id makes value() throw before a task is started.
  co_await wait_for_task(
      co_await async::blocking([=] { return server::start_certificate_revocation(env.auth_id().value()); }));
}

// The command groups below keep the addresses of these methods, so they must live as long as the
// program.
constexpr ApiMethod kListAccounts = api_method<list_accounts>({.description = "List ACME accounts."});
constexpr ApiMethod kRegister = api_method<register_account>({.description = "Register an ACME account."});
constexpr ApiMethod kDeactivate = api_method<deactivate_account>({.description = "Deactivate an ACME account."});
constexpr ApiMethod kInfo = api_method<show_account>({.description = "Show ACME account information."});
constexpr ApiMethod kUpdate = api_method<update_account>({.description = "Update an ACME Account."});
constexpr ApiMethod kListPlugins = api_method<list_plugins>({.description = "List ACME plugins."});
constexpr ApiMethod kConfig = api_method<show_plugin>({.description = "Show ACME plugin information."});
constexpr ApiMethod kAddPlugin = api_method<add_plugin>({.description = "Add ACME plugin configuration."});
constexpr ApiMethod kOrder = api_method<order_certificate>({.description = "Order a new ACME certificate."});
constexpr ApiMethod kRevoke = api_method<revoke_certificate>({.description = "Revoke ACME certificate."});

// The text passed first is ignored, so the full list comes back.
std::vector<std::string> account_names(std::string_view, const GivenParameters&) { return acme::list_acme_accounts(); }

std::vector<std::string> plugin_ids(std::string_view, const GivenParameters&) {
  std::vector<std::string> ids;
  for (const auto& [id, plugin] : acme::plugins_file.read().value) ids.push_back(id);
  return ids;
}

std::vector<std::string> plugin_types(std::string_view, const GivenParameters&) { return {"dns"}; }

// The choices depend on the type given on the same command line: with no type, or one other than
// dns, there is nothing to offer.
std::vector<std::string> dns_apis(std::string_view, const GivenParameters& given) {
  const auto type = given.find("type");
  if (type == given.end() || type->second != "dns") return {};
  std::vector<std::string> ids;
  for (const auto& [id, schema] : json::parse(sys::read_file(acme::kChallengeSchemaFile)).items()) ids.push_back(id);
  return ids;
}

}  // namespace

// An entry holds the method, then the names of its positional arguments in order, then the
// functions that complete arguments. Completion is left out for the name in `register` and the id
// in `add`, which are new.
CliCommandGroup build_acme_command_group() {
  const CliCommandGroup accounts{{{"list", {&kListAccounts}},
                                  {"register", {&kRegister, {"name", "contact"}}},
                                  {"deactivate", {&kDeactivate, {"name"}, {{"name", account_names}}}},
                                  {"info", {&kInfo, {"name"}, {{"name", account_names}}}},
                                  {"update", {&kUpdate, {"name", "contact"}, {{"name", account_names}}}}}};
  // These two need no handler here: the API's methods serve as commands directly. They are bound
  // as references because the entries store addresses, and a local copy would end with this
  // function.
  const ApiMethod &remove = api_method_at("DELETE config/acme/plugins/{id}"),
                  &set = api_method_at("PUT config/acme/plugins/{id}");
  const CliCommandGroup plugins{{{"list", {&kListPlugins}},
                                 {"config", {&kConfig, {"id"}, {{"id", plugin_ids}}}},
                                 {"add", {&kAddPlugin, {"type", "id"}, {{"type", plugin_types}, {"api", dns_apis}}}},
                                 {"remove", {&remove, {"id"}, {{"id", plugin_ids}}}},
                                 {"set", {&set, {"id"}, {{"id", plugin_ids}}}}}};
  const CliCommandGroup certificate{{{"order", {&kOrder}}, {"revoke", {&kRevoke}}}};
  return {{{"account", accounts}, {"plugin", plugins}, {"certificate", certificate}}};
}

}  // namespace commands
