// Owners of OpenSSL's objects, and its errors. Only for the sources of this library.
#pragma once
#include <memory>
#include <openssl/evp.h>
#include <openssl/x509v3.h>
#include <string_view>

namespace acme {

struct Free {
  void operator()(BIO* bio) const { BIO_free(bio); }
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(X509* certificate) const { X509_free(certificate); }
  void operator()(X509_EXTENSION* extension) const { X509_EXTENSION_free(extension); }
  void operator()(GENERAL_NAMES* names) const { GENERAL_NAMES_free(names); }
  void operator()(unsigned char* text) const { OPENSSL_free(text); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

// OpenSSL answers 1 or a pointer where all went well. Otherwise this throws the message with OpenSSL's own behind it.
void require(bool good, std::string_view message);

}  // namespace acme
