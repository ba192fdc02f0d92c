// The few settings of the host that the console runs on.
#include "access-control/user_info.hpp"
#include "config/change.hpp"
#include "schema/update.hpp"
#include "server/api/nodes/host.hpp"
#include "server/host/api_certificate.hpp"
#include "zek-config/node_config.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using zek_config::NodeConfig;

struct UpdateNodeConfig : AtHost {
  std::optional<std::string> digest;
  Update<NodeConfig> changes;

  static constexpr auto fields() {
    return Fields{AtHost::fields(), field<&UpdateNodeConfig::digest>(kDigest), update<&UpdateNodeConfig::changes>()};
  }
};

// As it is shown to those who may not change it.
std::string proxy_without_password(const NodeConfig& config) {
  std::string url = config.proxy_url.value_or("");
  const auto credentials = config.http_proxy().and_then([](const auto& proxy) { return proxy.credentials; });
  const std::size_t colon = credentials ? credentials->find(':') : url.npos;
  if (colon != url.npos) url.replace(url.find(*credentials) + colon + 1, credentials->size() - colon - 1, "***");
  return url;
}

NodeConfig get_config(AtHost, RpcEnvironment env) {
  auto [config, digest] = zek_config::node_config.read();
  env.set_result_attribute("digest", digest);
  const auto users = access_control::CachedUserInfo::load();
  if (config.proxy_url && !users->holds(access_control::caller_of(env), "system", access_control::kSystemModify))
    config.proxy_url = proxy_without_password(config);
  return config;
}

// APT has the proxy before the file does, as it may refuse it; and the old one again if the file can't be written.
void update_config(UpdateNodeConfig parameters, RpcEnvironment) {
  config::Change change;
  NodeConfig& config = change.edit(zek_config::node_config, parameters.digest);
  const NodeConfig before = config;
  parameters.changes.apply(config);
  if (config.proxy_url == proxy_without_password(before)) config.proxy_url = before.proxy_url;
  if (parameters.changes.gives("ciphers-tls-1.3") || parameters.changes.gives("ciphers-tls-1.2"))
    server::try_api_ciphers({config.ciphers_tls_1_3, config.ciphers_tls_1_2});
  set_apt_proxy(config);
  try {
    change.commit();
  } catch (...) {
    set_apt_proxy(before);
    throw;
  }
}

constexpr ApiMethod kGet =
    api_method<get_config>({.description = "Get the node configuration", .access = &kMayAuditSystem});
constexpr ApiMethod kUpdate = api_method<update_config>(
    {.description = "Update the node configuration", .access = &kMayModifySystem, .is_protected = true});

}  // namespace

constinit const Router node_config{.get = &kGet, .put = &kUpdate};

}  // namespace api
