#include "acme/certificate.hpp"

#include <array>
#include <openssl/pem.h>
#include <openssl/rand.h>

#include "acme/openssl.hpp"
#include "text/error.hpp"

namespace acme {
namespace {

void require(bool good) { acme::require(good, "unable to create certificate"); }

std::string random_uuid() {
  std::array<unsigned char, 16> bytes;
  require(RAND_bytes(bytes.data(), bytes.size()) == 1);
  bytes[6] = static_cast<unsigned char>((bytes[6] & 0x0F) | 0x40);
  bytes[8] = static_cast<unsigned char>((bytes[8] & 0x3F) | 0x80);
  std::string out;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) out += '-';
    out += fmt::format("{:02X}", bytes[i]);
  }
  return out;
}

void add_name(X509_NAME* name, const char* attribute, const std::string& value) {
  require(X509_NAME_add_entry_by_txt(name, attribute, MBSTRING_UTF8,
                                     reinterpret_cast<const unsigned char*>(value.data()),
                                     static_cast<int>(value.size()), -1, 0) == 1);
}

void add_extension(X509* certificate, int kind, const std::string& value) {
  X509V3_CTX context;
  X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
  Owned<X509_EXTENSION> extension(X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str()));
  require(extension != nullptr);
  require(X509_add_ext(certificate, extension.get(), -1) == 1);
}

std::string to_pem(auto write) {
  Owned<BIO> out(BIO_new(BIO_s_mem()));
  require(write(out.get()) == 1);
  char* text = nullptr;
  long size = BIO_get_mem_data(out.get(), &text);
  return {text, static_cast<std::size_t>(size)};
}

}  // namespace

CertificatePair create_self_signed_certificate(const std::string& product, const std::string& node,
                                               const std::optional<std::string>& domain) {
  constexpr int kLifetimeDays = 365'000;
  constexpr std::size_t kLongestName = 64;
  std::string host = domain ? node + "." + *domain : node;

  Owned<EVP_PKEY> key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{4096}));
  require(key != nullptr);
  Owned<X509> certificate(X509_new());
  require(X509_set_version(certificate.get(), X509_VERSION_3) == 1);
  require(X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0) != nullptr);
  require(X509_time_adj_ex(X509_getm_notAfter(certificate.get()), kLifetimeDays, 0, nullptr) != nullptr);

  X509_NAME* name = X509_get_subject_name(certificate.get());
  add_name(name, "O", product);
  add_name(name, "OU", random_uuid());
  add_name(name, "CN", host.size() > kLongestName ? node : host);  // the alternative names hold the whole in any case
  require(X509_set_issuer_name(certificate.get(), name) == 1);
  require(X509_set_pubkey(certificate.get(), key.get()) == 1);

  std::string names = "IP:127.0.0.1,IP:::1,DNS:localhost";
  if (node != "localhost") names += ",DNS:" + node;
  if (host != node) names += ",DNS:" + host;
  add_extension(certificate.get(), NID_basic_constraints, "CA:FALSE");
  add_extension(certificate.get(), NID_ext_key_usage, "serverAuth");
  add_extension(certificate.get(), NID_subject_alt_name, names);
  add_extension(certificate.get(), NID_subject_key_identifier, "hash");
  add_extension(certificate.get(), NID_authority_key_identifier, "keyid:always");
  require(X509_sign(certificate.get(), key.get(), EVP_sha256()) != 0);

  return {to_pem([&](BIO* out) { return PEM_write_bio_X509(out, certificate.get()); }), to_pem([&](BIO* out) {
            return PEM_write_bio_PKCS8PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
          })};
}

}  // namespace acme
