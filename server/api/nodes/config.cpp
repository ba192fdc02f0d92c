// The few settings of the host that the console runs on.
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

NodeConfig get_config(AtHost, RpcEnvironment env) {
  auto [config, digest] = zek_config::node_config.read();
  env.set_result_attribute("digest", digest);
  return config;
}

void update_config(UpdateNodeConfig parameters, RpcEnvironment) {
  zek_config::node_config.edit(parameters.digest, [&](NodeConfig& config) {
    parameters.changes.apply(config);
    if (parameters.changes.gives("ciphers-tls-1.3") || parameters.changes.gives("ciphers-tls-1.2"))
      server::try_api_ciphers({config.ciphers_tls_1_3, config.ciphers_tls_1_2});
  });
  refresh_apt_proxy_from_node_config();
}

constexpr ApiMethod kGet =
    api_method<get_config>({.description = "Get the node configuration", .access = &kMayAuditSystem});
constexpr ApiMethod kUpdate = api_method<update_config>(
    {.description = "Update the node configuration", .access = &kMayModifySystem, .is_protected = true});

}  // namespace

constinit const Router node_config{.get = &kGet, .put = &kUpdate};

}  // namespace api
