// The client's side of TLS: which certificates it takes from a server.
#pragma once
#include <functional>
#include <memory>
#include <openssl/types.h>
#include <optional>
#include <string>
#include <string_view>

namespace http {

// The SHA-256 digest of a certificate.
class Fingerprint {
 public:
  // 64 hexadecimal digits, with colons anywhere. Throws "failed to parse fingerprint".
  static Fingerprint parse(std::string_view text);
  explicit Fingerprint(std::string digest) : digest_(std::move(digest)) {}

  std::string to_string() const;  // pairs of small digits, joined by colons
  bool operator==(const Fingerprint&) const = default;

 private:
  std::string digest_;
};

// Certificates that an authority known to this system has signed for the server's name are always taken.
struct TlsOptions {
  // This one is taken as well.
  std::optional<Fingerprint> fingerprint;

  // Only for asking which certificate a server has: takes every certificate, and is called with the PEM text of one
  // that would otherwise be refused.
  std::function<void(std::string pem)> probe;
};

struct FreeSsl {
  void operator()(SSL* tls) const;
};
using Tls = std::unique_ptr<SSL, FreeSsl>;

// The client's side of a new connection to this host. `options` must outlive the handshake.
Tls prepare_tls(const TlsOptions& options, const std::string& host);

// That of the server, where the handshake failed because another one is pinned; else null.
const Fingerprint* refused_fingerprint(const SSL* tls);

}  // namespace http
