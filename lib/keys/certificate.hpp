// X.509 certificates of this host, and the requests for them.
#pragma once
#include <memory>
#include <openssl/types.h>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace keys {

struct CertificatePair {
  std::string certificate, private_key;  // PEM; the host's own certificate is the first of its chain
};

// For a host that has no certificate from an authority. Takes about a second.
CertificatePair create_self_signed_certificate(const std::string& product, const std::string& node,
                                               const std::optional<std::string>& domain);

struct CertificateRequest {
  std::string der;
  std::string private_key;  // PEM
};

// For a server with these names, with a new key. Takes about a second.
CertificateRequest create_certificate_request(const std::vector<std::string>& names);

// Reads a chain and a key as people and authorities send them, and writes them in one form. Refuses a key that doesn't
// belong to the first certificate.
CertificatePair checked_pair(std::string_view certificates, std::string_view private_key);

bool belong_together(const CertificatePair& pair);

std::string certificate_to_pem(const X509* certificate);
std::string certificate_to_der(std::string_view pem);     // the first one of a chain
std::string certificate_digest(const X509* certificate);  // SHA-256, 32 bytes

}  // namespace keys
