// The certificate that the API daemon serves with.
#pragma once
#include "async/async.hpp"
#include "http/tls.hpp"
#include "keys/certificate.hpp"
#include "keys/certificate_info.hpp"

namespace server {

inline constexpr const char* kCertificateFile = "/etc/quorvex-fleet-console/auth/api.pem";
inline constexpr const char* kCertificateKeyFile = "/etc/quorvex-fleet-console/auth/api.key";

// Serves with this certificate and the configured ciphers.
std::shared_ptr<http::TlsAcceptorSlot> make_api_tls();

// Throws unless browsers could connect with this certificate and these ciphers.
void try_api_ciphers(const http::TlsCiphers& ciphers);

// Both files or none, also when the disk is full or the process dies. Refuses a pair that the daemon couldn't serve
// with. It goes on with the old one until it is told to reload.
void write_api_certificate_files(const keys::CertificatePair& pair);

// What a process that died has left half done.
void finish_interrupted_replacement();

// Keeps what exists unless forced.
void regenerate_self_signed_certificate(bool force);

keys::CertificateInfo read_certificate_info();

// Writes the pair, if it is one, and has the daemon serve with it. Without a key, the present one must fit.
Async<void> install_certificate(std::string certificates, std::optional<std::string> private_key);

// A new self-signed one takes its place.
Async<void> remove_certificate();

}  // namespace server
