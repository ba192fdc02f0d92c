// Tasks that have an authority sign the API daemon's certificate, or take it back. All of this blocks, and each start
// returns the identifier of its task.
#pragma once
#include <optional>
#include <string>

#include "identity/upid.hpp"

namespace server {

// Ends within 30 days.
bool is_certificate_due();

// For the account and the names in the configuration. The type tells whether the certificate is new or renewed.
inline constexpr const char* kNewCertificate = "acme-new-cert";
inline constexpr const char* kRenewedCertificate = "acme-renew-cert";
identity::Upid start_certificate_order(std::string worker_type, std::string auth_id);

// For the daily job: starts nothing unless the certificate is due and names are configured.
std::optional<identity::Upid> renew_certificate_if_due(std::string auth_id);

// A self-signed certificate takes the place of the revoked one.
identity::Upid start_certificate_revocation(std::string auth_id);

}  // namespace server
