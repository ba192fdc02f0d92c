// The settings that security keys need to know this site by.
#include "schema/update.hpp"
#include "server/api/config/access/access.hpp"
#include "tfa/config.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using tfa::tfa_config;
using tfa::WebauthnConfig;

// The digest is that of the settings as read_webauthn gave it, not that of the file.
struct UpdateWebauthn {
  std::optional<std::string> digest;
  Update<WebauthnConfig> changes;

  static constexpr auto fields() {
    return Fields{field<&UpdateWebauthn::digest>(kDigest), update<&UpdateWebauthn::changes>()};
  }
};

// Of the settings alone: the file changes with every login.
std::string digest_of(const WebauthnConfig& config) {
  // The canonical form makes equal settings give equal text, and so the same digest.
  return sys::sha256_hex(json::encode_canonical_json(to_value(config)));
}

std::optional<WebauthnConfig> read_webauthn(NoParameters, RpcEnvironment env) {
  auto config = tfa_config.read().value.webauthn;
  // Without settings there is nothing to guard, so the answer has no digest either.
  if (config) env.set_result_attribute("digest", digest_of(*config));
  return config;
}

void update_webauthn(UpdateWebauthn parameters, RpcEnvironment) {
  // No digest is given for the file. The one from the caller is compared inside the edit, with the
  // settings that are about to be changed.
  tfa_config.edit({}, [&](tfa::TfaConfig& config) {
    if (config.webauthn) {
      config::check_digest(parameters.digest, digest_of(*config.webauthn));
    } else {
      // The first update creates the settings, so it must bring both of these: there are no stored
      // values to fall back on. A given digest isn't looked at then.
      for (std::string_view name : {"rp", "id"})
        if (!parameters.changes.gives(name)) throw Error("missing property: '{}'", name);
      config.webauthn.emplace();
    }
    parameters.changes.apply(*config.webauthn);
  });
}

}  // namespace

static constexpr ApiMethod kRead =
    api_method<read_webauthn>({.description = "Get the TFA configuration.", .access = &anybody, .is_protected = true});
static constexpr ApiMethod kUpdate =
    api_method<update_webauthn>({.description = "Update the TFA configuration.", .is_protected = true});

static constexpr Router kWebauthn{.get = &kRead, .put = &kUpdate};
static constexpr auto kBranches = branches({{"webauthn", &kWebauthn}});

constinit const Router config_tfa = index_of<kBranches>;

}  // namespace api
