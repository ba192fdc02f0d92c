// Keys that sign and verify.
//   Key key = Key::private_key_from_pem(text);
//   std::string signature = key.sign(data);
#pragma once
#include <memory>
#include <openssl/types.h>
#include <string>
#include <string_view>

namespace keys {

// An Ed25519 key has a way of its own and takes no notice of this.
struct Scheme {
  const char* digest = "SHA2-256";
  bool pss = false;  // the newer padding of RSA signatures
};

class Key {
 public:
  // Ed25519, RSA or EC, in any form that has no password.
  static Key private_key_from_pem(std::string_view pem);
  static Key public_key_from_pem(std::string_view pem);

  static Key generate_ed25519();
  static Key generate_p256();
  static Key generate_rsa(std::size_t bits);  // 4096 take about a second

  // Public keys from their numbers: bytes, the highest first.
  static Key ed25519(std::string_view bytes);
  static Key ec(const char* curve, std::string_view point);  // "P-256"; 0x04, then x and y in full length
  static Key rsa(std::string_view modulus, std::string_view exponent);

  // Takes the certificate in DER that `bytes` begin with.
  static Key take_certificate(std::string_view& bytes);

  // Both sides of an HMAC know the same secret.
  static Key hmac(std::string_view secret);

  std::string private_key_to_pem() const;  // PKCS#8
  std::string public_key_to_pem() const;
  std::string hmac_secret() const;

  // Signatures of EC keys are in DER.
  std::string sign(std::string_view data, Scheme scheme = {}) const;
  bool verify(std::string_view signature, std::string_view data, Scheme scheme = {}) const;

  bool is(const char* kind) const;  // "RSA", "EC", "ED25519", "HMAC"
  EVP_PKEY* get() const { return key_.get(); }

 private:
  explicit Key(EVP_PKEY* key);
  std::shared_ptr<EVP_PKEY> key_;
};

}  // namespace keys
