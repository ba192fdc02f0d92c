#include "http/idle.hpp"

#include <boost/asio/io_context.hpp>
#include <openssl/err.h>
#include <sys/socket.h>

namespace http {

namespace asio = boost::asio;
using namespace std::chrono_literals;

constexpr auto kSweepTime = 10s;

asio::execution_context::id IdleConnections::id;

IdleConnections& IdleConnections::on(const async::Loop& loop) {
  return asio::use_service<IdleConnections>(asio::query(loop, asio::execution::context));
}

IdleConnections::IdleConnections(asio::execution_context& loop)
    : service(loop), timer_(static_cast<asio::io_context&>(loop)) {}

// A server that closes an idle connection tells so at once; anything else that it sends unasked is as bad.
static bool is_open(Socket& socket) {
  char next = 0;
  if (SSL* tls = socket.tls()) {
    ERR_clear_error();
    return SSL_get_error(tls, SSL_peek(tls, &next, 1)) == SSL_ERROR_WANT_READ;
  }
  return ::recv(socket.handle().native_handle(), &next, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN;
}

std::shared_ptr<Socket> IdleConnections::take(const Key& key, Clock::duration most) {
  while (true) {
    const auto behind = connections_.upper_bound(key);
    if (behind == connections_.begin()) return nullptr;
    const auto latest = std::prev(behind);
    if (latest->first != key || latest->second.since + most < Clock::now()) return nullptr;
    auto socket = std::move(latest->second.socket);
    connections_.erase(latest);
    if (is_open(*socket)) return socket;
  }
}

void IdleConnections::keep(Key key, std::shared_ptr<Socket> socket) {
  socket->read_until(Socket::kForever);
  if (connections_.empty()) sweep();
  connections_.emplace(std::move(key), Idle{std::move(socket), Clock::now()});
}

void IdleConnections::sweep() {
  timer_.expires_after(kSweepTime);
  timer_.async_wait([this](boost::system::error_code error) {
    if (error) return;
    std::erase_if(connections_, [](const auto& each) { return each.second.since + kMostIdle < Clock::now(); });
    if (!connections_.empty()) sweep();
  });
}

void IdleConnections::shutdown() {
  connections_.clear();
  timer_.cancel();
}

}  // namespace http
