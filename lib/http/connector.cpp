#include "http/connector.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <netdb.h>
#include <netinet/tcp.h>

#include "text/base64.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace http {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using namespace std::chrono_literals;

constexpr auto kLookUpTime = 20s;
constexpr auto kConnectTime = 10s;  // for each address of a server
constexpr auto kPrepareTime = 20s;  // for the tunnel and the TLS handshake
constexpr std::size_t kMostProxyAnswer = 32768;

// Asio's own resolver answers one question at a time.
std::vector<tcp::endpoint> look_up(const std::string& host, std::uint16_t port) {
  addrinfo* found = nullptr;
  const addrinfo wanted{.ai_socktype = SOCK_STREAM};
  const int failed = ::getaddrinfo(host.c_str(), nullptr, &wanted, &found);
  if (failed) throw Error("failed to lookup address information: {}", ::gai_strerror(failed));
  const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owner(found, ::freeaddrinfo);
  std::vector<tcp::endpoint> endpoints;
  for (; found; found = found->ai_next) {
    tcp::endpoint endpoint;
    endpoint.resize(found->ai_addrlen);
    std::copy_n(reinterpret_cast<const std::byte*>(found->ai_addr), found->ai_addrlen,
                reinterpret_cast<std::byte*>(endpoint.data()));
    endpoint.port(port);
    endpoints.push_back(endpoint);
  }
  return endpoints;
}

Async<std::vector<tcp::endpoint>> resolve(std::string host, std::uint16_t port) {
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  if (const auto ip = parse_ip(host)) co_return std::vector{tcp::endpoint(*ip, port)};
  co_return co_await async::blocking([host, port] { return look_up(host, port); });
}

void set_keepalive(Socket::Handle& handle, std::uint32_t seconds) {
  const int on = 1, idle = static_cast<int>(seconds);
  if (::setsockopt(handle.native_handle(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) == 0)
    ::setsockopt(handle.native_handle(), IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof idle);
}

// Tries the addresses one after the other. `name` is what an error calls the server.
Async<std::shared_ptr<Socket>> connect(std::string host, std::uint16_t port, std::string name,
                                       std::uint32_t keepalive_secs) {
  std::string failure = "it has no address";
  try {
    for (const auto& endpoint : co_await async::with_time_limit(kLookUpTime, resolve(host, port))) {
      try {
        auto handle = co_await async::with_time_limit(kConnectTime, connect_to(endpoint));
        set_keepalive(handle, keepalive_secs);
        co_return std::make_shared<Socket>(std::move(handle));
      } catch (const std::exception& error) {
        failure = error.what();
      }
    }
  } catch (const std::exception& error) {
    failure = error.what();
  }
  throw ConnectError("error connecting to {} - {}", name, failure);
}

Async<void> read_tunnel_answer(Socket& socket) {
  while (true) {
    // An early end shows again in the next step.
    if (!co_await socket.fill()) co_return;
    const std::string_view answer = socket.input;
    const auto end = answer.find("\r\n\r\n");
    if (end != std::string_view::npos) {
      const auto status = answer.substr(0, answer.find("\r\n"));
      if (!status.starts_with("HTTP/1.1 200") && !status.starts_with("HTTP/1.0 200"))
        throw ConnectError("proxy connect failed - invalid status: {}", text::to_utf8(status));
      if (end + 4 != answer.size()) throw ConnectError("unexpected data after connect response");
      socket.input.clear();
      co_return;
    }
    if (answer.size() > kMostProxyAnswer) throw ConnectError("too many bytes");
  }
}

Async<void> open_tunnel(std::shared_ptr<Socket> socket, std::string server, ProxySettings proxy) {
  std::string request = fmt::format("CONNECT {} HTTP/1.1\r\n", server);
  if (proxy.credentials) request += fmt::format("Proxy-Authorization: {}\r\n", basic_authorization(*proxy.credentials));
  request += fmt::format("Host: {}\r\n\r\n", server);
  co_await socket->write(std::move(request));
  co_await read_tunnel_answer(*socket);
}

Async<void> start_tls(std::shared_ptr<Socket> socket, std::string host,
                      std::shared_ptr<const SimpleClientOptions> options) {
  Tls tls = prepare_tls(options->tls, host);
  const SSL* handle = tls.get();
  try {
    co_await socket->handshake(std::move(tls));
  } catch (const std::exception& error) {
    throw TlsError(SSL_get_verify_result(handle) != X509_V_OK, error.what());
  }
}

Async<void> prepare(std::shared_ptr<Socket> socket, Server server, std::shared_ptr<const SimpleClientOptions> options) {
  if (options->proxy && !is_forwarded(server, *options))
    co_await open_tunnel(socket, server.authority(), *options->proxy);
  if (server.tls) co_await start_tls(socket, server.host, options);
}

}  // namespace

Async<Socket::Handle> connect_to(asio::generic::stream_protocol::endpoint endpoint) {
  Socket::Handle handle(co_await asio::this_coro::executor);
  const auto [error] = co_await handle.async_connect(endpoint, asio::as_tuple(asio::use_awaitable));
  if (error) throw SystemError(error.value());
  co_return handle;
}

bool is_forwarded(const Server& server, const SimpleClientOptions& options) {
  return options.proxy && !options.proxy->always_tunnel && !server.tls;
}

std::string basic_authorization(std::string_view credentials) { return "Basic " + text::to_base64(credentials); }

Async<std::shared_ptr<Socket>> open_connection(Server server, std::shared_ptr<const SimpleClientOptions> options) {
  const auto& proxy = options->proxy;
  auto socket = proxy ? co_await connect(proxy->host, proxy->port, format_authority(proxy->host, proxy->port),
                                         options->keepalive_secs)
                      : co_await connect(server.host, server.port, server.url(), options->keepalive_secs);
  try {
    co_await async::with_time_limit(kPrepareTime, prepare(socket, server, options));
  } catch (const ConnectError&) {
    throw;
  } catch (const std::exception& error) {
    throw ConnectError("error connecting to {} - {}", server.url(), error.what());
  }
  co_return socket;
}

}  // namespace http
