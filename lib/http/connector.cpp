#include "http/connector.hpp"

#include <boost/asio/ip/tcp.hpp>
#include <netinet/tcp.h>

#include "async/connect.hpp"
#include "text/base64.hpp"
#include "text/utf8.hpp"

namespace http {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

constexpr auto kLookUpTime = 20s;
constexpr auto kConnectTime = 10s;  // for each address of a server
constexpr auto kHeadStart = 300ms;  // of each address before the next one
constexpr auto kPrepareTime = 20s;  // for the tunnel and the TLS handshake
constexpr std::size_t kMostProxyAnswer = 32768;

Async<std::vector<sys::Address>> resolve(std::string host) {
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  if (const auto ip = parse_ip(host)) {
    const asio::ip::tcp::endpoint endpoint(*ip, 0);
    co_return std::vector{sys::Address(endpoint.data(), endpoint.size())};
  }
  co_return co_await async::look_up(std::move(host));
}

void set_keepalive(Socket& socket, std::uint32_t seconds) {
  const int on = 1, idle = static_cast<int>(seconds), descriptor = socket.handle().native_handle();
  if (::setsockopt(descriptor, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) == 0)
    ::setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, &idle, sizeof idle);
}

// The first address that can be reached. A silent one holds up those after it by its head start only.
Async<std::shared_ptr<Socket>> connect_to_any(std::vector<sys::Address> addresses) {
  std::shared_ptr<Socket> first;
  std::exception_ptr failure = std::make_exception_ptr(Error("it has no address"));
  const async::Latch connected;
  const std::vector<async::Latch> failed(addresses.size());
  const auto attempt = [&](std::size_t i) -> Async<void> {
    if (i > 0) co_await async::race(async::sleep(i * kHeadStart), failed[i - 1].wait());
    try {
      first = co_await async::with_time_limit(kConnectTime, connect_to(addresses[i]));
      connected.set();
    } catch (const std::exception&) {
      failure = std::current_exception();
      failed[i].set();
    }
  };
  std::vector<Async<void>> attempts;
  for (std::size_t i = 0; i < addresses.size(); ++i) attempts.push_back(attempt(i));
  co_await async::race(async::all(std::move(attempts)), connected.wait());
  if (!first) std::rethrow_exception(failure);
  co_return first;
}

// `name` is what an error calls the server.
Async<std::shared_ptr<Socket>> connect(std::string host, std::uint16_t port, std::string name,
                                       std::uint32_t keepalive_secs) {
  try {
    std::vector<sys::Address> addresses = co_await async::with_time_limit(kLookUpTime, resolve(host));
    for (sys::Address& address : addresses) address = address.at_port(port);
    auto socket = co_await connect_to_any(std::move(addresses));
    set_keepalive(*socket, keepalive_secs);
    co_return socket;
  } catch (const std::exception& error) {
    throw ConnectError("error connecting to {} - {}", name, error.what());
  }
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
    std::string reason = error.what();
    if (const Fingerprint* refused = refused_fingerprint(handle))
      reason += fmt::format(" - the certificate has the fingerprint {}", refused->to_string());
    throw TlsError(SSL_get_verify_result(handle) != X509_V_OK, std::move(reason));
  }
}

Async<void> prepare(std::shared_ptr<Socket> socket, Server server, std::shared_ptr<const SimpleClientOptions> options) {
  if (options->proxy && !is_forwarded(server, *options))
    co_await open_tunnel(socket, server.authority(), *options->proxy);
  if (server.tls) co_await start_tls(socket, server.host, options);
}

}  // namespace

Async<std::shared_ptr<Socket>> connect_to(sys::Address address) {
  const asio::generic::stream_protocol protocol(address.get()->sa_family, 0);
  sys::Fd connected = co_await async::connect(address);
  co_return std::make_shared<Socket>(Socket::Handle(co_await asio::this_coro::executor, protocol, connected.release()));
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
