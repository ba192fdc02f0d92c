#include "acme/client.hpp"

#include "json/writer.hpp"
#include "keys/signed_token.hpp"
#include "sys/digest.hpp"
#include "text/base64.hpp"

namespace acme {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeLimit = 1min;       // for one exchange
constexpr std::size_t kMost = 1 << 20;  // bytes of an answer
constexpr int kAttempts = 3;

constexpr std::string_view kBadNonce = "urn:ietf:params:acme:error:badNonce",
                           kAlreadyRevoked = "urn:ietf:params:acme:error:alreadyRevoked";

struct Refusal : Error {
  explicit Refusal(const ErrorResponse& response) : Error("{}", response.text()), type(response.type) {}
  std::string type;
};

Error misbehaved(std::string_view how) { return Error("Acme Server API misbehaved: {}", how); }

// What the authority gives as the reason for refusing a request.
[[noreturn]] void refuse(const std::string& body, bool got_nonce) {
  ErrorResponse response;
  try {
    response = schema::read_json<ErrorResponse>(body);
  } catch (const Error& error) {
    throw Error("error status with improper error ACME response: {}", error.message());
  }
  if (response.type == kBadNonce && !got_nonce) throw misbehaved("badNonce without a new Replay-Nonce header");
  throw Refusal(response);
}

std::optional<std::string> readable_header(const http::Response& response, const char* name, const char* label) {
  if (!response.headers.find(name)) return {};
  if (const std::string* text = response.headers.text(name)) return *text;
  throw Error("received invalid {} header from ACME server: failed to convert header to a str", label);
}

template <class T>
T read_answer(std::string_view what, const std::string& body) try {
  return schema::read_json<T>(body);
} catch (const Error& error) {
  throw Error("bad response to {}: {}", what, error.message());
}

std::string decode_hmac_key(const std::string& text) {
  const bool standard = text.find_first_of("+/") != text.npos;
  auto key = standard ? text::from_base64(text) : text::from_base64_url(text);
  if (!key || (!standard && text.ends_with('='))) throw Error("the HMAC key is not valid base64");
  return std::move(*key);
}

ExternalAccountBinding bind_account(const AccountBinding& binding, const keys::Key& account, const std::string& url) {
  const keys::Key secret = keys::Key::hmac(decode_hmac_key(binding.hmac_key));
  const auto token = keys::sign_token(
      secret, fmt::format(R"({{"alg":"HS256","url":{},"kid":{}}})", json::quoted(url), json::quoted(binding.key_id)),
      keys::public_jwk(account));
  return {token.header, token.payload, token.signature};
}

struct Received {
  http::Response response;
  std::optional<std::string> body;  // unless it is too long
};

Async<Received> receive(const http::SimpleHttpClient& client, http::Request request) {
  Received received{co_await client.send(std::move(request)), {}};
  received.body = co_await received.response.body.read_all(kMost);
  co_return received;
}

std::string write_payload(const auto& record) { return schema::write_json(record, json::Writer::Order::declared); }

}  // namespace

AcmeClient::AcmeClient(std::string directory_url)
    : http_({.agent = "quorvex-acme-client/1.0", .keepalive_secs = 120}), directory_url_(std::move(directory_url)) {}

AcmeClient::AcmeClient(const AcmeAccountFile& account) : AcmeClient(account.directoryUrl) {
  account_ = {account.location, keys::Key::private_key_from_pem(account.key)};
}

const AcmeClient::Account& AcmeClient::account() const {
  if (!account_) throw Error("cannot use client without an account");
  return *account_;
}

Async<AcmeClient::Answer> AcmeClient::exchange(const char* purpose, http::Request request, std::vector<int> accepted) {
  if (!request.body.bytes().empty()) request.headers.set("Content-Type", "application/jose+json");
  const std::string url = request.target;
  Received received;
  try {
    received = co_await async::with_time_limit(kTimeLimit, receive(http_, std::move(request)));
  } catch (const async::TimedOut&) {
    throw Error("unable to {} at {}: no answer within a minute", purpose, url);
  } catch (const std::exception& error) {
    throw Error("unable to {} at {}: {}", purpose, url, error.what());
  }
  auto& [response, body] = received;
  if (!body) throw Error("failed to retrieve response body: it is longer than {} bytes", kMost);

  const auto nonce = readable_header(response, "Replay-Nonce", "replay-nonce");
  if (nonce) nonce_ = nonce;
  if (response.status < 200 || response.status > 299) refuse(*body, nonce.has_value());
  if (std::ranges::find(accepted, response.status) == accepted.end())
    throw misbehaved(fmt::format("ACME server responded with unexpected status code: {}", response.status));
  co_return Answer{std::move(*body), readable_header(response, "Location", "location")};
}

Async<DirectoryData> AcmeClient::fetch_directory() {
  if (!directory_) {
    const Answer answer = co_await exchange("read the directory", {.target = directory_url_}, {200});
    directory_ = schema::read_json<DirectoryData>(answer.body);
  }
  co_return *directory_;
}

