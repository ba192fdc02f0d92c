/*
 * Logs users in at an OpenID Connect provider by the authorization code flow. Discovery fetches
 * the provider's metadata, then the keys at the address given there, and builds a client from both
 * and the realm's settings. The client makes the address for the browser, and later trades the
 * returned code for tokens, checks the ID token and adds the claims of the user info endpoint.
 * Both halves need the same LoginState, as the second proves what the first announced. All
 * requests go through one helper that limits their time and the size of the answer.
 */
#include "openid/client.hpp"

#include <algorithm>
#include <cstdlib>

#include "http/client.hpp"
#include "http/url.hpp"
#include "json/view.hpp"
#include "schema/property_string.hpp"
#include "sys/digest.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "text/quote.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

namespace openid {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeLimit = 30s;        // for one request
constexpr std::size_t kMost = 1 << 20;  // bytes of an answer
// Each token check builds key objects from the whole list again, so this bounds that work: 100
// keys pass, 101 are refused.
constexpr std::size_t kMostKeys = 100;
constexpr std::string_view kJson = "application/json";

// The lower-case name wins where both are set. The environment is read again for each request.
std::optional<http::ProxySettings> proxy() {
  for (const char* name : {"all_proxy", "ALL_PROXY"})
    if (const char* url = std::getenv(name)) return http::parse_proxy_url(url);
  return {};
}

struct Answer {
  int status;
  std::optional<std::string> type;  // without its parameters
  std::string body;
};

// Returns only when the whole body is read, so the time limit set around this call covers the body
// as well as the headers. The client lives in this coroutine until then.
Async<Answer> exchange(http::Request request) {
  const http::SimpleHttpClient client({.proxy = proxy()});
  http::Response response;
  try {
    response = co_await client.send(std::move(request));
  } catch (const std::exception& error) {
    throw Error("HTTP client request failed - {}", error.what());
  }
  Answer answer{.status = response.status};
  // Brings the type to one form for the comparisons in read_answer: "Application/JSON;
  // charset=utf-8" becomes "application/json". Without a semicolon, find gives npos and substr
  // keeps the whole text.
  if (const std::string* type = response.headers.text("Content-Type"))
    answer.type = text::to_lower(text::trim(std::string_view(*type).substr(0, type->find(';'))));
  try {
    auto body = co_await response.body.read_all(kMost);
    // Thrown within the try, so the handler below adds its prefix: "IO error - the answer is
    // longer than 1048576 bytes".
    if (!body) throw Error("the answer is longer than {} bytes", kMost);
    answer.body = std::move(*body);
  } catch (const std::exception& error) {
    throw Error("IO error - {}", error.what());
  }
  co_return answer;
}

Async<Answer> openid_http_request(http::Request request) {
  request.headers.set("Accept", std::string(kJson));
  co_return co_await async::with_time_limit(kTimeLimit, exchange(std::move(request)));
}

// An answer that names no content type goes on to the parser, which then decides. Parsing is
// handed to async::computing, and the task owns the body.
Async<JsonValue> read_answer(Answer answer, std::string_view other_type = kJson) {
  if (answer.type && answer.type != kJson && answer.type != other_type)
    throw Error("Unexpected response Content-Type: {}, should be `{}`", *answer.type, kJson);
  co_return co_await async::computing([body = std::move(answer.body)] { return json::parse(body); });
}

// The view other_type is still used after the request, so its text must last that long, as a
// literal does. Any status but 200 is an error, other 2xx ones included.
Async<JsonValue> fetch(std::string url, std::string_view other_type = kJson) {
  Answer answer = co_await openid_http_request({.target = url});
  if (answer.status != 200) throw Error("HTTP status code {} at {}", answer.status, url);
  co_return co_await read_answer(std::move(answer), other_type);
}

std::string configuration_url(std::string_view issuer) {
  // Drops one slash at most, so an issuer with a final slash and one without it lead to the same
  // address.
  if (issuer.ends_with('/')) issuer.remove_suffix(1);
  return fmt::format("{}/.well-known/openid-configuration", issuer);
}

using Parameters = std::vector<std::pair<std::string_view, std::string>>;

// Only values are escaped; names must be fit for a URL as they are. The pairs a, "1" and b, "x&y"
// give "a=1&b=x%26y".
std::string encode(const Parameters& parameters) {
  std::string out;
  for (const auto& [name, value] : parameters)
    out += fmt::format("{}{}={}", out.empty() ? "" : "&", name, text::percent_encode(value));
  return out;
}

std::string with_blanks(std::string_view list) { return fmt::format("{}", fmt::join(schema::split_list(list), " ")); }

bool holds(const std::vector<std::string_view>& list, std::string_view text) {
  return std::ranges::find(list, text) != list.end();
}

// The message is worded to follow a caller's prefix, as in "Failed to verify ID token: it has no
// 'nonce'".
std::string text_of(const JsonValue& claims, const char* name) {
  const auto text = json::View(claims)[name].text();
  if (!text) throw Error("it has no '{}'", name);
  return *text;
}

}  // namespace

