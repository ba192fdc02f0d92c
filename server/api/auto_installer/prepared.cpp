// The configurations that answers are made from.
#include <re2/re2.h>

#include "installer/rendering.hpp"
#include "schema/secret.hpp"
#include "server/api/auto_installer/auto_installer.hpp"
#include "server/api/auto_installer/tokens.hpp"
#include "sys/password.hpp"
#include "sys/random.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;
using access_control::NewSecret;
using installer::PreparedConfig;
using installer::StoredConfig;
using zek_config::prepared_configs_file;
using zek_config::PreparedConfigs;

namespace api {
namespace {

constexpr StringSchema kRootPassword{
    .description = "Root Password.", .min_length = 8, .max_length = 64, .format = &single_line_pattern};

struct ConfigId {
  std::string id;

  static constexpr auto fields() { return Fields{field<&ConfigId::id>(PreparedConfig::kId)}; }
};
struct CreateConfig : PreparedConfig {
  std::optional<Secret> root_password;

  static constexpr auto fields() {
    return Fields{PreparedConfig::fields(), field<&CreateConfig::root_password>(kRootPassword)};
  }
};

struct UpdateConfig : ConfigId {
  std::optional<std::string> digest;
  std::optional<Secret> root_password;
  Update<PreparedConfig> changes;

  static constexpr auto fields() {
    return Fields{ConfigId::fields(), field<&UpdateConfig::digest>(kDigest),
                  field<&UpdateConfig::root_password>(kRootPassword), update<&UpdateConfig::changes>()};
  }
};

struct SavedConfig {
  PreparedConfig config;
  std::optional<NewAnswerToken> token;  // where one was made for it

