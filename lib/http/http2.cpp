/*
 * Serves one HTTP/2 connection on top of nghttp2. run() reads frames until the connection ends,
 * and read_frames() starts a respond() coroutine for each request, so that answers progress side
 * by side. A request's body is pulled through next_piece(), which gives the client window back as
 * the service reads. They share the nghttp2 session: submitting only queues frames there, and
 * flush() has to follow to send them. run() returns only when the responders and the last write
 * have ended.
 */
#include "http/http2.hpp"

#include "http/http1.hpp"
#include "text/number.hpp"

namespace http {
namespace http2 {

using namespace std::chrono_literals;

namespace {

class RequestBody : public Source {
 public:
  RequestBody(std::shared_ptr<Connection> connection, SharedExchange exchange)
      : connection_(std::move(connection)), exchange_(std::move(exchange)) {}
  ~RequestBody() override { connection_->drop_body(*exchange_); }
  Async<std::string> next() override { return connection_->next_piece(exchange_); }

 private:
  std::shared_ptr<Connection> connection_;
  SharedExchange exchange_;
};

}  // namespace

// The body holds the exchange, so the exchange must never hold the body.
Request Connection::take_request(const SharedExchange& exchange) {
  Request request = std::move(exchange->request);
  request.peer = peer_;
  request.is_abandoned = [exchange] { return exchange->closed; };
  if (!exchange->all_arrived || !exchange->arrived.empty()) {
    const std::string* length = request.headers.find("content-length");
    const auto size = length ? text::to_unsigned(*length) : std::nullopt;
    request.body = Body(std::make_unique<RequestBody>(shared_from_this(), exchange), size);
  }
  return request;
}

Async<std::string> Connection::next_piece(SharedExchange exchange) {
  // The interim 100 goes out at most once, and only when the service first asks for the body, so a
  // service that refuses the request can spare the client the upload.
  if (std::exchange(exchange->awaits_leave, false) && !exchange->closed) {
    submit(*exchange, {.status = 100}, false);
    flush();
  }
  const auto begin = Clock::now();
  while (exchange->arrived.empty() && !exchange->all_arrived && !exchange->closed) {
    if (Clock::now() - begin >= exchange->body_time.left() || socket_->is_overdue())
      throw async::TimedOut("the peer is too slow");
    // Wakes up at least every second, since a client that sends nothing causes no arrival and the
    // time limit above still has to be checked.
    co_await exchange->arrival.wait(Clock::now() + 1s);
  }
  // Bytes that came before the exchange closed are still handed out; it is the call after that
  // which throws.
  if (exchange->arrived.empty() && !exchange->all_arrived)
    throw Error("the connection was closed in the middle of a message");
  std::string piece = std::exchange(exchange->arrived, {});
  exchange->body_time.count(piece.size(), begin);
  if (!exchange->closed) {
    nghttp2_session_consume(session_, exchange->id, piece.size());
    flush();
  }
  co_return piece;
}

void Connection::drop_body(Exchange& exchange) {
  exchange.unwanted = true;
  if (exchange.closed) return;
  // The connection's window is shared by its streams, so bytes that nobody will read must be given
  // back too, or the other requests would stall.
  nghttp2_session_consume(session_, exchange.id, std::exchange(exchange.arrived, {}).size());
  flush();  // tells the client that it may go on sending
}

Async<void> Connection::run() {
  session_ = make_session(this);
  socket_->read_idle(shutdown_);
  bool idle = false;
  try {
    co_await read_frames();
  } catch (const async::TimedOut&) {
    idle = true;
  } catch (const std::exception&) {
    // The client has gone.
  }
  if (idle) {
    socket_->read_until(Socket::kForever);
    nghttp2_session_terminate_session(session_, NGHTTP2_NO_ERROR);
    flush();
  }
  while (writing_) co_await ended_.wait();
  // Only after the pending writes, so that the frames queued above still get out. The exchanges
  // are closed next, and the wait for the responders comes last, since they use the session and
  // the socket.
  socket_->close();
  while (!exchanges_.empty()) close(exchanges_.begin()->first);
  while (responding_ > 0 || writing_) co_await ended_.wait();
}

Async<void> Connection::read_frames() {
  while (true) {
    const std::string arrived = std::exchange(socket_->input, {});
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(arrived.data());
    if (nghttp2_session_mem_recv(session_, bytes, arrived.size()) < 0) co_return;
    socket_->memory.forget_arrived();  // each request counts for itself
    // Started after nghttp2 has returned, since its functions for sending and receiving must not
    // be called from its callbacks. Each is counted before it starts, so run() can't miss one.
    for (SharedExchange& exchange : std::exchange(requests_, {})) {
      ++responding_;
      exchange->answering.start(loop_, respond(exchange));
    }
    flush();
    if (!nghttp2_session_want_read(session_) || !co_await socket_->fill()) co_return;
  }
}

Async<void> Connection::respond(SharedExchange exchange) {
  // Its destructor runs whichever way the coroutine ends. `ending` is declared before the response
  // and so destroyed after it: run() doesn't hear of the end while the response's body still
  // exists.
  struct Ending {
    std::shared_ptr<Connection> connection;
    SharedExchange exchange;
    ~Ending() {
      connection->socket_->memory.give_back(exchange->kept);
      --connection->responding_;
      connection->ended_.notify();
    }
  } ending{shared_from_this(), exchange};
  Request request = take_request(exchange);
  exchange->only_reads = only_reads(request);
  const bool to_head = request.method == "HEAD";
  Response response{.status = 400};
  if (is_safe_target(request.target)) {
    response = co_await answer(service_, std::move(request));
  } else {
    request.body = {};  // lets the client send the rest
  }
  if (response.status < 200) response = {.status = 500};  // nothing can take over a connection that others share
  if (exchange->closed) co_return;

  // An unknown size isn't equal to 0, so such a body counts as present.
  const bool with_body = !to_head && response.status != 204 && response.status != 304 && response.body.size() != 0;
  exchange->last_piece = !with_body || !response.body.streamed();
  submit(*exchange, response, with_body);
  if (with_body) keep(*exchange, exchange->last_piece ? *response.body.size() : ClientMemory::kWaitingAnswer);
  if (with_body && exchange->last_piece) exchange->piece = co_await response.body.next();
  flush();
  // One piece at a time: wait until it has left, fetch the next, resume the stream. For "abc" and
  // then the empty end, `sent` reaches 3, the empty piece sets last_piece, and the round after
  // that leaves the loop.
  while (!exchange->closed) {
    if (exchange->sent < exchange->piece.size()) {
      if (co_await takes_piece(*exchange)) continue;
      nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, exchange->id, NGHTTP2_CANCEL);
      flush();
      co_return;
    } else if (!exchange->last_piece) {
      std::uint32_t failure = 0;
      try {
        exchange->piece = co_await response.body.next();
      } catch (const std::exception&) {
        // The status has been submitted already, so only a reset can keep the client from taking
        // the cut body for a whole one.
        failure = NGHTTP2_INTERNAL_ERROR;
      }
      if (exchange->closed) co_return;
      exchange->sent = 0;
      exchange->last_piece = exchange->piece.empty();
      if (failure) nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, exchange->id, failure);
      nghttp2_session_resume_data(session_, exchange->id);
      flush();
    } else {
      break;
    }
  }

