// The name servers of the host.
#include "access-control/privileges.hpp"
#include "schema/update.hpp"
#include "server/api/nodes/host.hpp"
#include "server/host/resolv_conf.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

using server::ResolvConf, server::ResolvConfProperty;

struct Dns : ResolvConf {
  std::string digest;

  static constexpr RecordOptions options{.description = "DNS configuration with digest."};
  static constexpr auto fields() { return Fields{ResolvConf::fields(), field<&Dns::digest>(kDigest)}; }
};

struct UpdateDns : ResolvConf {
  std::string node;
  std::optional<std::vector<ResolvConfProperty>> deleted;
  std::optional<std::string> digest;

  static constexpr RecordOptions options{.description = "Update DNS settings."};
  static constexpr auto fields() {
    return Fields{ResolvConf::fields(), field<&UpdateDns::node>(zek::kNode),
                  field<&UpdateDns::deleted>("List of properties to delete.").named("delete"),
                  field<&UpdateDns::digest>(kDigest)};
  }
};

Dns get_dns(AtHost, RpcEnvironment) {
  auto [settings, digest] = server::read_resolv_conf();
  return {std::move(settings), std::move(digest)};
}

void update_dns(UpdateDns parameters, RpcEnvironment) {
  server::update_dns(parameters, parameters.deleted.value_or(std::vector<ResolvConfProperty>()), parameters.digest);
}

constexpr Permission kMayAuditDns = privilege("system/network/dns", access_control::kSystemAudit);
constexpr Permission kMayModifyDns = privilege("system/network/dns", access_control::kSystemModify);

constexpr ApiMethod kGet = api_method<get_dns>({.description = "Read DNS settings.", .access = &kMayAuditDns});
constexpr ApiMethod kUpdate =
    api_method<update_dns>({.description = "Update DNS settings.", .access = &kMayModifyDns, .is_protected = true});

}  // namespace

constinit const Router node_dns{.get = &kGet, .put = &kUpdate};

}  // namespace api
