// The ways in which names are proved to an authority.
#include "acme/config.hpp"
#include "schema/update.hpp"
#include "server/api/config/acme/acme.hpp"
#include "server/api/nodes/host.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;
using acme::DnsPlugin, acme::DnsPluginCore, acme::Plugins, acme::plugins_file;

namespace api {
namespace {

constexpr std::string_view kData = "DNS plugin data (base64 encoded with padding).";

struct PluginId {
  std::string id;

  static constexpr auto fields() { return Fields{field<&PluginId::id>(acme::kPluginId)}; }
};

// Of any kind of plugin.
struct PluginConfig {
  // Type is plain text because standalone plugins are shown with this record too. For those the
  // optional members below stay unset.
  std::string plugin, type;
  std::optional<std::string> api, data;
  std::optional<std::uint32_t> validation_delay;
  std::optional<bool> disable;

  static constexpr RecordOptions options{.description =
                                             "ACME plugin config. The API's format is inherited from VXQ/KZR:"};
  static constexpr auto fields() {
    return Fields{field<&PluginConfig::plugin>("Plugin ID."),
                  field<&PluginConfig::type>("Plugin type."),
                  field<&PluginConfig::api>("DNS Api name."),
                  field<&PluginConfig::data>("Plugin configuration data."),
                  field<&PluginConfig::validation_delay>(acme::kDelayDescription),
                  field<&PluginConfig::disable>("Flag to disable the config.")};
  }
};

// The type is only checked, not stored: add_plugin accepts "dns" alone and keeps the core members
// and the data.
struct AddPlugin : DnsPluginCore {
  std::string type;
  Base64 data;

  static constexpr auto fields() {
    return Fields{DnsPluginCore::fields(), field<&AddPlugin::type>("The ACME challenge plugin type."),
                  field<&AddPlugin::data>(kData).secret()};
  }
};

struct UpdatePlugin : PluginId {
  std::optional<std::string> digest;
  // Kept apart from the changes, since the data has to be encoded anew before it is stored.
  std::optional<Base64> data;
  Update<DnsPluginCore> changes;