Async<OpenIdClient> discover_realm_client(zek::OpenIdRealmConfig realm, std::string redirect_url) {
  // The result is dropped: the address is only put through the parser, before anything is sent to
  // the provider.
  http::parse_url(redirect_url);
  auto provider = schema::from_value<ProviderMetadata>(co_await fetch(configuration_url(realm.issuer_url)));
  // Compared to the letter, so a final slash counts here although configuration_url ignores it.
  // The ID token's "iss" is later held against the same name.
  if (provider.issuer != realm.issuer_url)
    throw Error("unexpected issuer URI `{}` (expected `{}`)", provider.issuer, realm.issuer_url);
  JsonValue keys = co_await fetch(provider.jwks_uri, "application/jwk-set+json");
  if (!keys.is_object() || !keys["keys"].is_array()) throw Error("the provider has no list of keys");
  if (keys["keys"].size() > kMostKeys) throw Error("the provider has more than {} keys", kMostKeys);
  co_return OpenIdClient(std::move(realm), std::move(redirect_url), std::move(provider), std::move(keys["keys"]));
}

OpenIdClient::OpenIdClient(zek::OpenIdRealmConfig realm, std::string redirect_url, ProviderMetadata provider,
                           JsonValue keys)
    : realm_(std::move(realm)),
      redirect_url_(std::move(redirect_url)),
      provider_(std::move(provider)),
      keys_(std::move(keys)) {}

// The provider learns only the SHA-256 of the verifier here. The verifier itself goes out with the
// code in exchange_code, which lets the provider match the two requests.
std::string OpenIdClient::authorization_url(const LoginState& state) const {
  Parameters parameters{{"response_type", "code"},
                        {"client_id", realm_.client_id},
                        {"redirect_uri", redirect_url_},
                        {"state", state.text},
                        {"nonce", state.nonce},
                        {"code_challenge", text::to_base64_url(sys::sha256(state.pkce_verifier))},
                        {"code_challenge_method", "S256"},
                        {"scope", with_blanks("openid " + realm_.scopes.value_or("email profile"))}};
  if (realm_.prompt) parameters.emplace_back("prompt", *realm_.prompt);
  if (std::string values = with_blanks(realm_.acr_values.value_or("")); !values.empty())
    parameters.emplace_back("acr_values", std::move(values));
  const std::string& url = provider_.authorization_endpoint;
  // An endpoint may have a query of its own, and then the parameters continue it with "&" instead
  // of starting a second one.
  return fmt::format("{}{}{}", url, url.contains('?') ? '&' : '?', encode(parameters));
}

struct OpenIdClient::TokenAnswer {
  std::string access_token;
  // Optional so that its absence gets an error of its own in verify_authorization_code, instead of
  // failing as a malformed answer.
  std::optional<std::string> id_token;

  static constexpr bool keeps_underscores = true;
  static constexpr auto fields() { return schema::members<&TokenAnswer::access_token, &TokenAnswer::id_token>; }
};

Async<OpenIdClient::TokenAnswer> OpenIdClient::exchange_code(std::string code, std::string verifier) const {
  if (!provider_.token_endpoint) throw Error("Configuration error for token endpoint: No token endpoint URL specified");
  Parameters parameters{{"grant_type", "authorization_code"},
                        {"code", std::move(code)},
                        {"code_verifier", std::move(verifier)},
                        {"redirect_uri", redirect_url_}};
  http::Request request{.method = "POST", .target = *provider_.token_endpoint};
  // With a key, the client names itself in the header; without one, it puts its id in the form. Id
  // and key are escaped before they are joined, so a colon within the id isn't taken for the
  // separator.
  if (realm_.client_key)
    request.headers.set("Authorization",
                        "Basic " + text::to_base64(fmt::format("{}:{}", text::percent_encode(realm_.client_id),
                                                               text::percent_encode(*realm_.client_key))));
  else
    parameters.emplace_back("client_id", realm_.client_id);
  request.headers.set("Content-Type", "application/x-www-form-urlencoded");
  request.body = encode(parameters);
  try {
    Answer answer = co_await openid_http_request(std::move(request));
    // Kept apart because the answer is moved away on the next line. The body is parsed before the
    // status is judged, since a refusal carries its reason in "error"; where that is missing, the
    // status number is reported.
    const int status = answer.status;
    const JsonValue result = co_await read_answer(std::move(answer));
    if (status != 200)
      throw Error("Server returned error response: {}",
                  text::on_one_line(json::View(result)["error"].text().value_or(std::to_string(status))));
    co_return schema::from_value<TokenAnswer>(result);
  } catch (const std::exception& error) {
    throw Error("Failed to contact token endpoint: {}", error.what());
  }
}

