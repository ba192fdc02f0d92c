#include "http/client.hpp"

#include <boost/asio/use_awaitable.hpp>

#include "http/deflate.hpp"
#include "http/exchange.hpp"
#include "http/idle.hpp"
#include "http/websocket.hpp"
#include "sys/random.hpp"
#include "text/base64.hpp"
#include "text/quote.hpp"

namespace http {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

constexpr auto kSilence = 60s;
constexpr auto kShortlyIdle = 1s;

Response decode_content_encoding(Response response) {
  const std::string* encoding = response.headers.find("Content-Encoding");
  if (!encoding) return response;
  if (*encoding != "deflate") throw Error("Unknown encoding format: {}", text::on_one_line(*encoding));
  response.headers.remove("Content-Encoding");
  if (response.body.size() != 0) response.body = inflate(std::move(response.body));
  return response;
}

Async<std::optional<Response>> try_kept(std::shared_ptr<Socket> socket, const Request& request, Release release) {
  Request copy{.method = request.method, .target = request.target, .headers = request.headers};
  std::optional<Response> response;
  try {
    response = co_await exchange(std::move(socket), std::move(copy), kSilence, std::move(release));
  } catch (const async::TimedOut&) {
    throw;
  } catch (const std::exception&) {
    co_return std::nullopt;
  }
  co_return decode_content_encoding(std::move(*response));
}

// Makes the request ready for its server, or for the proxy before it.
Server address(Request& request, const SimpleClientOptions& options) {
  Url url = parse_url(request.target);
  if (url.scheme != "https" && url.scheme != "http")
    throw Error("the address begins with neither http:// nor https://");
  const bool tls = url.scheme == "https";
  Server server{tls, url.authority.host, url.authority.port.value_or(tls ? 443 : 80)};
  const bool forwarded = is_forwarded(server, options);
  request.target = forwarded ? server.url() + url.target.substr(1) : url.target;
  if (!request.headers.find("Host")) request.headers.add("Host", url.authority.port ? server.authority() : server.host);
  request.headers.set("User-Agent", options.agent);
  if (forwarded && options.proxy->credentials)
    request.headers.set("Proxy-Authorization", basic_authorization(*options.proxy->credentials));
  return server;
}

Async<Response> send_with(std::shared_ptr<const SimpleClientOptions> options, Request request) {
  const Server server = address(request, *options);
  auto& idle = IdleConnections::on(co_await asio::this_coro::executor);
  const IdleConnections::Key key{options, server};
  const auto release = [&idle, key](std::shared_ptr<Socket> socket) { idle.keep(key, std::move(socket)); };

  // The server may close a kept connection just when the next request is on its way. What only reads is then sent
  // again; anything else takes no connection that has waited for long.
  const bool reads = (request.method == "GET" || request.method == "HEAD") && request.body.size() == 0;
  auto socket = idle.take(key, reads ? kMostIdle : kShortlyIdle);
  if (socket && reads) {
    if (auto response = co_await try_kept(std::move(socket), request, release)) co_return std::move(*response);
  }
  if (!socket) socket = co_await open_connection(server, options);
  co_return decode_content_encoding(co_await exchange(std::move(socket), std::move(request), kSilence, release));
}

Async<std::shared_ptr<Stream>> open_websocket_with(std::shared_ptr<const SimpleClientOptions> options,
                                                   Request request) {
  const Server server = address(request, *options);
  request.headers.add("Sec-WebSocket-Version", "13");
  request.headers.add("Sec-WebSocket-Key", text::to_base64(sys::random_bytes(16)));
  auto socket = co_await open_connection(server, options);
  co_await upgrade(*socket, std::move(request), "websocket", kSilence);
  co_return std::make_shared<WebSocket>(std::move(socket), WebSocket::Side::client);
}

}  // namespace

SimpleHttpClient::SimpleHttpClient(SimpleClientOptions options)
    : options_(std::make_shared<const SimpleClientOptions>(std::move(options))) {}

Async<Response> SimpleHttpClient::send(Request request) const { return send_with(options_, std::move(request)); }

Async<std::shared_ptr<Stream>> SimpleHttpClient::open_websocket(Request request) const {
  return open_websocket_with(options_, std::move(request));
}

Async<std::shared_ptr<Stream>> open_stream(std::string host, std::uint16_t port) {
  co_return co_await open_connection({.tls = false, .host = std::move(host), .port = port},
                                     std::make_shared<SimpleClientOptions>());
}

Async<std::shared_ptr<Stream>> adopt_stream(int socket) {
  co_return std::make_shared<Socket>(
      Socket::Handle(co_await asio::this_coro::executor, asio::generic::stream_protocol(AF_INET, 0), socket));
}

Async<Response> send_over_unix_socket(std::string path, Request request) {
  if (path.empty() || path.front() == '\0') throw Error("empty path for unix socket");
  if (!request.headers.find("Host")) request.headers.add("Host", "localhost");
  co_return co_await exchange(co_await connect_to(sys::Address::of_path(path)), std::move(request));
}

}  // namespace http
