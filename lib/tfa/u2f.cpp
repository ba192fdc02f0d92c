/*
 * Makes the request to register a U2F key and checks what comes back, at registration and at each
 * login. Both checks first pass the client data to check_client_data, which compares challenge and
 * origin and returns the raw bytes; their hash then becomes part of the data whose signature is
 * verified. The caller has to keep the text of the registration request, since the challenge is
 * read back from it. Whatever doesn't match throws.
 */
#include "tfa/u2f.hpp"

#include "keys/key.hpp"
#include "sys/digest.hpp"
#include "sys/random.hpp"
#include "text/base64.hpp"
#include "tfa/client_data.hpp"

namespace tfa {
namespace {

struct RegistrationRequest {
  std::string challenge, version, app_id;

  static constexpr auto fields() {
    using T = RegistrationRequest;
    return schema::Fields{schema::members<&T::challenge, &T::version>, schema::field<&T::app_id>().named("appId")};
  }
};

struct RegistrationResponse {
  std::string registration_data, client_data, version;

  static constexpr auto fields() {
    using T = RegistrationResponse;
    return schema::Fields{schema::field<&T::registration_data>().named("registrationData"),
                          schema::field<&T::client_data>().named("clientData"), schema::field<&T::version>()};
  }
};

// Takes base64url without padding only: "-_8" gives two bytes, "-_8=" is an error.
std::string decode(std::string_view text, std::string_view what) {
  auto bytes = text.ends_with('=') ? std::nullopt : text::from_base64_url(text);
  if (!bytes) throw Error("error decoding {} in response", what);
  return *std::move(bytes);
}

// Returns the bytes that the key signed along.
std::string check_client_data(const U2fConfig& config, std::string_view text, std::string_view challenge,
                              std::string_view occasion) {
  // Kept as received, because the signature covers the hash of exactly these bytes; JSON written
  // anew could differ.
  std::string bytes = decode(text, "client data");
  const ClientData data = ClientData::parse(bytes);
  if (data.challenge != challenge) throw Error("{} challenge did not match", occasion);
  // Without an origin of its own, the configuration's appid takes its place. The comparison is one
  // of plain text, so even a slash at the end makes a difference.
  const std::string& origin = config.origin.value_or(config.appid);
  if (data.origin != origin) throw Error("origin in client {} did not match: {} != {}", occasion, data.origin, origin);
  return bytes;
}

keys::Key public_key(std::string_view point) {
  if (point.size() != 65) throw Error("invalid public key length {}, expected 65", point.size());
  return keys::Key::ec("P-256", point);
}

}  // namespace

std::string random_challenge() { return text::to_base64_url(sys::random_bytes(32)); }

std::string u2f_registration_request(const U2fConfig& config) {
  const RegistrationRequest request{random_challenge(), std::string(kU2fVersion), config.appid};
  return schema::write_json(request, json::Writer::Order::declared);
}

// The registration data: a byte 5, the public key (65 bytes), the handle with its length before it, the certificate of
// the key's maker, and a signature by that certificate's key.
Registration check_u2f_registration(const U2fConfig& config, std::string_view request, std::string_view response) {
  const auto answer = read_answer<RegistrationResponse>(response, "error parsing response");
  const std::string client_data = check_client_data(
      config, answer.client_data, schema::read_json<RegistrationRequest>(request).challenge, "registration");
  const std::string data = decode(answer.registration_data, "registration data");
  std::string_view rest = data;
  // 138 is 67 + 71: the bytes up to and including the handle's length, and those that the check
  // below demands after the handle. It also makes the fixed positions up to 66 exist.
  if (data.size() <= 138) throw Error("registration data too short");
  if (data[0] != 5)
    throw Error("invalid registration data, reserved byte is 0x{:02x}", static_cast<unsigned char>(data[0]));
  const std::string_view point = rest.substr(1, 65);
  // Without the cast, a length above 127 could turn negative where char is signed.
  const std::size_t handle_size = static_cast<unsigned char>(data[66]);
  rest.remove_prefix(67);
  // A handle of 64 bytes needs more than 64 + 71 = 135 bytes here, or the certificate and
  // signature can't follow.
  if (handle_size + 71 >= rest.size()) throw Error("registration data invalid too short");
  const std::string_view handle = rest.substr(0, handle_size);
  rest.remove_prefix(handle_size);
  // No length stands before the certificate. take_certificate moves `rest` behind it, so the
  // difference in size gives its bytes: of 400 with 71 left over, the first 329. What remains in
  // `rest` is the signature.
  const std::string_view from_certificate = rest;
  const keys::Key maker = keys::Key::take_certificate(rest);
  const std::string_view certificate = from_certificate.substr(0, from_certificate.size() - rest.size());

  public_key(point);  // must be one
  // The key signed these parts in this order, so a change of order makes every registration fail.
  const std::string signed_data = std::string(1, '\0') + sys::sha256(config.appid) + sys::sha256(client_data) +
                                  std::string(handle) + std::string(point);
  if (!maker.is("EC") || !maker.verify(rest, signed_data)) throw Error("verification failed");
  return {{{std::string(handle)}, answer.version}, {std::string(point)}, {std::string(certificate)}};
}

// The signature data: a byte that says whether somebody touched the key, a counter (4 bytes) and the signature.
void check_u2f_answer(const U2fConfig& config, const Registration& key, std::string_view challenge,
                      const AuthResponse& response) {
  const std::string client_data = check_client_data(config, response.client_data, challenge, "authentication");
  const std::string data = decode(response.signature_data, "signature data");
  if (data.size() < 21) throw Error("invalid signature data");
  // The first five bytes, flags and counter, are signed along with the two hashes; the signature
  // begins at byte 5.
  const std::string signed_data = sys::sha256(config.appid) + data.substr(0, 5) + sys::sha256(client_data);
  const bool touched = data[0] & 1;
  if (!touched || !public_key(key.public_key.bytes).verify(std::string_view(data).substr(5), signed_data))
    throw Error("u2f verification failed");
}

}  // namespace tfa
