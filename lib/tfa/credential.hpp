// Public keys of WebAuthn credentials, and the check of what their owners sign.
#pragma once
#include "cbor/value.hpp"
#include "schema/kinds.hpp"
#include "schema/record.hpp"
#include "tfa/bytes.hpp"

namespace tfa {

// "PinUvProtocol" and "INSECURE_RS1" are known by name only: nothing is signed with them.
enum class CoseAlgorithm { es256, es384, es512, rs256, rs384, rs512, ps256, ps384, ps512, eddsa, insecure_rs1, pin_uv };
// The names follow the order of the enumerators. An entry with `true` is a second name for the one
// before it and has no enumerator: 15 entries less 3 of those make the 12 algorithms. A new
// algorithm must take the same place in both lists.
constexpr auto words(CoseAlgorithm) {
  return schema::enumeration({{"ES256"},
                              {"ECDSA_SHA256", "", true},
                              {"ES384"},
                              {"ECDSA_SHA384", "", true},
                              {"ES512"},
                              {"ECDSA_SHA512", "", true},
                              {"RS256"},
                              {"RS384"},
                              {"RS512"},
                              {"PS256"},
                              {"PS384"},
                              {"PS512"},
                              {"EDDSA"},
                              {"INSECURE_RS1"},
                              {"PinUvProtocol"}});
}
// Signed because COSE numbers are mostly negative: ES256 is -7.
std::int64_t cose_number(CoseAlgorithm algorithm);

enum class EcCurve { p256, p384, p521 };
constexpr auto words(EcCurve) { return schema::enumeration({{"SECP256R1"}, {"SECP384R1"}, {"SECP521R1"}}); }
enum class EdCurve { ed25519, ed448 };
constexpr auto words(EdCurve) { return schema::enumeration({{"ED25519"}, {"ED448"}}); }

struct Ec2KeyParameters {
  EcCurve curve;
  Bytes x, y;
  static constexpr auto fields() {
    return schema::members<&Ec2KeyParameters::curve, &Ec2KeyParameters::x, &Ec2KeyParameters::y>;
  }
};
// No y here: an Edwards curve's public key is one string that holds a coordinate and the other's
// sign.
struct OkpKeyParameters {
  EdCurve curve;
  Bytes x;
  static constexpr auto fields() { return schema::members<&OkpKeyParameters::curve, &OkpKeyParameters::x>; }
};
struct RsaKeyParameters {
  Bytes n;
  // The usual exponent 65537 is 01 00 01, and nothing above 24 bits fits.
  std::array<std::uint8_t, 3> e;  // the highest byte first
  static constexpr auto fields() { return schema::members<&RsaKeyParameters::n, &RsaKeyParameters::e>; }
};
struct PublicKeyParameters : std::variant<Ec2KeyParameters, OkpKeyParameters, RsaKeyParameters> {
  using variant::variant;
  // Matched to the variant's alternatives by position, so both must be reordered together.
  static constexpr std::array<schema::EnumValueEntry, 3> kinds{{{"EC_EC2"}, {"EC_OKP"}, {"RSA"}}};
};

struct CredentialPublicKey {
  CoseAlgorithm type_;
  PublicKeyParameters key;
  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() { return schema::members<&CredentialPublicKey::type_, &CredentialPublicKey::key>; }

  // The map has integer labels, such as 3 for the algorithm and -2 and -3 for a curve point's x
  // and y.
  static CredentialPublicKey from_cose(const cbor::Value& map);  // as authenticators send it
  // Both arguments have the same type, so the compiler won't notice when they are swapped: the
  // signature comes first.
  bool verify(std::string_view signature, std::string_view data) const;
};

}  // namespace tfa
