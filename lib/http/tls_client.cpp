/*
 * Prepares the client's end of TLS connections and decides about certificates that OpenSSL's own
 * check refuses. `prepare_tls` attaches the caller's options to a connection made from one shared
 * context. During the handshake OpenSSL calls `verify`, which finds these options again through
 * the connection and lets `accepts` overrule an error. A fingerprint refused there stays with the
 * connection, where `refused_fingerprint` finds it after the failure.
 */
#include "http/tls_client.hpp"

#include <openssl/x509v3.h>

#include "http/connector.hpp"
#include "keys/certificate.hpp"
#include "logging/log.hpp"
#include "text/base64.hpp"

namespace http {
namespace {

// Only for TLS 1.2 and older; the suites of TLS 1.3 have a list of their own, which keeps
// OpenSSL's default.
constexpr const char* kCiphers = "DEFAULT:!aNULL:!eNULL:!MD5:!3DES:!DES:!RC4:!IDEA:!SEED:!aDSS:!SRP:!PSK";

Fingerprint fingerprint_of(const X509* certificate) { return Fingerprint(keys::certificate_digest(certificate)); }

// Where a connection keeps the fingerprint that was refused.
int refused_index() {
  // Registered once for the whole process. OpenSSL calls the function when a connection is freed,
  // so the connection owns its fingerprint; where none was stored, deleting null does nothing.
  static const int index = SSL_get_ex_new_index(
      0, nullptr, nullptr, nullptr,
      [](void*, void* refused, CRYPTO_EX_DATA*, int, long, void*) { delete static_cast<Fingerprint*>(refused); });
  return index;
}

// Judges a certificate that doesn't verify. `failed` may belong to an authority that the server sent along: the pin
// then still counts for the server's own.
bool accepts(SSL* tls, const X509* own, const X509* failed) {
  const auto& options = *static_cast<const TlsOptions*>(SSL_get_app_data(tls));
  // Goes before the pin. One certificate can fail several checks, so the probe may be called more
  // than once in a handshake.
  if (options.probe) {
    options.probe(keys::certificate_to_pem(own));
    return true;
  }
  if (!options.fingerprint) return false;
  const Fingerprint shown = fingerprint_of(own);
  // A pinned authority excuses only errors found in its own certificate. A wrong host name, for
  // example, is reported for the server's certificate, and then that one must match.
  if (shown == *options.fingerprint || fingerprint_of(failed) == *options.fingerprint) return true;
  // Storing a second one would leak the first, as OpenSSL doesn't free a value that is replaced.
  if (!SSL_get_ex_data(tls, refused_index())) SSL_set_ex_data(tls, refused_index(), new Fingerprint(shown));
  logging::debug("bad fingerprint: {}", shown.to_string());
  logging::debug("expected fingerprint: {}", options.fingerprint->to_string());
  logging::debug("If this fingerprint has worked before, it is possible that it changed on the remote");
  logging::debug("side. This can happen, for example, if the remote rotates it's certificate regularly.");
  logging::debug("If you are sure no machine-in-the-middle attack (MitM) occured, it is safe to set the");
  logging::debug("above 'bad fingerpint' as the new fingerprint for the remote.");
  return false;
}

// OpenSSL calls it for every check of every certificate.
int verify(int valid, X509_STORE_CTX* store) {
  if (valid) return 1;
  auto* tls = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx()));
  // No exception may pass through OpenSSL's C code, so one thrown by the probe counts as a
  // refusal.
  try {
    if (!accepts(tls, X509_STORE_CTX_get0_cert(store), X509_STORE_CTX_get_current_cert(store))) return 0;
  } catch (const std::exception& error) {
    logging::error("{}", error.what());
    return 0;
  }
  // Otherwise the connection's verify result would still name the error that was just overruled.
  X509_STORE_CTX_set_error(store, X509_V_OK);
  return 1;
}

// One for all connections: it holds nothing about any server, and keeps no sessions, so every server shows its
// certificate every time.
SSL_CTX* shared_context() {
  // Made at the first call, by one thread while others wait. If that throws, the next call tries
  // again.
  static SSL_CTX* const context = [] {
    SSL_CTX* made = SSL_CTX_new(TLS_client_method());
    if (!made || !SSL_CTX_set_default_verify_paths(made) || !SSL_CTX_set_cipher_list(made, kCiphers))
      throw Error("failed to create ssl connector builder: {}", take_tls_error());
    SSL_CTX_set_options(made, SSL_OP_NO_COMPRESSION | SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_session_cache_mode(made, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_verify(made, SSL_VERIFY_PEER, verify);
    return made;
  }();
  return context;
}

}  // namespace

Fingerprint Fingerprint::parse(std::string_view text) {
  std::string digits(text);
  std::erase(digits, ':');
  auto digest = text::from_hex(digits);
  // 32 bytes are 64 digits; written in pairs with colons between them, that is a text of 95
  // characters.
  if (!digest || digest->size() != 32) throw Error("failed to parse fingerprint");
  return Fingerprint(std::move(*digest));
}

std::string Fingerprint::to_string() const {
  std::string text;
  for (const char byte : digest_) text += (text.empty() ? "" : ":") + text::to_hex({&byte, 1});
  return text;
}

void FreeSsl::operator()(SSL* tls) const { SSL_free(tls); }

Tls prepare_tls(const TlsOptions& options, const std::string& host) {
  Tls tls(SSL_new(shared_context()));
  if (!tls) throw Error("{}", take_tls_error());
  // Only the pointer is kept. The cast is needed for OpenSSL's untyped field, and `accepts` reads
  // it as const again.
  SSL_set_app_data(tls.get(), const_cast<TlsOptions*>(&options));
  SSL_set_connect_state(tls.get());

  // OpenSSL wants addresses without brackets: "[::1]" becomes "::1".
  const std::string name = host.starts_with('[') ? host.substr(1, host.size() - 2) : host;
  X509_VERIFY_PARAM* checks = SSL_get0_param(tls.get());
  X509_VERIFY_PARAM_set_hostflags(checks, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
  // An address is compared with the addresses in the certificate and isn't sent to the server,
  // since the server name extension allows only names. A name is both checked and sent.
  const bool done = parse_ip(name) ? X509_VERIFY_PARAM_set1_ip_asc(checks, name.c_str())
                                   : X509_VERIFY_PARAM_set1_host(checks, name.data(), name.size()) &&
                                         SSL_set_tlsext_host_name(tls.get(), name.c_str());
  if (!done) throw Error("{}", take_tls_error());
  return tls;
}

const Fingerprint* refused_fingerprint(const SSL* tls) {
  // It belongs to the connection and is gone once that is freed.
  return static_cast<const Fingerprint*>(SSL_get_ex_data(tls, refused_index()));
}

}  // namespace http
