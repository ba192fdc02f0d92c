/*
 * Turns public keys from their COSE form into CredentialPublicKey and checks signatures with them.
 * One table ties together the COSE number, the kind of key and the signature scheme: from_cose
 * finds the row by its number and keeps the position as the algorithm, and verify goes back from
 * the position to the row before it builds the key that does the check.
 */
#include "tfa/credential.hpp"

#include "keys/key.hpp"

namespace tfa {
namespace {

enum Kind : std::size_t { kEc2, kOkp, kRsa };  // as in PublicKeyParameters

struct Algorithm {
  std::int64_t number;  // in the registry of COSE
  Kind kind;
  keys::Scheme scheme;
};
// The order must match CoseAlgorithm, whose values serve as positions here: -257 is the fourth row
// and so has the value 3. A row moved or inserted here alone would shift the meaning of the values
// behind it.
constexpr std::array<Algorithm, 10> kAlgorithms{{{-7, kEc2, {"SHA2-256"}},
                                                 {-35, kEc2, {"SHA2-384"}},
                                                 {-36, kEc2, {"SHA2-512"}},
                                                 {-257, kRsa, {"SHA2-256"}},
                                                 {-258, kRsa, {"SHA2-384"}},
                                                 {-259, kRsa, {"SHA2-512"}},
                                                 {-37, kRsa, {"SHA2-256", true}},
                                                 {-38, kRsa, {"SHA2-384", true}},
                                                 {-39, kRsa, {"SHA2-512", true}},
                                                 {-8, kOkp, {}}}};

const Algorithm& find_algorithm(CoseAlgorithm algorithm) {
  // A negative value turns into a huge index, so the one comparison below refuses both ends.
  const auto index = static_cast<std::size_t>(algorithm);
  if (index >= kAlgorithms.size()) throw Error("unsupported signature algorithm");
  return kAlgorithms[index];
}

keys::Key make_key(const Ec2KeyParameters& key) {
  constexpr std::array kCurves{"P-256", "P-384", "P-521"};
  // 0x04 marks an uncompressed point: x and y follow in full.
  return keys::Key::ec(kCurves[static_cast<std::size_t>(key.curve)], "\x04" + key.x + key.y);
}
keys::Key make_key(const OkpKeyParameters& key) {
  if (key.curve != EdCurve::ed25519) throw Error("unsupported curve");
  return keys::Key::ed25519(key.x);
}
keys::Key make_key(const RsaKeyParameters& key) {
  return keys::Key::rsa(key.n, std::string(key.e.begin(), key.e.end()));
}

}  // namespace

std::int64_t cose_number(CoseAlgorithm algorithm) { return find_algorithm(algorithm).number; }

// The members are numbers in the registry of COSE: 1 is the kind of key, 3 the algorithm, -1 and below are parameters.
CredentialPublicKey CredentialPublicKey::from_cose(const cbor::Value& map) {
  auto number = [&](std::int64_t member) { return map.at(member).as<std::int64_t>(); };
  auto bytes = [&](std::int64_t member) { return Bytes{map.at(member).as<cbor::Bytes>()}; };
  const auto found = std::ranges::find(kAlgorithms, number(3), &Algorithm::number);
  if (found == kAlgorithms.end()) throw Error("unsupported signature algorithm");
  const auto type = static_cast<CoseAlgorithm>(found - kAlgorithms.begin());

  // The kind is checked before the parameters are read because -1 means different things: the
  // number of the curve here, but the modulus as bytes for RSA. COSE counts these curves from 1,
  // so 1 becomes 0, the position of P-256 in kCurves.
  if (found->kind == kEc2 && number(1) == 2 && number(-1) >= 1 && number(-1) <= 3)
    return {type, Ec2KeyParameters{static_cast<EcCurve>(number(-1) - 1), bytes(-2), bytes(-3)}};
  if (found->kind == kOkp && number(1) == 1 && number(-1) == 6)
    return {type, OkpKeyParameters{EdCurve::ed25519, bytes(-2)}};
  // The exponent must have exactly three bytes, such as 01 00 01 for 65537, because the copy below
  // doesn't look at the room in key.e.
  if (found->kind == kRsa && number(1) == 3 && bytes(-2).size() == 3) {
    RsaKeyParameters key{bytes(-1), {}};
    std::ranges::copy(bytes(-2), key.e.begin());
    return {type, std::move(key)};
  }
  throw Error("unsupported kind of public key");
}

bool CredentialPublicKey::verify(std::string_view signature, std::string_view data) const {
  const Algorithm& algorithm = find_algorithm(type_);
  // The algorithm and the parameters are separate members and can disagree; without this check a
  // key could be used with the scheme of another kind. It compares positions, so Kind must keep
  // the order of the variant.
  if (algorithm.kind != key.index()) throw Error("the key doesn't fit its algorithm");
  const keys::Key public_key = std::visit([](const auto& parameters) { return make_key(parameters); }, key);
  return public_key.verify(signature, data, algorithm.scheme);
}

}  // namespace tfa
