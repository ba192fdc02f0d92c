#include "rest-server/rest.hpp"

#include "async/party.hpp"
#include "logging/log.hpp"
#include "rest-server/formatter.hpp"
#include "rest-server/pipeline.hpp"
#include "sys/time.hpp"
#include "text/url.hpp"
#include "text/utf8.hpp"

namespace rest_server {
namespace {

// The client that another daemon of ours speaks for: Forwarded: for="192.0.2.7:51000";
http::SocketAddress client_of(const ApiConfig& config, const http::Request& request) {
  const std::string* forwarded = config.trust_forwarded ? request.headers.text("Forwarded") : nullptr;
  if (!forwarded) return request.peer;
  constexpr std::string_view kStart = "for=\"";
  std::size_t start = forwarded->find(kStart);
  if (start == std::string::npos) return request.peer;
  std::string_view address = std::string_view(*forwarded).substr(start + kStart.size());
  return http::parse_socket_address(address.substr(0, address.find('"'))).value_or(request.peer);
}

// Formatting a time takes longer than answering a ping; it changes once a second.
std::string_view time_now() {
  static thread_local std::int64_t second = 0;
  static thread_local std::string text;
  if (std::int64_t now = sys::epoch_i64(); now != second) {
    second = now;
    text = sys::strftime_local("%d/%m/%Y:%H:%M:%S %z", now);
  }
  return text;
}

constexpr int kClientGone = 499;  // in the access log only

struct LogEntry {
  std::string method, target, agent;
  http::SocketAddress client;
};

constexpr std::size_t kMostShown = 512;  // bytes of a target: clients can repeat a long one with a few

// Parameters may stand in the query, passwords and tickets among them. The method says which are secret; what none
// knows is left out.
std::string shown_target(const ApiConfig& config, const http::Request& request) {
  const std::string_view target = std::string_view(request.target).substr(0, kMostShown);
  const std::size_t query = target.find('?');
  std::string shown(target.substr(0, query));
  const router::ApiMethod* method = query == target.npos ? nullptr : find_method(config, request);
  if (!method) return shown;
  char separator = '?';
  for (std::string_view parameter : text::split(target.substr(query + 1), '&')) {
    const std::string name = text::percent_decode(parameter.substr(0, parameter.find('=')));
    const auto* known = schema::lookup_property(*method->parameters, name);
    if (!known) continue;
    const auto* text = known->schema->as<schema::StringSchema>();
    shown += std::exchange(separator, '&');
    shown += text && text->is_secret ? name + "=***" : parameter;
  }
  return shown;
}

void log_answer(const ApiConfig& config, const LogEntry& entry, const http::Response& response) {
  if (response.logged) return;
  const std::string party = response.auth_id ? account_of(*response.auth_id) : entry.client.party();
  const logging::CountFor own(party);
  if (response.status != kClientGone && (response.status < 100 || response.status > 299)) {
    std::string_view reason = http::reason_phrase(response.status);
    logging::error("{} {}: {} {}: [client {}] {:.3072}", entry.method, entry.target, response.status,
                   reason.empty() ? "unknown reason" : reason, entry.client.text(),
                   response.error_message.value_or("request failed"));
  }
  if (!config.access_log) return;
  // Changes stay in the log, whatever else somebody fills it with. Whoever has no right can change only what is his.
  const bool is_change = response.auth_id && entry.method != "GET" && response.status / 100 == 2 && config.has_rights &&
                         config.has_rights(*response.auth_id);
  config.access_log(
      is_change ? "" : party,
      fmt::format("{} - {} [{}] \"{} {}\" {} {} {}", entry.client.ip_text(), response.auth_id.value_or("-"), time_now(),
                  entry.method, entry.target, response.status, response.body.size().value_or(0), entry.agent));
}

Async<http::Response> answer(std::shared_ptr<const ApiConfig> config, http::Request request,
                             http::SocketAddress client) {
  const std::string* agent = request.headers.text("User-Agent");
  LogEntry entry{.method = request.method.substr(0, 32),
                 .target = shown_target(*config, request),
                 .agent = agent ? agent->substr(0, 128) : "-",
                 .client = std::move(client)};
  http::Response response;
  try {
    response = co_await handle_api_request(*config, request, entry.client);
  } catch (...) {
    response = plain_error(std::current_exception());
  }
  if (response.status == 401 && !config->auth_cookie_name.empty())
    response.headers.set(
        "Set-Cookie",
        config->auth_cookie_name + "=; Expires=Thu, 01 Jan 1970 00:00:00 GMT; Secure; SameSite=Lax; HttpOnly; Path=/;");
  // Whatever went wrong because a request was given up, nobody need know.
  if (response.status >= 400 && !!(co_await boost::asio::this_coro::cancellation_state).cancelled())
    response.status = kClientGone;
  log_answer(*config, entry, response);
  co_return response;
}

}  // namespace

http::Service api_service(std::shared_ptr<const ApiConfig> config) {
  return [config = std::move(config)](http::Request request) {
    http::SocketAddress client = client_of(*config, request);
    const std::string party = client.party();
    return async::in_name_of(party, answer(config, std::move(request), std::move(client)));
  };
}

}  // namespace rest_server
