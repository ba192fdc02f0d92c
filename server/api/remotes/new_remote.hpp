// What an operator wants to know of a host before it is added as a remote. Nothing of it is kept.
#pragma once
#include "client/api_client.hpp"
#include "keys/certificate_info.hpp"
#include "router/router.hpp"
#include "schema/kinds.hpp"

namespace api {

struct TlsProbeOutcome : std::variant<schema::NoData, keys::CertificateInfo> {
  using variant::variant;
  static constexpr std::array<schema::EnumValueEntry, 2> kinds{{{"TrustedCertificate"}, {"UntrustedCertificate"}}};
};
inline constexpr schema::Schema kTlsProbeOutcome{
    schema::StringSchema{.description = "An untrusted certificate is described as in nodes/{node}/certificates/info.",
                         .type_text = "TrustedCertificate | {UntrustedCertificate: <object>}"}};

Async<TlsProbeOutcome> probe_certificate(client::RemoteKind kind, client::NodeAddress node);

extern const router::Router probe_cluster, scan_cluster, realms_of_cluster;
extern const router::Router probe_backup_server, scan_backup_server, realms_of_backup_server;

}  // namespace api
