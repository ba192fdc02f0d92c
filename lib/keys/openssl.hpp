// Owners of OpenSSL's objects, and its errors. Those who only use keys and certificates don't need this header.
//   Owned<X509> certificate(X509_new());
//   require(X509_sign(…) != 0, "unable to create certificate");
#pragma once
#include <memory>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/x509v3.h>
#include <string>
#include <string_view>

namespace keys {

struct Free {
  void operator()(BIGNUM* number) const { BN_free(number); }
  void operator()(BIO* bio) const { BIO_free(bio); }
  void operator()(ECDSA_SIG* signature) const { ECDSA_SIG_free(signature); }
  void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
  void operator()(GENERAL_NAMES* names) const { GENERAL_NAMES_free(names); }
  void operator()(OSSL_PARAM* parameters) const { OSSL_PARAM_free(parameters); }
  void operator()(OSSL_PARAM_BLD* parameters) const { OSSL_PARAM_BLD_free(parameters); }
  void operator()(X509* certificate) const { X509_free(certificate); }
  void operator()(X509_EXTENSION* extension) const { X509_EXTENSION_free(extension); }
  void operator()(X509_EXTENSIONS* extensions) const { sk_X509_EXTENSION_pop_free(extensions, X509_EXTENSION_free); }
  void operator()(X509_REQ* request) const { X509_REQ_free(request); }
  void operator()(unsigned char* text) const { OPENSSL_free(text); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

// What went wrong first since the last call on this thread.
std::string take_openssl_error();

// OpenSSL answers 1 or a pointer where all went well. Otherwise this throws "MESSAGE - WHAT OPENSSL SAYS".
void require(bool good, std::string_view message);

inline const unsigned char* bytes(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
inline unsigned char* writable_bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

// The text must outlive the reader.
inline Owned<BIO> read_from(std::string_view text) {
  return Owned<BIO>(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

// What `write(BIO*)` writes.
std::string written(auto write, std::string_view failure) {
  const Owned<BIO> out(BIO_new(BIO_s_mem()));
  require(out && write(out.get()) == 1, failure);
  char* text = nullptr;
  const long size = BIO_get_mem_data(out.get(), &text);
  return {text, static_cast<std::size_t>(size)};
}

}  // namespace keys