  static constexpr RecordOptions options{.description = "Result when creating a new installation configuration."};
  static constexpr auto fields() {
    return Fields{field<&SavedConfig::config>(), field<&SavedConfig::token>().null_when_unset()};
  }
};

// As clients may see it.
PreparedConfig shown(PreparedConfig config) {
  config.root_password_hashed.reset();
  return config;
}

// What a configuration needs hashed, which is done before any file is locked.
struct Hashed {
  std::optional<std::string> root_password;
  std::optional<NewSecret> token;  // of its own, where it has no other
};
Async<Hashed> hash_secrets(std::optional<Secret> root_password, bool needs_token) {
  if (!root_password && !needs_token) co_return Hashed();
  co_return co_await async::checking_password([=] {
    Hashed hashed;
    if (root_password) hashed.root_password = sys::hash_password_yescrypt(root_password->reveal());
    if (needs_token) hashed.token = NewSecret::generate();
    return hashed;
  });
}

void check_udev_keys(const installer::Texts& filter) {
  for (const auto& [key, _] : filter)
    if (!zek::udev_filter_key_pattern.matches(key)) throw Error::http(400, "invalid udev filter key: '{}'", key);
}

void refuse_second_default(const PreparedConfigs& configs, const std::string& id) {
  for (const auto& [other, config] : configs)
    if (config.is_default && other != id)
      throw Error::http(409, "configuration '{}' is already the default answer", other);
}

// Only the members that a call changes: others may have been written into the file by hand.
void check(const PreparedConfig& config, const auto& is_changed) {
  if ((is_changed("is-default") || is_changed("target-filter")) && !config.is_default && config.target_filter.empty())
    throw Error::http(400,
                      "non-default answer requires at least one target-filter entry, otherwise it can never match");
  if (is_changed("target-filter"))
    for (const auto& [pointer, _] : config.target_filter)  // the file could not give all of them back as they are
      if (pointer.find_first_of(",=\"") != pointer.npos || text::trim(pointer) != pointer)
        throw Error::http(400, "invalid target filter key: '{}'", pointer);
  if (is_changed("netdev-filter")) check_udev_keys(config.netdev_filter);
  if (is_changed("disk-filter")) check_udev_keys(config.disk_filter);
  if (is_changed("template-counters")) installer::check_counters(config.template_counters);
}

// Tokens have fewer characters in their ids than configurations may have.
std::string new_token_id(std::string config) {
  static constexpr text::Regex kOthers(R"(^[.-]|[^A-Za-z0-9._-]+)");
  re2::RE2::GlobalReplace(&config, kOthers.compiled(), "_");
  return fmt::format("{:.55}-{}", config, sys::random_uuid().substr(0, 8));
}

SavedConfig save(config::Change& change, StoredConfig config, const Hashed& hashed, const RpcEnvironment& env) {
  if (hashed.root_password) config.root_password_hashed = hashed.root_password;
  if (hashed.token) config.authorized_tokens = {new_token_id(config.id)};
  change.edit(prepared_configs_file).insert(config.id, config);
  SavedConfig saved{shown(config), {}};
  if (hashed.token)
    saved.token = issue_answer_token(change,
                                     {.id = config.authorized_tokens[0],
                                      .created_by = {},
                                      .comment = "Automatically generated.",
                                      .enabled = true,
                                      .expire_at = {}},
                                     *hashed.token, env);
  change.commit();
  return saved;
}

std::vector<PreparedConfig> list_configs(NoParameters, RpcEnvironment env) {
  auto [configs, digest] = prepared_configs_file.read();
  env.set_result_attribute("digest", digest);
  std::vector<PreparedConfig> list;
  for (const auto& [_, config] : configs) list.push_back(shown(config));
  return list;
}

StoredConfig& existing_config(PreparedConfigs& configs, const std::string& id) {
  StoredConfig* config = configs.find(id);
  if (!config) throw Error::http(404, "no such prepared answer configuration: {}", id);
  return *config;
}

PreparedConfig get_config(ConfigId at, RpcEnvironment) {
  PreparedConfigs configs = prepared_configs_file.read().value;
  return shown(existing_config(configs, at.id));
}

SavedConfig add_config(const CreateConfig& given, const Hashed& hashed, const RpcEnvironment& env) {
  config::Change change;
  const PreparedConfigs& configs = change.edit(prepared_configs_file);
  if (configs.find(given.id)) throw Error::http(409, "configuration with ID {} already exists", given.id);
  if (given.is_default) refuse_second_default(configs, given.id);
  check(given, [](std::string_view) { return true; });
  return save(change, {given}, hashed, env);
}

Async<SavedConfig> create_config(CreateConfig given, RpcEnvironment env) {
  if (given.id.starts_with('.')) throw Error::http(400, "the ID '{}' begins with a dot", given.id);  // no path has it
  if (!given.root_password && !given.root_password_hashed)
    throw Error::http(400, "either `root-password` or `root-password-hashed` must be set");
  const Hashed hashed = co_await hash_secrets(given.root_password, given.authorized_tokens.empty());
  co_return co_await async::blocking([=] { return add_config(given, hashed, env); });
}

SavedConfig change_config(const UpdateConfig& given, const Hashed& hashed, const RpcEnvironment& env) {
  config::Change change;
  PreparedConfigs& configs = change.edit(prepared_configs_file, given.digest);
  if (given.changes.gives("is-default") && given.changes.at("is-default") == true)
    refuse_second_default(configs, given.id);
  StoredConfig config = existing_config(configs, given.id);
  given.changes.apply(config);
  check(config, [&](std::string_view name) { return given.changes.gives(name) || given.changes.deletes(name); });
  return save(change, std::move(config), hashed, env);
}

Async<SavedConfig> update_config(UpdateConfig given, RpcEnvironment env) {
  const bool needs_token = given.changes.gives("authorized-tokens") && given.changes.at("authorized-tokens").empty();
  const Hashed hashed = co_await hash_secrets(given.root_password, needs_token);
  co_return co_await async::blocking([=] { return change_config(given, hashed, env); });
}

void delete_config(ConfigId at, RpcEnvironment) {
  prepared_configs_file.edit({}, [&](PreparedConfigs& configs) {
    if (!configs.remove(at.id)) throw Error::http(404, "no such entry '{}'", at.id);
  });
}

}  // namespace

static constexpr ApiMethod kList = api_method<list_configs>(
    {.description = "Get all prepared auto-installer answer configurations.", .access = &kMayReadInstallations});
static constexpr ApiMethod kCreate = api_method<create_config>(
    {.description = "Creates a new prepared answer file.", .access = &kMayChangeInstallations});
static constexpr ApiMethod kGet = api_method<get_config>(
    {.description = "Retrieves a prepared auto-installer answer configuration.", .access = &kMayReadInstallations});
static constexpr ApiMethod kUpdate = api_method<update_config>(
    {.description = "Updates a prepared auto-installer answer configuration.", .access = &kMayChangeInstallations});
static constexpr ApiMethod kDelete = api_method<delete_config>(
    {.description = "Deletes a prepared auto-installer answer configuration.", .access = &kMayChangeInstallations});

static constexpr Router kConfig{.get = &kGet, .put = &kUpdate, .del = &kDelete};
constinit const Router prepared_configs{.get = &kList, .post = &kCreate, .match_all = {"id", &kConfig}};

}  // namespace api
