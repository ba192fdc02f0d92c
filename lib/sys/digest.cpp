/*
 * Computes SHA-256 with OpenSSL in one call, as raw bytes or, built on those, as hexadecimal text.
 */
#include "sys/digest.hpp"

#include <openssl/sha.h>

#include "text/base64.hpp"

namespace sys {

std::string sha256(std::string_view data) {
  std::string digest(SHA256_DIGEST_LENGTH, '\0');
  SHA256(reinterpret_cast<const unsigned char*>(data.data()), data.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
  return digest;
}

std::string sha256_hex(std::string_view data) { return text::to_hex(sha256(data)); }

}  // namespace sys
