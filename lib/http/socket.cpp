/*
 * Moves bytes between a non-blocking descriptor and coroutines, through OpenSSL once handshake()
 * has installed `tls_`, directly before that. One attempt returns a count or the readiness that it
 * lacks; the loops in handshake(), write() and fill() wait for that readiness and try again, and
 * other failures are thrown. What arrives gathers in `input`, which read() hands over whole.
 */
#include "http/socket.hpp"

#include <algorithm>
#include <array>
#include <boost/asio/post.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <openssl/err.h>
#include <sys/socket.h>
#include <system_error>

#include "keys/openssl.hpp"

namespace http {

namespace asio = boost::asio;

constexpr std::size_t kKept = 1024;  // buffer of an idle connection
constexpr std::size_t kLong = 8192;
// 64 << 10 is 65536 bytes, which four full reads of 16384 bytes reach.
constexpr std::size_t kTurnSize = 64 << 10;  // read at once before the loop's other connections have theirs

// What an earlier call left in OpenSSL's queue would be taken for the outcome of the next one.
static void forget_tls_errors() {
  if (ERR_peek_error() != 0) ERR_clear_error();  // clearing is slow, and hardly ever needed
}

std::string take_tls_error() {
  const auto code = ERR_peek_error();
  if (code != 0 && ERR_GET_REASON(code) != SSL_R_UNEXPECTED_EOF_WHILE_READING) return keys::take_openssl_error();
  ERR_clear_error();
  return "the connection was closed";
}

// OpenSSL's own socket writer raises SIGPIPE when the peer has gone.
static const BIO_METHOD* quiet_socket() {
  // Built at the first call and then shared by all connections, so it is not freed with any of
  // them.
  static const BIO_METHOD* const method = [] {
    BIO_METHOD* own = BIO_meth_new(BIO_TYPE_SOCKET, "quiet socket");
    BIO_meth_set_read(own, BIO_meth_get_read(BIO_s_socket()));
    BIO_meth_set_ctrl(own, BIO_meth_get_ctrl(BIO_s_socket()));
    BIO_meth_set_create(own, BIO_meth_get_create(BIO_s_socket()));
    BIO_meth_set_destroy(own, BIO_meth_get_destroy(BIO_s_socket()));
    BIO_meth_set_write(own, [](BIO* bio, const char* data, int size) {
      const auto sent = static_cast<int>(::send(static_cast<int>(BIO_get_fd(bio, nullptr)), data, size, MSG_NOSIGNAL));
      // A retry flag left by an earlier write would make a real failure look like a full send
      // buffer.
      BIO_clear_retry_flags(bio);
      if (sent <= 0 && BIO_sock_should_retry(sent)) BIO_set_retry_write(bio);
      return sent;
    });
    return own;
  }();
  return method;
}

Async<void> Socket::handshake(Tls tls) {
  BIO* bio = BIO_new(quiet_socket());
  if (!bio) throw Error("{}", take_tls_error());
  // BIO_NOCLOSE leaves the descriptor to `handle_`; otherwise it would be closed a second time
  // when the SSL object is freed.
  BIO_set_fd(bio, handle_.native_handle(), BIO_NOCLOSE);
  // The SSL object takes over the one reference to `bio`, though it is passed for both directions,
  // so nothing is freed here.
  SSL_set_bio(tls.get(), bio, bio);
  SSL_set_mode(tls.get(),
               SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER | SSL_MODE_RELEASE_BUFFERS);
  // OpenSSL may now take more from the descriptor than it was asked for. That is why
  // wait_for_input() must ask SSL_has_pending() too.
  SSL_set_read_ahead(tls.get(), 1);
  tls_ = std::move(tls);
  while (true) {
    const auto done = co_await go_on_with_handshake();
    if (done && *done == 0) throw Error("the peer closed the connection");
    if (done) co_return;
    co_await wait(done.error());
  }
}

Socket::Moved Socket::try_handshake() {
  forget_tls_errors();
  // Success is 1 here, which means done and not one byte.
  return tls_result(SSL_do_handshake(tls_.get()));
}

// A server's signature takes milliseconds. While a client waits for his turn, his time and his place may end. Nothing
// is signed any more once the server has said that it is finished, so he waits only once.
Async<Socket::Moved> Socket::go_on_with_handshake() {
  // With no room to copy into, SSL_get_finished() just returns the length of the Finished message
  // sent, 0 before there is one.
  if (!SSL_is_server(tls_.get()) || SSL_get_finished(tls_.get(), nullptr, 0) > 0) co_return try_handshake();
  // The second wait takes no bytes from the handshake. It ends when the descriptor reports an
  // error or give_up() cancels it.
  const auto step =
      co_await async::race(async::shaking_hands([this] { return try_handshake(); }), wait(Handle::wait_error));
  if (const auto* done = std::get_if<Moved>(&step)) co_return *done;
  throw Error("the peer closed the connection");
}

Socket::Moved Socket::tls_result(int result) const {
  if (result > 0) return static_cast<std::size_t>(result);
  // The answer depends on this thread's error queue as well, so callers empty it just before their
  // OpenSSL call. The readiness comes from OpenSSL and not from the direction of the call, since a
  // read may have to write first.
  switch (SSL_get_error(tls_.get(), result)) {
    case SSL_ERROR_WANT_READ:
      return std::unexpected(Handle::wait_read);
    case SSL_ERROR_WANT_WRITE:
      return std::unexpected(Handle::wait_write);
    case SSL_ERROR_ZERO_RETURN:
      // The peer has ended its side with a TLS message. It becomes 0, as recv() reports the end of
      // a plain connection.
      return 0;
    default:
      throw Error("{}", take_tls_error());
  }
}

Socket::Moved Socket::plain_result(ssize_t result, Readiness readiness) {
  if (result >= 0) return static_cast<std::size_t>(result);
  if (errno == EAGAIN || errno == EINTR) return std::unexpected(readiness);
  throw std::system_error(errno, std::system_category());
}

// The number of a closed one may belong to another connection by now.
int Socket::open_descriptor() {
  if (!handle_.is_open()) throw Error("the connection is closed");
  return handle_.native_handle();
}

Socket::Moved Socket::try_read() {
  // One buffer serves all sockets of a thread. That works because nothing is awaited between
  // filling it and appending to `input`.
  static thread_local std::array<char, 16384> room;
  const int descriptor = open_descriptor();
  if (tls_) forget_tls_errors();
  const Moved got = tls_ ? tls_result(SSL_read(tls_.get(), room.data(), room.size()))
                         : plain_result(::recv(descriptor, room.data(), room.size(), 0), Handle::wait_read);
  if (got) input.append(room.data(), *got);
  return got;
}

Socket::Moved Socket::try_write(std::string_view data) {
  const int descriptor = open_descriptor();
  if (!tls_) return plain_result(::send(descriptor, data.data(), data.size(), MSG_NOSIGNAL), Handle::wait_write);
  forget_tls_errors();
  // The limit of 1 MiB keeps the size within an int. After a wait, write() offers the same bytes
  // again, as OpenSSL demands of a retry.
  return tls_result(SSL_write(tls_.get(), data.data(), static_cast<int>(std::min<std::size_t>(data.size(), 1 << 20))));
}

Async<std::string> Socket::read() {
  // At the end of the connection fill() adds nothing, so the caller gets an empty string.
  if (input.empty()) co_await fill();
  memory.forget_arrived();
  co_return std::exchange(input, {});
}

Async<void> Socket::write(std::string data) {
  for (std::string_view left = data; !left.empty();) {
    if (const auto sent = try_write(left)) {
      left.remove_prefix(*sent);
    } else {
      memory.keep(data.size() + ClientMemory::kWaitingAnswer);
      // Starts the clock that is_stalled() looks at; kForever stops it once the descriptor is
      // writable again.
      stalled_since_ = Clock::now();
      co_await wait(sent.error());
      stalled_since_ = kForever;
      memory.give_back(data.size() + ClientMemory::kWaitingAnswer);
    }
  }
  // A fast peer never makes a long answer wait, so the loop's other connections need this.
  if (data.size() >= kLong) co_await asio::post(handle_.get_executor(), asio::use_awaitable);
}

// Ends only the sending direction, so what the peer still sends can be read.
Async<void> Socket::finish() {
  if (tls_) SSL_shutdown(tls_.get());
  forget_tls_errors();
  boost::system::error_code ignored;
  handle_.shutdown(Handle::shutdown_send, ignored);
  co_return;
}

Async<void> Socket::wait_for_input() {
  // Bytes that OpenSSL has already taken don't make the descriptor readable, so waiting for it
  // could last forever.
  if (!input.empty() || (tls_ && SSL_has_pending(tls_.get()))) co_return;
  // clear() would keep the capacity; the swap frees it.
  if (input.capacity() > kKept) std::string().swap(input);
  co_await wait(Handle::wait_read);
}

Async<bool> Socket::fill() {
  while (true) {
    const auto got = try_read();
    if (got) {
      memory.keep_arrived(*got);
      read_at_once_ += *got;
      if (read_at_once_ >= kTurnSize) {
        read_at_once_ = 0;
        // Puts the rest of this coroutine behind what the loop already has to do.
        co_await asio::post(handle_.get_executor(), asio::use_awaitable);
      }
      co_return *got > 0;
    }
    // The wait lets other connections run, so the count starts again.
    read_at_once_ = 0;
    co_await wait(got.error());
  }
}

Socket::~Socket() { close(); }

void Socket::close() {
  // Makes a second call harmless, such as the destructor's after close() or break_off().
  if (!handle_.is_open()) return;
  memory.end();
  // This must come before the descriptor is closed, as it still sends a message. OpenSSL treats it
  // as an error during a handshake.
  if (tls_ && SSL_is_init_finished(tls_.get())) SSL_shutdown(tls_.get());
  forget_tls_errors();
  boost::system::error_code ignored;
  handle_.close(ignored);
}

void Socket::break_off() {
  memory.end();
  boost::system::error_code ignored;
  // With a linger time of 0, closing resets a TCP connection instead of ending it in order.
  handle_.set_option(asio::socket_base::linger(true, 0), ignored);
  handle_.close(ignored);
}

}  // namespace http
