/*
 * Registers security keys by WebAuthn and checks their answers at login. A start method makes a
 * state with a random challenge, which the caller keeps; creation_options or request_options turns
 * it into what the browser needs, and the finish method checks the answer against that challenge.
 * Both finish methods compare identity, client data and key data, the last read by KeyData from
 * fixed positions, before they accept a signature, and throw on the first mismatch. SiteOrigin
 * brings origins into one form, so that they can be compared.
 */
#include "tfa/webauthn.hpp"

#include "cbor/value.hpp"
#include "sys/digest.hpp"
#include "sys/random.hpp"
#include "text/base64.hpp"
#include "text/utf8.hpp"
#include "tfa/challenges.hpp"
#include "tfa/client_data.hpp"

namespace tfa {
namespace {

std::optional<std::uint16_t> default_port(std::string_view scheme) {
  if (scheme == "https") return 443;
  if (scheme == "http") return 80;
  return std::nullopt;
}

Bytes new_challenge() { return {sys::random_bytes(32)}; }

std::vector<CredentialDescriptor> describe_credentials(const std::vector<Bytes>& ids) {
  std::vector<CredentialDescriptor> list;
  for (const Bytes& id : ids) list.push_back({.id = id});
  return list;
}

// What the key itself says: the hash of the site's id (32 bytes), flags, a counter (4 bytes). In a registration follow
// the kind of key (16 bytes), the credential's id with its length before it, and the public key.
class KeyData {
 public:
  // 37 is 32 + 1 + 4, so the accessors for hash, flags and counter need no check of their own.
  // Only a view is kept: the bytes must outlive this object.
  explicit KeyData(std::string_view bytes) : bytes_(bytes) {
    if (bytes.size() < 37) throw Error("authenticator data too short");
  }
  std::string_view site_hash() const { return bytes_.substr(0, 32); }
  bool is_set(unsigned char flag) const { return bytes_[32] & flag; }
  std::uint32_t counter() const { return static_cast<std::uint32_t>(number(33, 4)); }

  std::pair<std::string_view, CredentialPublicKey> new_credential() const {
    if (!is_set(kHasCredential) || bytes_.size() < 55) throw Error("no credential in authenticator data");
    // The length stands at 37 + 16 = 53 and takes two bytes, so the id begins at 55.
    const std::size_t size = number(53, 2);
    // At least one byte must remain for the public key. With an id of 16 bytes, the key begins at
    // 71.
    if (size == 0 || size > 1023 || size >= bytes_.size() - 55) throw Error("invalid size of credential id");
    std::string_view key = bytes_.substr(55 + size);
    return {bytes_.substr(55, size), CredentialPublicKey::from_cose(cbor::take(key))};
  }

  // Masks for the single bits of the flag byte at position 32.
  static constexpr unsigned char kTouched = 1, kBackupEligible = 8, kBackedUp = 16, kHasCredential = 64;

