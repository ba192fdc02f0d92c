/*
 * Builds OpenSSL server contexts from a key and a certificate on disk and exchanges them while
 * connections are served. `create` makes a context; where ciphers are configured, a simulated
 * browser tries it in memory before it is used. `context` compares the wanted ciphers with the
 * recorded ones at each call and rebuilds on a difference, while `reload` rebuilds regardless. The
 * files are read outside the lock, which covers just the stored context and its ciphers.
 */
#include "http/tls.hpp"

#include <fstream>
#include <iterator>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <system_error>

#include "http/socket.hpp"
#include "keys/certificate.hpp"
#include "keys/key.hpp"
#include "keys/openssl.hpp"
#include "logging/log.hpp"
#include "text/error.hpp"
#include "text/quote.hpp"

namespace http {
namespace {

// Served where no TLS 1.2 list is configured. Every suite here has an ephemeral key exchange, and
// there are some for ECDSA and for RSA certificates.
constexpr const char* kTls12Ciphers =
    "ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-RSA-AES128-GCM-SHA256:ECDHE-ECDSA-AES256-GCM-SHA384:"
    "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-ECDSA-CHACHA20-POLY1305:ECDHE-RSA-CHACHA20-POLY1305:"
    "DHE-RSA-AES128-GCM-SHA256:DHE-RSA-AES256-GCM-SHA384";
constexpr const char* kTls13Suites = "TLS_AES_128_GCM_SHA256:TLS_AES_256_GCM_SHA384:TLS_CHACHA20_POLY1305_SHA256";

// Throws the message with what OpenSSL says as its cause.
void check(bool done, const char* message) {
  if (!done) throw with_context(message, std::make_exception_ptr(Error("{}", take_tls_error())));
}

std::string read_file(const std::filesystem::path& path, const char* message) {
  std::ifstream file(path, std::ios::binary);
  std::string content{std::istreambuf_iterator<char>(file), {}};
  // The iterators read from the buffer and leave the stream's state alone, so this finds a file
  // that didn't open. An empty file is no error here.
  if (!file)
    throw with_context(message + text::quoted(path.string()),
                       std::make_exception_ptr(std::system_error(errno, std::system_category())));
  return content;
}

// What is common to all browsers, or known to one that many use.
std::shared_ptr<SSL_CTX> browser() {
  std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  SSL_CTX* tls = context.get();
  check(tls && SSL_CTX_set_min_proto_version(tls, TLS1_2_VERSION) && SSL_CTX_set_ciphersuites(tls, kTls13Suites) &&
            SSL_CTX_set_cipher_list(tls, "ECDHE+AESGCM:ECDHE+CHACHA20") &&
            SSL_CTX_set1_groups_list(tls, "X25519:P-256:P-384:P-521") &&
            SSL_CTX_set1_sigalgs_list(tls,
                                      "ECDSA+SHA256:ECDSA+SHA384:ECDSA+SHA512:rsa_pss_rsae_sha256:rsa_pss_rsae_sha384:"
                                      "rsa_pss_rsae_sha512:RSA+SHA256:RSA+SHA384:RSA+SHA512"),
        "failed to create a TLS client");
  return context;
}

// Throws unless a browser can connect to a server with this context. Both ends are here, and nothing is sent.
void shake_hands(SSL_CTX* context) {
  // This client verifies no certificate, as OpenSSL's default for clients is. A self-signed one
  // therefore passes, and only protocol, ciphers, groups and signatures decide.
  const auto client_context = browser();
  const std::unique_ptr<SSL, decltype(&SSL_free)> client(SSL_new(client_context.get()), SSL_free),
      server(SSL_new(context), SSL_free);
  BIO *client_end = nullptr, *server_end = nullptr;
  check(client && server && BIO_new_bio_pair(&client_end, 0, &server_end, 0), "failed to try a connection");
  // From here on each connection owns its end of the pair and frees it.
  SSL_set_bio(client.get(), client_end, client_end);
  SSL_set_bio(server.get(), server_end, server_end);
  SSL_set_connect_state(client.get());
  SSL_set_accept_state(server.get());
  // Each side runs until it needs bytes from the other, so they take turns. Wanting to read or
  // write is normal on the way; anything else means that they have nothing in common, and throws.
  while (!SSL_is_init_finished(client.get()) || !SSL_is_init_finished(server.get()))
    for (SSL* end : {client.get(), server.get()}) {
      const int result = SSL_do_handshake(end);
      const int reason = SSL_get_error(end, result);
      check(result == 1 || reason == SSL_ERROR_WANT_READ || reason == SSL_ERROR_WANT_WRITE, "no browser could connect");
    }
}

}  // namespace

void TlsAcceptorSlot::try_browser(const TlsCiphers& ciphers) const { shake_hands(create(ciphers).get()); }

// A server that its administrator can't reach any more would be worse than one with the default ciphers.
std::shared_ptr<SSL_CTX> TlsAcceptorSlot::create_reachable(const TlsCiphers& ciphers) const {
  if (ciphers == TlsCiphers()) return create(ciphers);
  try {
    auto context = create(ciphers);
    shake_hands(context.get());
    return context;
  } catch (const Error& error) {
    // This comes before the log line on purpose: if the key or the certificate is what fails, it
    // fails here again, and the caller gets that error instead of a message that blames the
    // ciphers.
    auto context = create({});
    logging::error("the configured ciphers can't be used: {}", chain(error));
    return context;
  }
}

std::shared_ptr<SSL_CTX> TlsAcceptorSlot::create(const TlsCiphers& ciphers) const {
  // Errors left in this thread's queue by earlier calls could otherwise be reported by `check` as
  // the cause.
  ERR_clear_error();
  constexpr const char* kFailed = "failed to create TLS acceptor";
  std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
  check(context != nullptr, kFailed);
  SSL_CTX* tls = context.get();
  SSL_CTX_set_options(tls, SSL_OP_CRYPTOPRO_TLSEXT_BUG | SSL_OP_NO_COMPRESSION | SSL_OP_TLSEXT_PADDING |
                               SSL_OP_SAFARI_ECDHE_ECDSA_BUG | SSL_OP_NO_RENEGOTIATION);
  check(SSL_CTX_set_min_proto_version(tls, TLS1_2_VERSION), kFailed);
  // The DHE suites need these parameters; without them OpenSSL wouldn't choose one. Once set, they
  // belong to the context, so nothing frees them here.
  const keys::Owned<EVP_PKEY_CTX> group(EVP_PKEY_CTX_new_id(EVP_PKEY_DH, nullptr));
  EVP_PKEY* parameters = nullptr;
  check(group && EVP_PKEY_paramgen_init(group.get()) > 0 && EVP_PKEY_CTX_set_dh_nid(group.get(), NID_ffdhe2048) > 0 &&
            EVP_PKEY_paramgen(group.get(), &parameters) > 0 && SSL_CTX_set0_tmp_dh_pkey(tls, parameters),
        kFailed);
  check(SSL_CTX_set_cipher_list(tls, ciphers.tls_1_2.value_or(kTls12Ciphers).c_str()), kFailed);
  check(SSL_CTX_set_ciphersuites(tls, ciphers.tls_1_3.value_or(kTls13Suites).c_str()), kFailed);

  const std::string pem = read_file(key_, "Failed to read from private key file ");
  const auto private_key = keys::Key::private_key_from_pem(pem);
  check(SSL_CTX_use_PrivateKey(tls, private_key.get()), "failed to set tls acceptor private key file");
  const bool current = keys::belong_together({read_file(certificate_, "Failed to open certificate at "), pem});
  // `next_` is looked at only if the usual certificate doesn't fit the key; an empty path doesn't
  // exist. If neither fits, the usual one is loaded and the check below throws.
  const bool only_next = !current && exists(next_) && keys::belong_together({read_file(next_, ""), pem});
  check(SSL_CTX_use_certificate_chain_file(tls, (only_next ? next_ : certificate_).c_str()),
        "failed to set tls acceptor certificate chain file");
  check(SSL_CTX_check_private_key(tls), "private key does not match certificate");
  return context;
}

// The members are initialized in the order of their declaration: `context_` must stay last,
// because `create_reachable` already uses the paths.
TlsAcceptorSlot::TlsAcceptorSlot(std::filesystem::path key, std::filesystem::path certificate,
                                 std::filesystem::path next, std::function<TlsCiphers()> ciphers)
    : key_(std::move(key)),
      certificate_(std::move(certificate)),
      next_(std::move(next)),
      wanted_ciphers_(std::move(ciphers)),
      ciphers_(wanted_ciphers_()),
      context_(create_reachable(ciphers_)) {}

void TlsAcceptorSlot::reload() {
  TlsCiphers ciphers = wanted_ciphers_();
  auto fresh = create_reachable(ciphers);
  // Locked only for the exchange. `fresh` then holds the old context and is destroyed after the
  // lock, so its release keeps nobody waiting.
  std::lock_guard lock(mutex_);
  context_.swap(fresh);
  ciphers_ = std::move(ciphers);
}

std::shared_ptr<SSL_CTX> TlsAcceptorSlot::context() {
  const TlsCiphers wanted = wanted_ciphers_();
  {
    std::lock_guard lock(mutex_);
    if (ciphers_ == wanted) return context_;
  }
  try {
    reload();
  } catch (const std::exception& error) {
    logging::error("the changed ciphers are not used: {}", error.what());
  }
  std::lock_guard lock(mutex_);
  // Also after a failure: otherwise every further connection would read the files and fail again.
  // The old context serves until the wanted ciphers change once more or `reload` succeeds.
  ciphers_ = wanted;
  return context_;
}

}  // namespace http