  static constexpr auto fields() {
    return Fields{PluginId::fields(), field<&UpdatePlugin::digest>(kDigest), field<&UpdatePlugin::data>(kData).secret(),
                  update<&UpdatePlugin::changes>()};
  }
};

// Turns the decoded bytes of the parameter into the URL-safe base64 that is stored. The data is
// later shown as decoded text, so bytes that can't be UTF-8, such as 0xff, are refused here.
std::string encode(const Base64& data) {
  if (!text::is_utf8(data.bytes)) throw Error("data must be valid UTF-8");
  return text::to_base64_url(data.bytes);
}

// What can't be decoded is shown as it is stored.
std::string readable_data(const DnsPlugin& plugin) try { return plugin.decoded_data(); } catch (const Error&) {
  return plugin.data;
}

PluginConfig shown(const acme::Plugin& plugin) {
  if (const auto* standalone = std::get_if<acme::StandalonePlugin>(&plugin))
    return {.plugin = standalone->id, .type = "standalone"};
  // What isn't standalone has to be a DNS plugin; std::get throws for anything else, so a further
  // kind of plugin needs its own branch above.
  const auto& dns = std::get<DnsPlugin>(plugin);
  // The values go by position and must follow the order of members in PluginConfig. Exchanging api
  // and data would still compile, as both are text.
  return {dns.id, "dns", dns.api, readable_data(dns), dns.validation_delay, dns.disable};
}

// The reference points into plugins and must not outlive them: get_plugin copies what it needs
// through shown, and update_plugin uses it only within the edit. An unknown id ends the request
// with 404.
template <class P>
auto& existing_plugin(P& plugins, const std::string& id) {
  auto* plugin = plugins.find(id);
  if (!plugin) throw Error::http(404, "no such plugin");
  return *plugin;
}

std::vector<PluginConfig> list_plugins(NoParameters, RpcEnvironment env) {
  auto [plugins, digest] = plugins_file.read();
  std::vector<PluginConfig> list;
  for (const auto& [id, plugin] : plugins) list.push_back(shown(plugin));
  // Comes from the same read as the list, so that a client can send it back with an update and
  // have it refused if the plugins have changed since.
  env.set_result_attribute("digest", digest);
  return list;
}

PluginConfig get_plugin(PluginId parameters, RpcEnvironment env) {
  auto [plugins, digest] = plugins_file.read();
  // The digest belongs to all plugins together, not to the one asked for. A change to another
  // plugin makes it stale as well.
  env.set_result_attribute("digest", digest);
  return shown(existing_plugin(plugins, parameters.id));
}

void add_plugin(AddPlugin parameters, RpcEnvironment) {
  if (parameters.type != "dns")
    throw ParameterError("type", fmt::format("invalid ACME plugin type: {}", text::quoted(parameters.type)));
  // Only the DnsPluginCore part of the parameters is taken over, which leaves out the type.
  // Encoding before the edit lets bad data fail before the plugins are read for changing.
  const DnsPlugin plugin{parameters, encode(parameters.data)};
  // The search for a duplicate stands inside the callback, so that it looks at the same plugins
  // that the new one is then added to. Done before the edit, it could miss one added in between.
  plugins_file.edit({}, [&](Plugins& plugins) {
    if (plugins.find(plugin.id))
      throw ParameterError("id", fmt::format("ACME plugin ID {} already exists", text::quoted(plugin.id)));
    plugins.insert(plugin.id, plugin);
  });
}

void update_plugin(UpdatePlugin parameters, RpcEnvironment) {
  // Absent data stays absent and leaves the stored data alone, whereas given data replaces it even
  // when it is empty.
  const auto data = parameters.data.transform(encode);
  plugins_file.edit(parameters.digest, [&](Plugins& plugins) {
    auto* plugin = std::get_if<DnsPlugin>(&existing_plugin(plugins, parameters.id));
    // An unknown id has already ended in 404 within existing_plugin, so null means that the plugin
    // exists but is of the other kind.
    if (!plugin) throw Error("cannot update plugin of type \"standalone\"");
    parameters.changes.apply(*plugin);
    if (data) plugin->data = *data;
  });
}

void delete_plugin(PluginId parameters, RpcEnvironment) {
  // Unlike update_plugin, this doesn't ask for the kind of plugin, only whether there was one to
  // remove. A second removal of the same id therefore gives 404.
  plugins_file.edit({}, [&](Plugins& plugins) {
    if (!plugins.remove(parameters.id)) throw Error::http(404, "no such plugin");
  });
}

}  // namespace

// Even listing needs the permission to modify, not just to audit: the answer carries the plugins'
// data in decoded form.
static constexpr ApiMethod kList = api_method<list_plugins>(
    {.description = "List ACME challenge plugins.", .access = &kMayModifyCertificates, .is_protected = true});
static constexpr ApiMethod kAdd = api_method<add_plugin>(
    {.description = "Add ACME plugin configuration.", .access = &kMayModifyCertificates, .is_protected = true});
static constexpr ApiMethod kGet = api_method<get_plugin>(
    {.description = "List ACME challenge plugins.", .access = &kMayModifyCertificates, .is_protected = true});
static constexpr ApiMethod kUpdate = api_method<update_plugin>(
    {.description = "Update an ACME plugin configuration.", .access = &kMayModifyCertificates, .is_protected = true});
static constexpr ApiMethod kDelete = api_method<delete_plugin>(
    {.description = "Delete an ACME plugin configuration.", .access = &kMayModifyCertificates, .is_protected = true});

static constexpr Router kPlugin{.get = &kGet, .put = &kUpdate, .del = &kDelete};
// The path element after the branch becomes the parameter "id". The name must agree with the
// member of PluginId, from which UpdatePlugin inherits it.
constinit const Router acme_plugins{.get = &kList, .post = &kAdd, .match_all = {"id", &kPlugin}};

}  // namespace api