Async<std::string> AcmeClient::next_nonce() {
  const DirectoryData directory = co_await fetch_directory();
  if (!nonce_) co_await exchange("get a nonce", {.method = "HEAD", .target = directory.newNonce}, {200, 204});
  if (!nonce_) throw misbehaved("no new nonce received from new nonce URL");
  co_return *nonce_;
}

// Without a URL, the account tells who it is by its key: it is just being made.
Async<AcmeClient::Answer> AcmeClient::post(const char* purpose, std::string url, std::string payload, int accepted) {
  const Account& own = account();
  const std::string who =
      own.url.empty() ? R"("jwk":)" + keys::public_jwk(own.key) : R"("kid":)" + json::quoted(own.url);
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const std::string header = fmt::format(R"({{"alg":"{}","nonce":{},"url":{},{}}})", keys::token_algorithm(own.key),
                                           json::quoted(co_await next_nonce()), json::quoted(url), who);
    const auto token = keys::sign_token(own.key, header, payload);
    try {
      co_return co_await exchange(purpose, {.method = "POST", .target = url, .body = token.to_json()}, {accepted});
    } catch (const Refusal& refusal) {
      if (refusal.type != kBadNonce) throw;  // otherwise it has brought a new one
    }
  }
  throw Error("kept getting a badNonce error!");
}

Async<AcmeAccountFile> AcmeClient::create_account(std::vector<std::string> contact, std::optional<std::string> tos_url,
                                                  std::optional<AccountBinding> binding) {
  const auto url = (co_await fetch_directory()).newAccount;
  if (!url) throw Error("no 'newAccount' URL specified by provider");
  const keys::Key key = keys::Key::generate_p256();
  AccountData wanted{.contact = std::move(contact)};
  if (tos_url) wanted.termsOfServiceAgreed = true;
  if (binding) wanted.externalAccountBinding = bind_account(*binding, key, *url);

  account_ = {"", key};
  const Answer answer = co_await post("register the account", *url, write_payload(wanted), 201);
  if (!answer.location) throw Error("missing Location header");
  account_->url = *answer.location;
  co_return AcmeAccountFile{.location = *answer.location,
                            .account = read_answer<AccountData>("account query or creation", answer.body),
                            .key = key.private_key_to_pem(),
                            .tos = std::move(tos_url),
                            .directoryUrl = directory_url_};
}

Async<AccountData> AcmeClient::update_account(std::string changes) {
  const Answer answer = co_await post("change the account", account().url, std::move(changes));
  co_return read_answer<AccountData>("account query or creation", answer.body);
}

Async<AcmeOrder> AcmeClient::place_order(std::vector<std::string> names) {
  const auto url = (co_await fetch_directory()).newOrder;
  if (names.empty()) throw Error("cannot make an empty order");
  if (!url) throw Error("no 'newOrder' URL specified by provider");
  OrderData wanted;
  for (std::string& name : names) wanted.identifiers.push_back({.value = std::move(name)});
  const Answer answer = co_await post("place the order", *url, write_payload(wanted), 201);
  if (!answer.location) throw Error("missing Location header");
  co_return AcmeOrder{*answer.location, read_answer<OrderData>("new-order query or creation", answer.body)};
}

Async<OrderData> AcmeClient::fetch_order(std::string url) {
  co_return schema::read_json<OrderData>((co_await post("look at the order", std::move(url), "")).body);
}

Async<Authorization> AcmeClient::fetch_authorization(std::string url) {
  co_return schema::read_json<Authorization>((co_await post("look at the validation", std::move(url), "")).body);
}

Async<void> AcmeClient::trigger_challenge(std::string url) {
  schema::read_json<Challenge>((co_await post("begin the validation", std::move(url), "{}")).body);
}

Async<void> AcmeClient::finalize_order(std::string url, std::string request) {
  co_await post("finalize the order", std::move(url), fmt::format(R"({{"csr":"{}"}})", text::to_base64_url(request)));
}

Async<std::string> AcmeClient::download_certificate(std::string url) {
  co_return (co_await post("download the certificate", std::move(url), "")).body;
}

Async<void> AcmeClient::revoke_certificate(std::string certificate) {
  const auto url = (co_await fetch_directory()).revokeCert;
  if (!url) throw Error("no 'revokeCert' URL specified by provider");
  try {
    co_await post("revoke the certificate", *url,
                  fmt::format(R"({{"certificate":"{}"}})", text::to_base64_url(certificate)));
  } catch (const Refusal& refusal) {
    if (refusal.type != kAlreadyRevoked) throw;
  }
}

std::string AcmeClient::key_authorization(std::string_view token) const {
  return fmt::format("{}.{}", token, keys::jwk_thumbprint(account().key));
}

std::string AcmeClient::dns_01_txt_value(std::string_view token) const {
  return text::to_base64_url(sys::sha256(key_authorization(token)));
}

}  // namespace acme
