/*
 * Moves bytes between an LDAP client and its server through a non-blocking socket, while the
 * caller sees calls that block. The constructor resolves the host and connects; start_tls() may
 * then put TLS on top, whose traffic comes back through a BIO into the same receive() and send().
 * Both of these go through move(), which polls until the deadline. Setting up throws on failure,
 * whereas read() and write() return -1 and leave the reason in `failure`.
 */
#include "ldap/transport.hpp"

#include <openssl/ssl.h>
#include <poll.h>
#include <span>
#include <sys/socket.h>

#include "async/connect.hpp"
#include "keys/openssl.hpp"
#include "text/system_error.hpp"

namespace ldap_client {
namespace {

using Clock = Transport::Clock;

// Applies even when the deadline is further off: with ten minutes left, a server silent for one
// minute is given up.
constexpr auto kSilence = std::chrono::minutes(1);           // after which nothing more is expected
constexpr auto kHeadStart = std::chrono::milliseconds(300);  // of each address before the next one
constexpr std::string_view kTimeout = "timeout: the LDAP server did not answer in time";

// Until one of them is ready.
bool wait_for(std::span<pollfd> sockets, Clock::time_point deadline) {
  while (true) {
    // Counted anew after a signal, so that interruptions don't lengthen the wait. Rounding up
    // turns 0.4 ms left into 1 ms; as 0 it would end the wait before the deadline.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    const int ready = left > 0 ? ::poll(sockets.data(), sockets.size(), static_cast<int>(left)) : 0;
    if (ready >= 0 || errno != EINTR) return ready > 0;
  }
}

std::vector<sys::Address> look_up(std::string host, Clock::time_point deadline) {
  // An IPv6 address may come as in a URL: "[::1]" is looked up as "::1".
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  try {
    return async::look_up_until(deadline, host);
  } catch (const async::TimedOut&) {
    throw Error("{}", kTimeout);
  } catch (const Error& error) {
    throw Error("I/O error: {}", error.message());
  }
}

// To the first address that can be reached. A silent one holds up those after it by its head start only.
sys::Fd connect_to_any(const std::vector<sys::Address>& addresses, std::uint16_t port, Clock::time_point deadline) {
  // Stands if there are no addresses at all; otherwise the latest failure replaces it.
  std::string reason = "could not resolve to any address";
  std::vector<sys::Fd> sockets;
  std::vector<pollfd> attempts;
  std::size_t next = 0, open = 0;
  while (next < addresses.size() || open > 0) {
    if (next < addresses.size()) {
      const sys::Address address = addresses[next++].at_port(port);
      sys::Fd socket(::socket(address.get()->sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
      // EINPROGRESS is the normal answer of a non-blocking connect(). Any other error moves on to
      // the next address without waiting.
      if (!socket || (::connect(socket.get(), address.get(), address.size) != 0 && errno != EINPROGRESS)) {
        reason = text::system_error(errno);
        continue;
      }
      // Both vectors grow together, so that index i means the same connection in each.
      attempts.push_back({.fd = socket.get(), .events = POLLOUT, .revents = 0});
      sockets.push_back(std::move(socket));
      ++open;
    }
    // Three silent addresses are begun at 0, 300 and 600 ms, and all stay in the race until the
    // deadline. A failure ends the wait early, which brings the next address forward.
    wait_for(attempts, next < addresses.size() ? std::min(deadline, Clock::now() + kHeadStart) : deadline);
    for (std::size_t i = 0; i < attempts.size(); ++i) {
      if (!attempts[i].revents) continue;
      // A socket becomes ready when its connect() has ended, well or badly; SO_ERROR tells which.
      int error = 0;
      socklen_t size = sizeof error;
      ::getsockopt(attempts[i].fd, SOL_SOCKET, SO_ERROR, &error, &size);
      if (!error) return std::move(sockets[i]);
      reason = text::system_error(error);
      // poll() ignores a negative descriptor. The entry itself stays, as removing it would shift
      // the indices against `sockets`.
      attempts[i].fd = -1;  // passed over from now on
      --open;
    }
    // Checked after the results, so that a connection made at the last moment still counts.
    if (Clock::now() >= deadline) throw Error("{}", kTimeout);
  }
  throw Error("I/O error: {}", reason);
}

// libldap would go on trying where the last error is that there is nothing to read yet.
int for_good(int moved) {
  // Replaces whatever errno was; the real cause is in `failure`.
  if (moved < 0) errno = ETIMEDOUT;
  return moved;
}

// start_tls() stores the pointer, so the Transport must stay at its address while TLS is in use.
Transport& owner_of(BIO* bio) { return *static_cast<Transport*>(BIO_get_data(bio)); }

}  // namespace

// Wakes a poll() in move() from another thread. The descriptor stays open, so its number can't
// pass to another file meanwhile.
void Transport::HangUp::operator()() const { ::shutdown(socket, SHUT_RDWR); }

Transport::Transport(const std::string& host, std::uint16_t port, Clock::time_point until, std::stop_token asked)
    : deadline(until), socket_(connect_to_any(look_up(host, deadline), port, deadline)) {
  // If the stop was already requested, this hangs up at once. Being declared after socket_, the
  // callback is destroyed before it and can't act on a closed descriptor.
  hang_up_.emplace(std::move(asked), HangUp{socket()});
}

// The time counts also for a server that always has something more to say.
int Transport::move(short readiness, auto attempt) {
  pollfd state{.fd = socket(), .events = readiness, .revents = 0};
  while (Clock::now() < deadline) {
    // Tries first and polls only on EAGAIN, so data that is already there costs no wait.
    const auto moved = static_cast<int>(attempt());
    if (moved >= 0) return moved;
    if (errno == EAGAIN) {
      if (!wait_for({&state, 1}, std::min(deadline, Clock::now() + kSilence))) break;
    } else if (errno != EINTR) {
      failure = "I/O error: " + text::system_error(errno);
      return -1;
    }
  }
  failure = kTimeout;
  return -1;
}

int Transport::receive(char* into, int room) {
  return move(POLLIN, [&] { return ::recv(socket(), into, static_cast<std::size_t>(room), 0); });
}

int Transport::send(const char* data, int size) {
  // Without MSG_NOSIGNAL, writing to a closed connection would raise SIGPIPE and could end the
  // process.
  return move(POLLOUT, [&] { return ::send(socket(), data, static_cast<std::size_t>(size), MSG_NOSIGNAL); });
}

// To OpenSSL this is a blocking connection, so it never asks to be called again.
const BIO_METHOD* Transport::below_tls() {
  static const BIO_METHOD* const method = [] {
    BIO_METHOD* own = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "LDAP server");
    BIO_meth_set_read(own, [](BIO* bio, char* into, int room) { return owner_of(bio).receive(into, room); });
    BIO_meth_set_write(own, [](BIO* bio, const char* data, int size) { return owner_of(bio).send(data, size); });
    // OpenSSL flushes during the handshake and takes 0 for a failure. Nothing is buffered here, so
    // a flush has succeeded at once.
    BIO_meth_set_ctrl(own, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
    return own;
  }();
  return method;
}

void Transport::start_tls(http::Tls tls) {
  BIO* bio = BIO_new(below_tls());
  keys::require(bio, "unable to start TLS");
  BIO_set_data(bio, this);
  // OpenSSL refuses to read or write through a BIO that isn't marked as initialised.
  BIO_set_init(bio, 1);
  SSL_set_bio(tls.get(), bio, bio);
  // Must come before the handshake, since tls_result() asks tls_ for the error.
  tls_ = std::move(tls);
  if (tls_result(SSL_connect(tls_.get())) > 0) return;
  // A rejected certificate is named first, as it says more than the general handshake error. Where
  // verification is off, the verdict can't be the cause.
  const long verdict = SSL_get_verify_result(tls_.get());
  if (verdict != X509_V_OK && SSL_get_verify_mode(tls_.get()) != SSL_VERIFY_NONE)
    throw Error("TLS error: {}", X509_verify_cert_error_string(verdict));
  throw Error("{}", failure.empty() ? "TLS error: the server closed the connection" : failure);
}

int Transport::tls_result(int result) {
  if (result > 0 || SSL_get_error(tls_.get(), result) == SSL_ERROR_ZERO_RETURN) return result;
  // A timeout or I/O error that move() noted beneath OpenSSL is kept, being more exact than what
  // OpenSSL knows of it.
  if (failure.empty()) failure = "TLS error: " + keys::take_openssl_error();
  return -1;
}

int Transport::read(char* into, int room) {
  const int moved = tls_ ? tls_result(SSL_read(tls_.get(), into, room)) : receive(into, room);
  if (moved == 0) failure = "I/O error: the server closed the connection";
  // Happens once, at the first bytes that reach the caller. The TLS handshake doesn't count, as it
  // goes through receive() and not through here.
  if (moved > 0 && once_heard) deadline = *std::exchange(once_heard, {});
  return for_good(moved);
}

int Transport::write(const char* data, int size) {
  return for_good(tls_ ? tls_result(SSL_write(tls_.get(), data, size)) : send(data, size));
}

}  // namespace ldap_client
