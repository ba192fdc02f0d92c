/*
 * Makes self-signed certificates and certificate requests with OpenSSL, and reads, checks and
 * rewrites pairs of certificate and key that come from elsewhere. Both makers generate a fresh RSA
 * key, fill in names and extensions, and sign last, because the signature covers all that was set
 * before. The readers share one chain parser, which returns an empty chain for text without
 * certificates, so each caller decides what that means. OpenSSL reports through a queue of errors,
 * which the parser and the key comparison empty so that expected failures don't show up in a later
 * message.
 */
#include "keys/certificate.hpp"

#include <algorithm>
#include <openssl/err.h>
#include <openssl/pem.h>

#include "keys/key.hpp"
#include "keys/openssl.hpp"
#include "sys/random.hpp"
#include "text/error.hpp"

namespace keys {
namespace {

// The upper bound that X.509 sets for a common name; OpenSSL refuses a longer one.
constexpr std::size_t kLongestCommonName = 64;

void require(bool good) { keys::require(good, "unable to create certificate"); }

void add_name(X509_NAME* name, const char* attribute, const std::string& value) {
  require(X509_NAME_add_entry_by_txt(name, attribute, MBSTRING_UTF8, bytes(value), static_cast<int>(value.size()), -1,
                                     0) == 1);
}

// `self` is what identifiers of keys are computed from.
Owned<X509_EXTENSION> extension(int kind, const char* value, X509* self = nullptr) {
  X509V3_CTX context;
  // The certificate stands as both issuer and subject. Without one the context is empty, which is
  // enough for values that are plain words, such as CA:FALSE.
  X509V3_set_ctx(&context, self, self, nullptr, nullptr, 0);
  Owned<X509_EXTENSION> made(X509V3_EXT_conf_nid(nullptr, &context, kind, value));
  require(made != nullptr);
  return made;
}

// Each name as it is: OpenSSL's text form for the whole list would take a comma for the start of another name.
Owned<X509_EXTENSION> alternative_names(const std::vector<std::string>& hosts,
                                        const std::vector<std::string>& addresses = {}) {
  const Owned<GENERAL_NAMES> names(sk_GENERAL_NAME_new_null());
  const auto add = [&](int kind, const std::string& text) {
    GENERAL_NAME* name = a2i_GENERAL_NAME(nullptr, nullptr, nullptr, kind, text.c_str(), 0);
    // From the push on, the list holds the name.
    require(name && sk_GENERAL_NAME_push(names.get(), name));
  };
  for (const std::string& address : addresses) add(GEN_IPADD, address);
  for (const std::string& host : hosts) add(GEN_DNS, host);
  // Encodes the list into a new extension that is not marked critical; the list itself stays ours
  // to free.
  Owned<X509_EXTENSION> made(X509V3_EXT_i2d(NID_subject_alt_name, 0, names.get()));
  require(made != nullptr);
  return made;
}

// Reads certificates until OpenSSL finds no further one, and keeps their order.
std::vector<Owned<X509>> read_chain(std::string_view pem) {
  std::vector<Owned<X509>> chain;
  const auto in = read_from(pem);
  while (Owned<X509> next{PEM_read_bio_X509(in.get(), nullptr, nullptr, nullptr)}) chain.push_back(std::move(next));
  // Running out of input also counts as an error in OpenSSL: no start line. Any other reason means
  // a damaged block, and then the whole chain is refused rather than cut short.
  if (ERR_GET_REASON(ERR_peek_last_error()) != PEM_R_NO_START_LINE)
    throw Error("failed to decode certificate chain: {}", take_openssl_error());
  ERR_clear_error();
  return chain;
}

Key read_key(std::string_view pem) try { return Key::private_key_from_pem(pem); } catch (const Error& error) {
  throw Error("failed to parse private key: {}", error.message());
}

// Compares the public key in the certificate with that of the private key. A mismatch leaves an
// error in OpenSSL's queue, so it is cleared.
bool belongs(const X509* certificate, const Key& key) {
  const bool good = X509_check_private_key(certificate, key.get()) == 1;
  ERR_clear_error();
  return good;
}

}  // namespace

CertificatePair create_self_signed_certificate(const std::string& product, const std::string& node,
                                               const std::optional<std::string>& domain) {
  constexpr int kLifetimeDays = 365'000;
  const std::string host = domain ? node + "." + *domain : node;
  // Each name goes in once: node1 with domain lan gives localhost, node1 and node1.lan, while
  // localhost without a domain gives localhost alone.
  std::vector<std::string> hosts{"localhost"};
  if (node != "localhost") hosts.push_back(node);
  if (host != node) hosts.push_back(host);

  const Key key = Key::generate_rsa(4096);
  const Owned<X509> owned(X509_new());
  X509* certificate = owned.get();
  require(X509_set_version(certificate, X509_VERSION_3) == 1);
  require(X509_gmtime_adj(X509_getm_notBefore(certificate), 0) != nullptr);
  // Counted from now. Days have an argument of their own; as seconds, 365,000 days would be
  // 31,536,000,000, too many for 32 bits.
  require(X509_time_adj_ex(X509_getm_notAfter(certificate), kLifetimeDays, 0, nullptr) != nullptr);

  // This points into the certificate, so the entries added below land there directly.
  X509_NAME* name = X509_get_subject_name(certificate);
  add_name(name, "O", product);
  // Gives each certificate a subject of its own, even for the same node.
  std::string unit = sys::random_uuid();
  std::ranges::transform(unit, unit.begin(), ::toupper);
  add_name(name, "OU", unit);
  add_name(name, "CN", host.size() > kLongestCommonName ? node : host);  // the alternative names hold it in any case
  // Copies the subject, so it must come after the last name entry. An issuer equal to the subject
  // marks the certificate as self-signed.
  require(X509_set_issuer_name(certificate, name) == 1);
  require(X509_set_pubkey(certificate, key.get()) == 1);

  // The certificate takes a copy, so the extension is still freed by its owner.
  const auto add = [&](const Owned<X509_EXTENSION>& made) { require(X509_add_ext(certificate, made.get(), -1) == 1); };
  add(extension(NID_basic_constraints, "CA:FALSE"));
  add(extension(NID_ext_key_usage, "serverAuth"));
  add(alternative_names(hosts, {"127.0.0.1", "::1"}));
  // Hashes the public key, which must be set by now. The authority identifier after it is taken
  // from this extension, as the certificate is its own issuer, so the two can't change places.
  add(extension(NID_subject_key_identifier, "hash", certificate));
  add(extension(NID_authority_key_identifier, "keyid:always", certificate));
  require(X509_sign(certificate, key.get(), EVP_sha256()) != 0);
  return {certificate_to_pem(certificate), key.private_key_to_pem()};
}

CertificateRequest create_certificate_request(const std::vector<std::string>& names) {
  if (names.empty()) throw Error("cannot generate empty CSR");
  const Key key = Key::generate_rsa(4096);
  const Owned<X509_REQ> request(X509_REQ_new());
  // The alternative names hold the first one too, so a long one needs no subject.
  if (names[0].size() <= kLongestCommonName) add_name(X509_REQ_get_subject_name(request.get()), "CN", names[0]);
  require(X509_REQ_set_pubkey(request.get(), key.get()) == 1);

  const Owned<X509_EXTENSIONS> extensions(sk_X509_EXTENSION_new_null());
  const auto add = [&](Owned<X509_EXTENSION> made) {
    // Unlike X509_add_ext, the list takes the pointer itself, so the owner has to let go of it.
    require(sk_X509_EXTENSION_push(extensions.get(), made.release()) > 0);
  };
  add(extension(NID_basic_constraints, "CA:FALSE"));
  add(extension(NID_key_usage, "digitalSignature,keyEncipherment"));
  add(extension(NID_ext_key_usage, "serverAuth,clientAuth"));
  add(alternative_names(names));
  require(X509_REQ_add_extensions(request.get(), extensions.get()) == 1);
  require(X509_REQ_sign(request.get(), key.get(), EVP_sha256()) != 0);
  return {written([&](BIO* out) { return i2d_X509_REQ_bio(out, request.get()); }, "unable to write request"),
          key.private_key_to_pem()};
}

// Only the first certificate is compared with the key; the others are kept in their order, without
// a check that they sign one another. Text around the PEM blocks is lost, since everything is
// written anew.
CertificatePair checked_pair(std::string_view certificates, std::string_view private_key) {
  const auto chain = read_chain(certificates);
  if (chain.empty()) throw Error("failed to decode certificate chain: there is no certificate");
  const Key key = read_key(private_key);
  if (!belongs(chain[0].get(), key)) throw Error("the private key does not belong to the certificate");
  CertificatePair pair{.private_key = key.private_key_to_pem()};
  for (const auto& certificate : chain)
    pair.certificate += (pair.certificate.empty() ? "" : "\n") + certificate_to_pem(certificate.get());
  return pair;
}

// Answers false also where the chain is empty or either part can't be read.
bool belong_together(const CertificatePair& pair) try {
  const auto chain = read_chain(pair.certificate);
  return !chain.empty() && belongs(chain[0].get(), Key::private_key_from_pem(pair.private_key));
} catch (const Error&) {
  return false;
}

std::string certificate_to_pem(const X509* certificate) {
  return written([&](BIO* out) { return PEM_write_bio_X509(out, certificate); },
                 "error formatting certificate chain as PEM");
}

std::string certificate_to_der(std::string_view pem) {
  // Reads the whole chain, so a damaged later certificate fails the call too.
  const auto chain = read_chain(pem);
  if (chain.empty()) throw Error("there is no certificate");
  return written([&](BIO* out) { return i2d_X509_bio(out, chain[0].get()); }, "unable to write certificate");
}

std::string certificate_digest(const X509* certificate) {
  // SHA-256 gives 32 raw bytes, written straight into the string; callers turn them into hex
  // themselves.
  std::string digest(32, '\0');
  keys::require(certificate && X509_digest(certificate, EVP_sha256(), writable_bytes(digest), nullptr) == 1,
                "error calculating certificate fingerprint");
  return digest;
}

}  // namespace keys
