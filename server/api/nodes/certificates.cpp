// The certificate that the console serves with: uploaded, signed by an authority or by itself.
#include "access-control/user_info.hpp"
#include "schema/secret.hpp"
#include "server/api/nodes/host.hpp"
#include "server/host/api_certificate.hpp"
#include "server/host/certificate_tasks.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

constexpr BooleanSchema kForce{"Force replacement of existing files.", false};
constexpr BooleanSchema kRestart{"UI compatibility parameter, ignored", false};

struct Upload : AtHost {
  std::string certificates;
  std::optional<Secret> key;
  bool force = false, restart = false;

  static constexpr auto fields() {
    return Fields{AtHost::fields(), field<&Upload::certificates>("PEM encoded certificate (chain)."),
                  field<&Upload::key>("PEM encoded private key."), field<&Upload::force>(kForce).defaulted(),
                  field<&Upload::restart>(kRestart).defaulted()};
  }
};

struct Remove : AtHost {
  bool restart = false;

  static constexpr auto fields() { return Fields{AtHost::fields(), field<&Remove::restart>(kRestart).defaulted()}; }
};

struct Order : AtHost {
  bool force = false;

  static constexpr auto fields() { return Fields{AtHost::fields(), field<&Order::force>(kForce).defaulted()}; }
};

std::vector<keys::CertificateInfo> get_info(AtHost, RpcEnvironment) { return {server::read_certificate_info()}; }

Async<std::vector<keys::CertificateInfo>> upload(Upload parameters, RpcEnvironment) {
  std::optional<std::string> key;
  if (parameters.key) key = parameters.key->reveal();
  co_await server::install_certificate(parameters.certificates, std::move(key));
  co_return std::vector{co_await async::blocking(server::read_certificate_info)};
}

Async<void> remove(Remove, RpcEnvironment) { return server::remove_certificate(); }

identity::Upid order(Order, RpcEnvironment env) {
  return server::start_certificate_order(server::kNewCertificate, access_control::caller_of(env).to_string());
}

identity::Upid renew(Order parameters, RpcEnvironment env) {
  if (!server::is_certificate_due() && !parameters.force)
    throw Error("Certificate does not expire within the next 30 days and 'force' is not set.");
  return server::start_certificate_order(server::kRenewedCertificate, access_control::caller_of(env).to_string());
}

constexpr ApiMethod kInfo = api_method<get_info>({.description = "Get certificate info.", .access = &anybody});
constexpr ApiMethod kUpload = api_method<upload>(
    {.description = "Upload a custom certificate.", .access = &kMayModifyCertificates, .is_protected = true});
constexpr ApiMethod kRemove =
    api_method<remove>({.description = "Delete the current certificate and regenerate a self signed one.",
                        .access = &kMayModifyCertificates,
                        .is_protected = true});
constexpr ApiMethod kOrder = api_method<order>(
    {.description = "Order a new ACME certificate.", .access = &kMayModifyCertificates, .is_protected = true});
constexpr ApiMethod kRenew = api_method<renew>(
    {.description = "Renew the current ACME certificate if it expires within 30 days (or always if the `force`\n"
                    "parameter is set).",
     .access = &kMayModifyCertificates,
     .is_protected = true});

constexpr Router kCustom{.post = &kUpload, .del = &kRemove}, kCertificate{.put = &kRenew, .post = &kOrder};
constexpr auto kOrdered = branches({{"certificate", &kCertificate}});
constexpr auto kBranches = branches({{"acme", &index_of<kOrdered>}, {"custom", &kCustom}, {"info", &on_get<kInfo>}});

}  // namespace

constinit const Router node_certificates = index_of<kBranches>;

}  // namespace api