// By one of the provider's keys, or by the secret that it shares with us.
bool OpenIdClient::is_signed(const keys::SignedToken& token) const {
  std::vector<keys::Key> known;
  // An empty secret is left out, because a key made from it would be known to everyone.
  if (const std::string secret = realm_.client_key.value_or(""); !secret.empty())
    known.push_back(keys::Key::hmac(secret));
  for (const JsonValue& key : keys_) {
    try {
      known.push_back(keys::key_from_jwk(key));
    } catch (const Error&) {
      // One unusable key doesn't spoil the rest.
      continue;  // providers may have kinds of keys that we don't know
    }
  }
  return token.verify(known);
}

// The signature is checked before the payload is read, so no claim is used that the provider
// hasn't signed. The nonce ties the token to the login that asked for it.
JsonValue OpenIdClient::verify_id_token(const std::string& token, const std::string& nonce) const {
  const auto signed_token = keys::SignedToken::parse(token);
  if (!is_signed(signed_token)) throw Error("its signature is wrong");
  JsonValue claims = json::parse(text::from_base64_url(signed_token.payload).value_or(""));
  if (text_of(claims, "iss") != provider_.issuer) throw Error("it has another issuer");
  if (text_of(claims, "nonce") != nonce) throw Error("it belongs to another login");
  // Only tests that the claim is there; verify_authorization_code reads it again for the user info
  // request.
  text_of(claims, "sub");

  const JsonValue& expiry = claims["exp"];
  // There is no leeway: a token with "exp" 1000 passes at 999 and is refused at 1000.
  if (!expiry.is_number() || expiry.get<double>() <= static_cast<double>(sys::epoch_i64()))
    throw Error("it has expired");

  // "aud" may be one name or a list, so a single one is wrapped and both are treated alike. A
  // missing one becomes a list of null, which doesn't contain our id.
  const JsonValue own(realm_.client_id),
      audience = claims["aud"].is_array() ? claims["aud"] : JsonValue::array({claims["aud"]});
  // The views in others point into this string, so it has to stay alive beside them.
  const std::string accepted = realm_.audiences.value_or("");
  const auto others = schema::split_list(accepted);
  const auto is_accepted = [&](const JsonValue& each) {
    return each == own || (each.is_string() && holds(others, each.get_ref<const std::string&>()));
  };
  // Our own id must be among them, and the rest must be known to the realm. With client "a" and
  // audiences "b", ["a","b"] passes, ["b"] lacks our id, and ["a","c"] has a stranger.
  if (std::ranges::find(audience, own) == audience.end() || !std::ranges::all_of(audience, is_accepted))
    throw Error("it is for another audience");
  return claims;
}

Async<JsonValue> OpenIdClient::fetch_user_info(std::string access_token, std::string subject) const {
  if (!provider_.userinfo_endpoint) throw Error("No user info endpoint URL specified");
  // Names the stage that is under way, so that the one handler below can say where it failed. It
  // has to be set before each step that may throw.
  std::string_view failure = "Request failed";
  try {
    http::Request request{.target = *provider_.userinfo_endpoint};
    request.headers.set("Authorization", "Bearer " + access_token);
    Answer answer = co_await openid_http_request(std::move(request));
    failure = "Server returned invalid response: it is no success";
    if (answer.status != 200) throw Error("HTTP status code {}", answer.status);
    failure = "Failed to parse server response";
    JsonValue claims = co_await read_answer(std::move(answer));
    failure = "Failed to verify claims";
    // These claims are merged with those of the ID token, so both must be about the same user.
    if (text_of(claims, "sub") != subject) throw Error("they are about another user");
    co_return claims;
  } catch (const std::exception&) {
    throw with_context(fmt::format("Failed to contact userinfo endpoint: {}", failure));
  }
}

Async<JsonValue> OpenIdClient::verify_authorization_code(std::string code, LoginState state) const {
  const TokenAnswer answer = co_await exchange_code(std::move(code), state.pkce_verifier);
  if (!answer.id_token) throw Error("Server did not return an ID token");
  JsonValue claims;
  try {
    // The task gets copies of the client, token and nonce, and so depends on nothing in this
    // coroutine.
    claims = co_await async::computing([client = *this, token = *answer.id_token, nonce = state.nonce] {
      return client.verify_id_token(token, nonce);
    });
  } catch (const std::exception& error) {
    throw Error("Failed to verify ID token: {}", error.what());
  }
  const JsonValue more = co_await fetch_user_info(answer.access_token, text_of(claims, "sub"));
  // The signed claims win: an "email" in the ID token stays, and user info only fills in what is
  // absent or null.
  for (const auto& [name, value] : more.items())
    if (claims[name].is_null()) claims[name] = value;
  co_return claims;
}

}  // namespace openid
