// For which names the console's certificate is ordered, and with which account.
#include "acme/config.hpp"
#include "schema/update.hpp"
#include "server/api/config/config.hpp"
#include "server/api/nodes/host.hpp"

using namespace router;
using namespace schema;
using acme::AcmeCertificateConfig;

namespace api {
namespace {

struct UpdateSettings {
  std::optional<std::string> digest;
  Update<AcmeCertificateConfig> changes;

  static constexpr auto fields() {
    return Fields{field<&UpdateSettings::digest>(kDigest), update<&UpdateSettings::changes>()};
  }
};

AcmeCertificateConfig get_settings(NoParameters, RpcEnvironment env) {
  auto [settings, digest] = acme::certificate_config.read();
  // Settings and digest stem from one read. A client that returns the digest with its update is
  // thereby held to the state it has seen.
  env.set_result_attribute("digest", digest);
  return settings;
}

void update_settings(UpdateSettings parameters, RpcEnvironment) {
  // The changes are applied to the settings as they are at the time of the edit, not to those that
  // the client read earlier, so members that the request leaves out keep their current value.
  // Without a digest, a change made in between goes unnoticed.
  acme::certificate_config.edit(parameters.digest,
                                [&](AcmeCertificateConfig& settings) { parameters.changes.apply(settings); });
}

}  // namespace

static constexpr ApiMethod kGet = api_method<get_settings>(
    {.description = "Get the node configuration", .access = &kMayAuditSystem, .is_protected = true});
static constexpr ApiMethod kUpdate = api_method<update_settings>(
    {.description = "Update the node configuration", .access = &kMayModifySystem, .is_protected = true});

constinit const Router certificate_settings{.get = &kGet, .put = &kUpdate};

}  // namespace api
