// X.509 certificates of this host.
#pragma once
#include <optional>
#include <string>

namespace acme {

struct CertificatePair {
  std::string certificate, private_key;  // PEM
};

// For a host that has no certificate from an authority. Takes about a second.
CertificatePair create_self_signed_certificate(const std::string& product, const std::string& node,
                                               const std::optional<std::string>& domain);

}  // namespace acme
