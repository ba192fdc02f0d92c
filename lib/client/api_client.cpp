#include "client/api_client.hpp"

#include "client/client_error.hpp"
#include "client/ticket.hpp"
#include "daemon/state.hpp"
#include "daemon/worker_task.hpp"
#include "http/url.hpp"
#include "json/reader.hpp"
#include "json/view.hpp"
#include "text/utf8.hpp"

namespace client {
namespace {

constexpr std::size_t kMostAnswer = 256 << 20, kMostExplanation = 1 << 20;

std::string url_of(const RemoteKind& kind, const std::string& host) {
  const http::Authority address = http::parse_authority(host);
  return fmt::format("https://{}:{}", address.host, address.port.value_or(kind.port));
}

// Inside a catch block.
ClientError transport_error() {
  const auto error = std::current_exception();
  if (const auto* known = find_error<ClientError>(error)) return *known;
  if (find_error<async::TimedOut>(error))
    return ClientError::with_cause(ClientError::TimedOut, "failed to perform API request: timed out");
  if (find_error<http::TlsError>(error))
    return ClientError::with_cause(
        ClientError::Connect,
        fmt::format("connection failed: Could not establish a TLS connection. Check whether the fingerprint matches or "
                    "the certificate on the remote is valid. The system log might also contain more information. "
                    "OpenSSL Error: {}",
                    message_of(error)));
  if (find_error<http::ConnectError>(error))
    return ClientError::with_cause(ClientError::Connect, fmt::format("connection failed: {}", message_of(error)));
  return ClientError(ClientError::Client, message_of(error));  // a cause would hand its HTTP status on to our callers
}

// Nothing where it is longer.
Async<std::optional<std::string>> read_body(http::Body body, std::size_t most) {
  try {
    co_return co_await body.read_all(most);
  } catch (const std::exception&) {
    throw transport_error();
  }
}

// A refusal explains itself in the envelope's message, or in its whole body.
std::string explanation(int status, std::string body) {
  try {
    const JsonValue envelope = json::parse(body);
    if (const auto message = envelope.find("message"); message != envelope.end() && message->is_string())
      return message->get<std::string>();
  } catch (const Error&) {
  }
  return body.empty() || !text::is_utf8(body) ? fmt::format("HTTP error {}", status) : body;
}

std::string hide(std::string_view secret, std::string text) {
  std::string shown;
  std::size_t start = 0;
  for (std::size_t found; (found = text.find(secret, start)) != text.npos; start = found + secret.size())
    shown.append(text, start, found - start).append("***");
  if (start == 0) return text;
  shown.append(text, start);
  return shown;
}

std::string hide_all(const std::set<std::string>& secrets, std::string text) {
  for (const std::string& secret : secrets)
    if (!secret.empty()) text = hide(secret, std::move(text));
  return text;
}

// Where a node has asked another one in vain, a successful answer may say so in its envelope.
void check_was_passed_on(const std::string& body) {
  if (body.size() > 2000 || !body.contains("status")) return;
  JsonValue envelope;
  try {
    envelope = json::parse(body);
  } catch (const Error&) {
    return;
  }
  const int status = static_cast<int>(json::View(envelope)["status"].integer().value_or(0));
  if (status >= ClientError::kNodeIsAway) throw ClientError::api(status, explanation(status, body));
}

// A silent remote must not hold up the end of the daemon. Only worker tasks go on until they are done.
template <class T>
Async<T> until_end_of_patience(Async<T> answer) {
  if (daemons::in_worker_task()) co_return co_await std::move(answer);
  auto first = co_await async::race(std::move(answer), daemons::end_of_patience_latch().wait());
  if (first.index() == 1) throw Error::http(503, "the remote did not answer before the daemon stopped");
  co_return std::get<0>(std::move(first));
}

class PatientSource : public http::Source {
 public:
  explicit PatientSource(http::Body body) : body_(std::move(body)) {}
  Async<std::string> next() override { return until_end_of_patience(body_.next()); }

