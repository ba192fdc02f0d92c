#include "http/server.hpp"

#include <array>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <system_error>

#include "async/party.hpp"
#include "http/serve.hpp"
#include "logging/log.hpp"

namespace http {
namespace {

namespace asio = boost::asio;
using namespace std::chrono_literals;

constexpr auto kPauseAfterFailure = 100ms;  // accepting would fail again at once while no descriptor is free

std::size_t most_descriptors() {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  return limit.rlim_cur;
}

// What all connections of one listening socket share. It ends with the last of them.
struct Server {
  std::shared_ptr<TlsAcceptorSlot> tls;  // null without TLS
  Service service;
  AcceptorSettings settings;
  async::Latch shutdown, ended;
  mutable async::Stock pending{std::min(settings.pending_limit - 1, most_descriptors() / 4)};

  ~Server() { ended.set(); }
};
using SharedServer = std::shared_ptr<const Server>;

Async<Response> redirect_to_https(Request request) {
  const std::string* host = request.headers.text("Host");
  if (!host) co_return Response{.status = 400};
  const bool keeps_method = request.method != "GET" && request.method != "HEAD";
  co_return Response{.status = keeps_method ? 308 : 301, .headers = {{"Location", "https://" + *host}}};
}

SocketAddress address_of(const sockaddr_storage& storage) {
  namespace ip = asio::ip;
  if (storage.ss_family == AF_INET) {
    const auto& v4 = reinterpret_cast<const sockaddr_in&>(storage);
    return {ip::address_v4(ntohl(v4.sin_addr.s_addr)), ntohs(v4.sin_port)};
  }
  if (storage.ss_family == AF_INET6) {
    const auto& v6 = reinterpret_cast<const sockaddr_in6&>(storage);
    ip::address_v6::bytes_type bytes;
    std::copy_n(v6.sin6_addr.s6_addr, bytes.size(), bytes.begin());
    return {ip::address_v6(bytes), ntohs(v6.sin6_port)};
  }
  return {ip::address_v4(), 807};  // a unix socket has no address; logs show this one for it
}

// Idle connections give way before the daemon runs out of descriptors, of which its own work needs some, too. The
// system always gives out the lowest free number.
bool runs_short_of_descriptors(int latest, std::size_t most) {
  return static_cast<std::size_t>(latest) >= most - std::min<std::size_t>(most / 4, 1024);
}

struct Accepted {
  Socket::Handle handle;
  SocketAddress peer;