 private:
  std::size_t number(std::size_t position, std::size_t size) const {
    std::size_t value = 0;
    // Highest byte first: 1 and 2 give 258. The cast keeps bytes from 128 on from being taken as
    // negative.
    for (char byte : bytes_.substr(position, size)) value = value << 8 | static_cast<unsigned char>(byte);
    return value;
  }
  std::string_view bytes_;
};

void check_identity(const auto& answer) {
  if (answer.type != "public-key" || answer.id != answer.raw_id) throw Error("invalid credential");
}

}  // namespace

// Brings the origin into the form that covers() relies on: host in lower case, and no port if it
// is the scheme's default.
SiteOrigin SiteOrigin::parse(std::string_view text) {
  SiteOrigin origin;
  origin.url_ = http::parse_url(text);
  auto& [scheme, authority, target] = origin.url_;
  if (scheme.empty()) throw Error("relative URL without a base");
  authority.host = text::to_lower(authority.host);
  if (authority.port == default_port(scheme)) authority.port.reset();
  return origin;
}

std::string SiteOrigin::to_string() const {
  const auto& [scheme, authority, target] = url_;
  return fmt::format("{}://{}{}{}{}", scheme, authority.user_info ? *authority.user_info + "@" : "", authority.host,
                     authority.port ? fmt::format(":{}", *authority.port) : "", target);
}

// Cuts the domain off the end and looks at what is left: for x.org, "a.x.org" leaves "a." and is
// within, "ax.org" leaves "a" and is not. An empty domain contains only an empty host.
static bool is_within(std::string_view host, std::string_view domain) {
  if (!host.ends_with(domain)) return false;
  host.remove_suffix(domain.size());
  return host.empty() || (host.ends_with('.') && !domain.empty());
}

// Works in one direction: x.org covers a.x.org, but not the other way round. Scheme and port must
// be equal, while the path is ignored.
bool SiteOrigin::covers(const SiteOrigin& other, bool with_subdomains) const {
  return url_.scheme == other.url_.scheme && url_.authority.port == other.url_.authority.port &&
         (host() == other.host() || (with_subdomains && is_within(other.host(), host())));
}

// The id must be the origin's host or a domain above it: login.x.org may use x.org, but not y.org.
// As the constructor passes through here, the other methods can use config_.origin without asking
// whether it is there.
static const WebauthnConfig& usable(const std::optional<WebauthnConfig>& config) {
  if (!config) throw Error("no webauthn configuration available");
  if (!config->origin) throw Error("the webauthn configuration has no origin");
  if (!is_within(config->origin->host(), config->id))
    throw Error("the id of the webauthn configuration is not the domain of its origin");
  return *config;
}

RelyingParty::RelyingParty(const std::optional<WebauthnConfig>& config) : config_(usable(config)) {}

void RelyingParty::check_client_data(std::string_view json, std::string_view type, const Bytes& challenge) const {
  const ClientData data = ClientData::parse(json);
  // Keeps an answer made for a registration from serving as a login, and the reverse.
  if (data.type != type) throw Error("the answer is of another kind");
  if (data.challenge != text::to_base64_url(challenge)) throw Error("the challenge did not match");
  // Unless the configuration says otherwise, subdomains of its origin are accepted, too.
  if (!config_.origin->covers(SiteOrigin::parse(data.origin), config_.allow_subdomains.value_or(true)))
    throw Error("the origin did not match: {}", data.origin);
}

void RelyingParty::check_key_data(std::string_view bytes) const {
  const KeyData data(bytes);
  // The key knows the site by the hash of its id, not by the origin that the browser reports.
  if (data.site_hash() != sys::sha256(config_.id)) throw Error("the answer is for another site");
  if (!data.is_set(KeyData::kTouched)) throw Error("nobody touched the security key");
}

// The known credentials are passed on to the browser as those to exclude, so that a key isn't
// registered twice. finish_registration accepts only the algorithms listed here.
RegistrationCeremonyState RelyingParty::start_registration(std::vector<Bytes> known_credentials) {
  return {.exclude_credentials = std::move(known_credentials),
          .challenge = new_challenge(),
          .credential_algorithms = {CoseAlgorithm::es256, CoseAlgorithm::eddsa, CoseAlgorithm::rs256}};
}

std::string RelyingParty::creation_options(const RegistrationCeremonyState& state, std::string_view user) const {
  // Quotes and escapes the values, since the text below is put together by hand and a user's name
  // may contain quotes.
  auto json = [](const auto& value) { return schema::write_json(value, json::Writer::Order::declared); };
  std::string algorithms;
  for (CoseAlgorithm algorithm : state.credential_algorithms)
    algorithms +=
        fmt::format(R"({}{{"type":"public-key","alg":{}}})", algorithms.empty() ? "" : ",", cose_number(algorithm));
  const std::string name = json(std::string(user));
  // Doubled braces stand for single ones in the result. The user's id is random and new with each
  // call, so nothing can be looked up by it later. The timeout is in milliseconds.
  return fmt::format(R"({{"publicKey":{{"rp":{{"name":{},"id":{}}},"user":{{"id":{},"name":{},"displayName":{}}},)"
                     R"("challenge":{},"pubKeyCredParams":[{}],"timeout":{},"excludeCredentials":{},)"
                     R"("authenticatorSelection":{{"requireResidentKey":false,"userVerification":"discouraged"}},)"
                     R"("attestation":"none"}}}})",
                     json(config_.rp), json(config_.id), json(Bytes{sys::random_bytes(16)}), name, name,
                     json(state.challenge), algorithms, kChallengeSeconds * 1000,
                     json(describe_credentials(state.exclude_credentials)));
}

// Nobody vouches for the key ("none"), or the key signs for itself ("packed").
WebauthnCredential RelyingParty::finish_registration(const RegistrationCeremonyState& state,
                                                     const PublicKeyCredential<AttestationResponse>& answer) const {
  check_identity(answer);
  check_client_data(answer.response.client_data, "webauthn.create", state.challenge);
  const cbor::Value attestation = cbor::parse(answer.response.attestation);
  const auto& bytes = attestation.at("authData").as<cbor::Bytes>();
  check_key_data(bytes);
  const KeyData data(bytes);
  auto [id, key] = data.new_credential();
  // The id stands in the answer and again within the key's own data; both must name the same
  // credential.
  if (id != answer.raw_id) throw Error("invalid credential");
  if (std::ranges::find(state.credential_algorithms, key.type_) == state.credential_algorithms.end())
    throw Error("unsupported signature algorithm");

  const cbor::Value& statement = attestation.at("attStmt");
  const auto& format = attestation.at("fmt").as<std::string>();
  // With "x5c", somebody else's certificate would vouch for the key; such a statement falls
  // through to the refusal below. Without it, the new key itself must have signed the key data
  // followed by the hash of the client data, using the algorithm it was made for.
  if (format == "packed" && !statement.find("x5c")) {
    if (statement.at("alg").as<std::int64_t>() != cose_number(key.type_) ||
        !key.verify(statement.at("sig").as<cbor::Bytes>(), bytes + sys::sha256(answer.response.client_data)))
      throw Error("verification failed");
  } else if (format != "none") {
    throw Error("attestation of the kind '{}' is not supported", format);
  }
  key.verify("", "");  // refuses numbers that are no key
  return {answer.raw_id, std::move(key), data.counter(), data.is_set(KeyData::kBackupEligible),
          data.is_set(KeyData::kBackedUp)};
}

// Copies what is known of each credential into the state, from which request_options takes the ids
// that the browser may use.
AuthenticationCeremonyState RelyingParty::start_authentication(const std::vector<WebauthnCredential>& credentials) {
  AuthenticationCeremonyState state{.challenge = new_challenge()};
  for (const WebauthnCredential& credential : credentials)
    state.credentials.push_back({.cred_id = credential.cred_id,
                                 .cred = credential.cred,
                                 .counter = credential.counter,
                                 .backup_eligible = credential.backup_eligible,
                                 .backup_state = credential.backup_state});
  return state;
}

WebauthnRequest RelyingParty::request_options(const AuthenticationCeremonyState& state) const {
  std::vector<Bytes> ids;
  for (const FullCredential& credential : state.credentials) ids.push_back(credential.cred_id);
  return {{.challenge = state.challenge,
           .timeout = kChallengeSeconds * 1000,
           .rp_id = config_.id,
           .allow_credentials = describe_credentials(ids)}};
}

// Whether a credential is backed up may change at any time, and doesn't matter here.
void RelyingParty::finish_authentication(const Bytes& challenge, const WebauthnCredential& credential,
                                         const PublicKeyCredential<AssertionResponse>& answer) const {
  check_identity(answer);
  // The names follow the order in which the response declares its members.
  const auto& [key_data, client_data, signature] = answer.response;
  check_client_data(client_data, "webauthn.get", challenge);
  check_key_data(key_data);
  // The signature covers the raw bytes as received, so neither counter nor challenge can be
  // exchanged afterwards.
  if (!credential.cred.verify(signature, key_data + sys::sha256(client_data))) throw Error("verification failed");
  // A counter that stands still is that of a copy, unless the key has none.
  const std::uint32_t counter = KeyData(key_data).counter();
  // With 7 stored, 8 passes while 7 and 0 are refused; 0 after 0 passes. The credential is const
  // here, so it is up to the caller to store the new counter for the next comparison.
  if ((counter || credential.counter) && counter <= credential.counter) throw Error("the security key was copied");
}

}  // namespace tfa