  // Clients take a reset for a failure as long as they are still sending a body, even one that nobody has wanted.
  const auto end = Clock::now() + kRestTime;
  while (!exchange->closed && Clock::now() < end && !socket_->is_overdue())
    co_await exchange->departure.wait(Clock::now() + 1s);
  if (exchange->closed) co_return;
  nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, exchange->id, NGHTTP2_NO_ERROR);
  flush();
}

// Waits until the piece has left; false if the client takes none of it. Where it grants this answer a window, others on
// the connection may come first.
Async<bool> Connection::takes_piece(Exchange& exchange) {
  // With a window, progress is measured by taken_, which belongs to the whole connection,
  // otherwise by this answer's own bytes. A change of the value restarts the clock: an answer
  // without a window whose `sent` stays at 5,000 for kStallTime gives false.
  std::uint64_t before = 0;
  for (auto since = Clock::now(); !exchange.closed && exchange.sent < exchange.piece.size();) {
    const bool has_window = nghttp2_session_get_stream_remote_window_size(session_, exchange.id) > 0;
    const std::uint64_t taken = has_window ? taken_ : exchange.sent;
    if (std::exchange(before, taken) != taken) since = Clock::now();
    if (Clock::now() - since >= kStallTime || socket_->is_overdue()) co_return false;
    co_await exchange.departure.wait(Clock::now() + 1s);
  }
  co_return true;
}

}  // namespace http2

Async<void> serve_http2(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service,
                        const async::Latch& shutdown) {
  const auto connection = std::make_shared<http2::Connection>(std::move(socket), std::move(peer), service, shutdown,
                                                              co_await boost::asio::this_coro::executor);
  co_await connection->run();
}

}  // namespace http