  void set_option(int level, int name, int value, const char* what) {
    if (::setsockopt(handle.native_handle(), level, name, &value, sizeof value) == 0) return;
    throw Error("[{}] error while setting {} on socket", peer.text(), what);
  }
};

// The next waiting connection, already on the loop that will serve it; nothing if none is waiting.
std::optional<Accepted> accept_connection(int listener, const AcceptorSettings& settings) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  const int taken = ::accept4(listener, reinterpret_cast<sockaddr*>(&address), &size, SOCK_CLOEXEC | SOCK_NONBLOCK);
  if (taken < 0 && errno == EAGAIN) return {};
  if (taken < 0) throw Error("error while accepting tcp stream");
  const int family = address.ss_family;
  Accepted accepted{{async::next_loop(), asio::generic::stream_protocol(family, 0), taken}, address_of(address)};
  if (family != AF_UNIX) {
    accepted.set_option(IPPROTO_TCP, TCP_NODELAY, 1, "TCP_NODELAY");
    accepted.set_option(SOL_SOCKET, SO_KEEPALIVE, 1, "SO_KEEPALIVE");
    accepted.set_option(IPPROTO_TCP, TCP_KEEPIDLE, static_cast<int>(settings.keepalive_idle.count()), "SO_KEEPALIVE");
  }
  return accepted;
}

// Connections between accept and the end of their TLS handshake: thousands that never say a word lock nobody out. The
// place must be given back before the socket is closed, or the next one with its number could be rejected.
std::shared_ptr<void> take_place(async::Stock& pending, int descriptor, const SocketAddress& peer) {
  const auto place = std::make_shared<async::Holding>(pending, peer.party(), [=] {
    logging::error("[{}] connection rejected - too many open connections", peer.text());
    ::shutdown(descriptor, SHUT_RDWR);
  });
  place->hold(1);
  return place;
}

// Looks at the first bytes without taking them: whoever serves the connection reads them again.
Async<bool> starts_tls(Socket& socket) {
  constexpr int kHeader = 5;  // of a TLS record
  std::array<unsigned char, kHeader> head{};
  socket.read_until(Clock::now() + kDetectionTime);
  socket.handle().set_option(asio::socket_base::receive_low_watermark(kHeader));
  co_await socket.wait_for_input();
  socket.handle().set_option(asio::socket_base::receive_low_watermark(1));
  if (::recv(socket.handle().native_handle(), head.data(), head.size(), MSG_PEEK) != kHeader)
    throw Error("the client closed the connection");
  co_return head[0] == 0x16 && head[1] == 3 && (head[3] << 8 | head[4]) <= 0x4000;
}

// A failure that every port scanner causes: worth a line only while debugging.
struct HandshakeError : Error {
  using Error::Error;
};

// False if the client speaks plain HTTP.
Async<bool> start_tls(const Server& server, Socket& socket) {
  bool tls = false;
  try {
    tls = co_await starts_tls(socket);
  } catch (const async::TimedOut&) {
    throw Error("failed to check for TLS handshake: timed out while waiting for client to initiate TLS handshake");
  } catch (const std::exception&) {
    throw Error("failed to check for TLS handshake: couldn't peek into incoming TCP stream");
  }
  if (!tls) co_return false;

  Tls session(SSL_new(server.tls->context().get()));
  if (!session) throw Error("failed to create Ssl object from Acceptor context - {}", take_tls_error());
  SSL_set_accept_state(session.get());
  socket.read_until(Clock::now() + kHandshakeTime);
  try {
    co_await socket.handshake(std::move(session));
  } catch (const async::TimedOut&) {
    throw HandshakeError("https handshake timeout");
  } catch (const std::exception& error) {
    throw HandshakeError("https handshake failed - {}", error.what());
  }
  co_return true;
}

// An error means that the client went away, was too slow or didn't speak HTTP: nothing that anybody here could mend.
Async<void> serve_requests(SharedServer server, std::shared_ptr<Socket> socket, SocketAddress peer, bool redirected) {
  static const Service redirect = redirect_to_https;
  co_await serve(std::move(socket), std::move(peer), redirected ? redirect : server->service, server->shutdown);
}

Async<void> open_connection(SharedServer server, Accepted accepted) {
  const auto socket = std::make_shared<Socket>(std::move(accepted.handle));
  socket->end_after(server->settings.last_moment);
  auto pending = take_place(server->pending, socket->handle().native_handle(), accepted.peer);
  bool redirected = false;
  try {
    redirected = server->tls && !co_await start_tls(*server, *socket);
  } catch (const std::exception& error) {
    if (server->settings.debug || !dynamic_cast<const HandshakeError*>(&error))
      logging::error("[{}] {}", accepted.peer.text(), error.what());
    co_return;
  }
  pending.reset();
  socket->memory.count_for(accepted.peer.party(), socket->handle().native_handle());
  socket->serving.start(co_await asio::this_coro::executor, serve_requests(server, socket, accepted.peer, redirected));
}

Async<void> wait_for_connection(asio::posix::stream_descriptor& listening) {
  co_await listening.async_wait(asio::posix::descriptor_base::wait_read, asio::use_awaitable);
}

Async<void> accept_connections(int listener, SharedServer server) {
  constexpr int kAtOnce = 64;  // then the loop's own connections have their turn
  const AcceptorSettings& settings = server->settings;
  asio::posix::stream_descriptor listening(co_await asio::this_coro::executor, listener);
  listening.native_non_blocking(true);
  while (!server->shutdown.is_set()) {
    co_await async::race(wait_for_connection(listening), server->shutdown.wait());
    bool failed = false;
    try {
      for (int i = 0; i < kAtOnce && !server->shutdown.is_set(); ++i) {
        auto accepted = accept_connection(listener, settings);
        if (!accepted) break;
        if (runs_short_of_descriptors(accepted->handle.native_handle(), most_descriptors()))
          ClientMemory::end_largest();
        const async::Loop loop = async::in_name_of(accepted->peer.party(), accepted->handle.get_executor());
        async::spawn(loop, open_connection(server, std::move(*accepted)));
      }
    } catch (const std::exception& error) {
      logging::error("couldn't set up TCP socket: {}", error.what());
      failed = true;
    }
    if (!failed) continue;
    ClientMemory::end_largest();
    co_await async::sleep(kPauseAfterFailure);
  }
}

Async<void> run(int listener, std::shared_ptr<Server> server) {
  const async::Latch ended = server->ended, port_free = server->settings.port_free;
  co_await accept_connections(listener, std::move(server));
  port_free.set();
  co_await ended.wait();
}

}  // namespace

Async<void> serve_tls(int listener, std::shared_ptr<TlsAcceptorSlot> tls, Service service, AcceptorSettings settings,
                      async::Latch shutdown) {
  return run(listener, std::make_shared<Server>(std::move(tls), std::move(service), settings, shutdown));
}

Async<void> serve_plain(int listener, Service service, AcceptorSettings settings, async::Latch shutdown) {
  return serve_tls(listener, nullptr, std::move(service), settings, std::move(shutdown));
}

}  // namespace http