 private:
  http::Body body_;
};

}  // namespace

http::Headers token_authentication(const RemoteKind& kind, std::string_view token, std::string_view secret) {
  return {{"Authorization", fmt::format("{}={}{}{}", kind.token_scheme, token, kind.token_separator, secret)}};
}

ApiClient::ApiClient(const RemoteKind& kind, NodeAddress node, http::Headers authentication,
                     std::chrono::milliseconds time_limit, Told told)
    : http_({.tls = {.fingerprint = std::move(node.fingerprint)}}),
      url_(url_of(kind, node.host)),
      authentication_(std::move(authentication)),
      time_limit_(time_limit),
      told_(std::move(told)) {}

// Whatever the node says passes here first: its answers, and what becomes an error.
Async<std::string> ApiClient::without_secrets(std::string text) const {
  std::set<std::string> told;
  if (told_) told = told_();
  if (told.empty() || text.size() < kLongAnswer) co_return hide_all(told, std::move(text));
  co_return co_await async::computing(
      [=, text = std::move(text)]() mutable { return hide_all(told, std::move(text)); });
}

Async<http::Response> ApiClient::send(http::Request request) {
  std::optional<http::Response> response;
  try {
    response = co_await http_.send(std::move(request));
  } catch (const std::exception&) {
    throw transport_error();
  }
  if (response->status == 401) throw ClientError(ClientError::Unauthorized, "unauthorized");
  if (response->status < 200 || response->status > 299) {
    auto body = co_await read_body(std::move(response->body), kMostExplanation);
    throw ClientError::api(response->status,
                           explanation(response->status, co_await without_secrets(std::move(body).value_or(""))));
  }
  co_return std::move(*response);
}

Async<CollectedResponse> ApiClient::collect(http::Request request, std::shared_ptr<AnswerMemory> memory) {
  CollectedResponse collected{.url = request.target.substr(0, request.target.find('?')), .memory = std::move(memory)};
  http::Response response = co_await send(std::move(request));
  collected.status = response.status;
  for (const auto& [name, value] : response.headers)
    if (text::equals_ignoring_case(name, "Set-Cookie")) collected.cookies.push_back(value.substr(0, value.find(';')));
  if (response.headers.find("Content-Type")) {
    const std::string* type = response.headers.text("Content-Type");
    if (!type) throw ClientError(ClientError::BadApi, "bad Content-Type header");
    collected.content_type = co_await without_secrets(*type);
  }
  auto body = co_await read_body(AnswerMemory::count(std::move(response.body), collected.memory), kMostAnswer);
  if (!body) throw ClientError::longer_than_allowed("the answer is longer than 256 MiB");
  collected.body = co_await without_secrets(std::move(*body));
  check_was_passed_on(collected.body);
  co_return collected;
}

Async<CollectedResponse> ApiClient::read(std::string path, LatestPiece latest) {
  return exchange({.method = "GET", .target = url_ + path, .headers = authentication_}, std::move(latest));
}

Async<CollectedResponse> ApiClient::call(std::string method, std::string path, std::optional<std::string> body) {
  http::Request request{.method = std::move(method), .target = url_ + path, .headers = authentication_};
  if (body) {
    request.headers.add("Content-Type", "application/json");
    request.body = std::move(*body);
  }
  return exchange(std::move(request), no_piece_yet());
}

Async<CollectedResponse> ApiClient::exchange(http::Request request, LatestPiece latest) {
  const bool reads = request.method == "GET";
  const auto memory = std::make_shared<AnswerMemory>(url_, std::move(latest));
  auto answer = async::with_time_limit(time_limit_, collect(std::move(request), memory));
  std::optional<ClientError> failure;
  try {
    co_return co_await (reads ? until_end_of_patience(std::move(answer)) : std::move(answer));
  } catch (const async::TimedOut&) {
    failure = transport_error();
    failure->too_long = memory->is_growing();
  } catch (const ClientError& error) {
    failure = error;
  }
  const bool timed_out = failure->kind == ClientError::TimedOut;
  if (failure->kind != ClientError::Client && (reads || !timed_out)) throw *failure;
  const std::string_view doubt = reads ? "" : " gave no answer, and may have done what it was asked";
  throw ClientError(failure->kind, fmt::format("{}{}: {}", url_, doubt, timed_out ? "timed out" : failure->message()));
}

Async<http::Response> ApiClient::call_streaming(std::string path) {
  http::Request request{.target = url_ + path, .headers = authentication_};
  request.headers.add("Accept", "application/json-seq");
  http::Response response = co_await until_end_of_patience(send(std::move(request)));
  response.body = http::Body(std::make_unique<PatientSource>(std::move(response.body)));
  co_return response;
}

Async<std::shared_ptr<http::Stream>> ApiClient::open_websocket(std::string path) {
  try {
    co_return co_await async::with_time_limit(
        time_limit_, http_.open_websocket({.target = url_ + path, .headers = authentication_}));
  } catch (const std::exception& error) {
    const auto* refusal = dynamic_cast<const Error*>(&error);
    if (refusal && refusal->status() != 0) throw ClientError::api(refusal->status(), refusal->message());
    throw transport_error();
  }
}

Async<std::shared_ptr<ApiClient>> log_in(RemoteKind kind, NodeAddress node, std::string userid, std::string password) {
  ApiClient nobody(kind, node, {});
  try {
    const auto response = co_await nobody.call("POST", "/api2/json/access/ticket",
                                               ticket_request(userid, std::move(password), kind.new_login_format));
    co_return std::make_shared<ApiClient>(kind, std::move(node), ticket_authentication(userid, response));
  } catch (const TicketError&) {
    throw with_context("authentication failed");
  } catch (const ClientError& error) {
    if (error.kind == ClientError::Unauthorized) throw with_context("authentication failed");
    throw;
  }
}

Async<std::optional<std::string>> probe_tls_certificate(RemoteKind kind, NodeAddress node) {
  http::SimpleClientOptions options;
  const auto untrusted = std::make_shared<std::optional<std::string>>();
  if (node.fingerprint)
    options.tls.fingerprint = node.fingerprint;
  else
    options.tls.probe = [untrusted](std::string pem) { *untrusted = std::move(pem); };
  const http::SimpleHttpClient client(std::move(options));
  try {
    // Whatever it answers, the server has shown its certificate.
    co_await async::with_time_limit(ApiClient::kTimeLimit, client.send({.target = url_of(kind, node.host) + "/"}));
  } catch (const std::exception&) {
    throw transport_error();
  }
  co_return std::move(*untrusted);
}

}  // namespace client
