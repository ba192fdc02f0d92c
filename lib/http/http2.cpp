#include <map>
#include <nghttp2/nghttp2.h>

#include "http/http1.hpp"
#include "http/serve.hpp"
#include "http/signal.hpp"
#include "text/number.hpp"
#include "text/utf8.hpp"

namespace http {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t kMostStreams = 100;   // at once on one connection
constexpr std::size_t kWriteSize = 64 << 10;  // frames are gathered up to this size
constexpr auto kBodyPause = 30s;              // for the next piece of a request's body to arrive
constexpr auto kRestTime = 5s;                // for the rest of a body after the answer
constexpr auto kNotice = 5s;                  // for the client to send its requests elsewhere
constexpr auto kStall = 60s;                  // for the client to take something of an answer
constexpr auto kLastStall = 5s;               // the same at a shutdown

// One request and its answer.
struct Exchange {
  explicit Exchange(std::int32_t stream) : id(stream) {}

  const std::int32_t id;
  bool closed = false;  // nothing can be sent or received any more

  Request request;
  std::size_t head_size = 0;
  Signal arrival;
  std::string arrived;  // of the request's body, not yet taken
  bool all_arrived = false, unwanted = false, awaits_leave = false;

  async::Work answering;
  bool only_reads = false;
  Signal departure;
  std::string piece;  // of the answer's body, not yet sent
  std::size_t sent = 0;
  bool last_piece = false;
};
using Shared = std::shared_ptr<Exchange>;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  Connection(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service, const async::Latch& shutdown)
      : socket_(std::move(socket)),
        peer_(std::move(peer)),
        service_(service),
        shutdown_(shutdown),
        loop_(socket_->handle().get_executor()) {}
  ~Connection() { nghttp2_session_del(session_); }

  Async<void> run();

  Async<std::string> next_piece(Shared exchange);
  void drop_body(Exchange& exchange);
  void count_taken(std::size_t size) { taken_ += size; }

 private:
  // What nghttp2 calls while it takes in what has arrived. None of it may send.
  static nghttp2_session* make_session(Connection* self);
  int open(std::int32_t id);
  Shared find(std::int32_t id) const;
  int add_header(Exchange& exchange, std::string_view name, std::string value);
  void close(std::int32_t id);

  Async<void> read_frames();
  Request take_request(const Shared& exchange);
  Async<void> respond(Shared exchange);
  Async<bool> takes_piece(Exchange& exchange);
  void submit(Exchange& exchange, const Response& response, bool with_body);
  void flush();  // sends what is ready, beside whatever else goes on
  Async<void> write_frames();

  const std::shared_ptr<Socket> socket_;
  const SocketAddress peer_;
  const Service& service_;
  const async::Latch& shutdown_;
  const async::Loop loop_;
  nghttp2_session* session_ = nullptr;
  std::map<std::int32_t, Shared> exchanges_;
  std::vector<Shared> requests_;  // complete heads that nobody answers yet
  std::size_t responding_ = 0;
  std::uint64_t taken_ = 0;  // bytes of all answers
  bool writing_ = false;
  Clock::time_point last_request_ = Clock::time_point::max();  // once the client knows of the shutdown
  Signal ended_;                                               // one of the coroutines that answer or write
};

class RequestBody : public Source {
 public:
  RequestBody(std::shared_ptr<Connection> connection, Shared exchange)
      : connection_(std::move(connection)), exchange_(std::move(exchange)) {}
  ~RequestBody() override { connection_->drop_body(*exchange_); }
  Async<std::string> next() override { return connection_->next_piece(exchange_); }

 private:
  std::shared_ptr<Connection> connection_;
  Shared exchange_;
};

ssize_t read_piece(nghttp2_session*, std::int32_t, std::uint8_t* room, std::size_t size, std::uint32_t* flags,
                   nghttp2_data_source* source, void* user) {
  auto& exchange = *static_cast<Exchange*>(source->ptr);
  const std::size_t taken = std::min(size, exchange.piece.size() - exchange.sent);
  if (taken == 0 && !exchange.last_piece) return NGHTTP2_ERR_DEFERRED;
  std::copy_n(exchange.piece.data() + exchange.sent, taken, room);
  exchange.sent += taken;
  static_cast<Connection*>(user)->count_taken(taken);
  if (exchange.sent == exchange.piece.size()) {
    exchange.departure.notify();
    if (exchange.last_piece) *flags |= NGHTTP2_DATA_FLAG_EOF;
  }
  return static_cast<ssize_t>(taken);
}

nghttp2_session* Connection::make_session(Connection* self) {
  static const auto callbacks = [] {
    nghttp2_session_callbacks* all = nullptr;
    nghttp2_session_callbacks_new(&all);
    nghttp2_session_callbacks_set_on_begin_headers_callback(
        all, [](nghttp2_session*, const nghttp2_frame* frame, void* user) {
          if (frame->headers.cat != NGHTTP2_HCAT_REQUEST) return 0;
          return static_cast<Connection*>(user)->open(frame->hd.stream_id);
        });
    nghttp2_session_callbacks_set_on_header_callback(
        all, [](nghttp2_session*, const nghttp2_frame* frame, const std::uint8_t* name, std::size_t name_size,
                const std::uint8_t* value, std::size_t value_size, std::uint8_t, void* user) {
          if (frame->headers.cat != NGHTTP2_HCAT_REQUEST) return 0;  // trailers are dropped
          const Shared exchange = static_cast<Connection*>(user)->find(frame->hd.stream_id);
          if (!exchange) return 0;
          return static_cast<Connection*>(user)->add_header(*exchange, {reinterpret_cast<const char*>(name), name_size},
                                                            {reinterpret_cast<const char*>(value), value_size});
        });
    nghttp2_session_callbacks_set_on_frame_recv_callback(
        all, [](nghttp2_session*, const nghttp2_frame* frame, void* user) {
          const Shared exchange = static_cast<Connection*>(user)->find(frame->hd.stream_id);
          if (!exchange) return 0;
          const bool complete = frame->hd.flags & NGHTTP2_FLAG_END_STREAM;
          if (frame->hd.type == NGHTTP2_HEADERS && frame->headers.cat == NGHTTP2_HCAT_REQUEST) {
            exchange->all_arrived = complete;
            static_cast<Connection*>(user)->requests_.push_back(exchange);
          } else if (complete && (frame->hd.type == NGHTTP2_DATA || frame->hd.type == NGHTTP2_HEADERS)) {
            exchange->all_arrived = true;
            exchange->arrival.notify();
          }
          return 0;
        });
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(
        all, [](nghttp2_session* session, std::uint8_t, std::int32_t id, const std::uint8_t* data, std::size_t size,
                void* user) {
          const Shared exchange = static_cast<Connection*>(user)->find(id);
          if (!exchange || exchange->unwanted) return nghttp2_session_consume(session, id, size);
          exchange->arrived.append(reinterpret_cast<const char*>(data), size);
          exchange->arrival.notify();
          return 0;
        });
    nghttp2_session_callbacks_set_on_stream_close_callback(
        all, [](nghttp2_session*, std::int32_t id, std::uint32_t, void* user) {
          static_cast<Connection*>(user)->close(id);
          return 0;
        });
    return all;
  }();
  static const auto options = [] {
    nghttp2_option* all = nullptr;
    nghttp2_option_new(&all);
    nghttp2_option_set_no_auto_window_update(all, 1);  // a body arrives only as fast as it is taken
    return all;
  }();
  nghttp2_session* session = nullptr;
  if (nghttp2_session_server_new2(&session, callbacks, self, options) != 0) throw std::bad_alloc();
  const nghttp2_settings_entry limit = {NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, kMostStreams};
  nghttp2_submit_settings(session, NGHTTP2_FLAG_NONE, &limit, 1);
  return session;
}

int Connection::open(std::int32_t id) {
  // Requests that were reset still run to their end, so a client could start any number of them.
  if (responding_ >= 2 * kMostStreams) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
  exchanges_.emplace(id, std::make_shared<Exchange>(id));
  socket_->read_until(Socket::kForever);
  if (!shutdown_.is_set()) return 0;
  if (last_request_ == Clock::time_point::max()) {
    nghttp2_submit_shutdown_notice(session_);  // the client sends its next requests elsewhere, and loses none
    last_request_ = Clock::now() + kNotice;
  } else if (Clock::now() > last_request_) {
    nghttp2_submit_goaway(session_, NGHTTP2_FLAG_NONE, id, NGHTTP2_NO_ERROR, nullptr, 0);  // takes no more
  }
  return 0;
}

Shared Connection::find(std::int32_t id) const {
  const auto found = exchanges_.find(id);
  return found == exchanges_.end() ? nullptr : found->second;
}

int Connection::add_header(Exchange& exchange, std::string_view name, std::string value) try {
  Request& request = exchange.request;
  exchange.head_size += name.size() + value.size();
  if (exchange.head_size > kMostHead) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
  if (name == ":method") {
    request.method = std::move(value);
  } else if (name == ":path") {
    request.target = std::move(value);
  } else if (name == ":authority") {
    request.headers.set("host", std::move(value));
  } else if (name == "host" && request.headers.find(name)) {
    if (value != *request.headers.find(name)) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
  } else if (name == "cookie" && request.headers.find(name)) {
    request.headers.set(name, *request.headers.find(name) + "; " + value);  // clients may send each one by itself
  } else if (!name.starts_with(':')) {
    exchange.awaits_leave |= name == "expect" && text::equals_ignoring_case(value, "100-continue");
    request.headers.add(std::string(name), std::move(value));
  }
  return 0;
} catch (const std::exception&) {
  return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
}

// The body holds the exchange, so the exchange must never hold the body.
Request Connection::take_request(const Shared& exchange) {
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

void Connection::close(std::int32_t id) {
  const Shared exchange = find(id);
  if (!exchange) return;
  exchange->closed = true;
  exchange->arrival.notify();
  exchange->departure.notify();
  if (exchange->only_reads) exchange->answering.end();
  nghttp2_session_consume_connection(session_, exchange->arrived.size());
  exchanges_.erase(id);
  if (exchanges_.empty()) socket_->read_idle(shutdown_);
}

Async<std::string> Connection::next_piece(Shared exchange) {
  if (std::exchange(exchange->awaits_leave, false) && !exchange->closed) {
    submit(*exchange, {.status = 100}, false);
    flush();
  }
  const auto end = Clock::now() + kBodyPause;
  while (exchange->arrived.empty() && !exchange->all_arrived && !exchange->closed) {
    if (Clock::now() >= end) throw async::TimedOut("the peer is too slow");
    co_await exchange->arrival.wait(end);
  }
  if (exchange->arrived.empty() && !exchange->all_arrived)
    throw Error("the connection was closed in the middle of a message");
  std::string piece = std::exchange(exchange->arrived, {});
  if (!exchange->closed) {
    nghttp2_session_consume(session_, exchange->id, piece.size());
    flush();
  }
  co_return piece;
}

void Connection::drop_body(Exchange& exchange) {
  exchange.unwanted = true;
  if (exchange.closed) return;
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
  socket_->close();
  while (!exchanges_.empty()) close(exchanges_.begin()->first);
  while (responding_ > 0 || writing_) co_await ended_.wait();
}

Async<void> Connection::read_frames() {
  while (true) {
    const std::string arrived = std::exchange(socket_->input, {});
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(arrived.data());
    if (nghttp2_session_mem_recv(session_, bytes, arrived.size()) < 0) co_return;
    for (Shared& exchange : std::exchange(requests_, {})) {
      ++responding_;
      exchange->answering.start(loop_, respond(exchange));
    }
    flush();
    if (!nghttp2_session_want_read(session_) || !co_await socket_->fill()) co_return;
  }
}

Async<void> Connection::respond(Shared exchange) {
  struct Ending {
    std::shared_ptr<Connection> connection;
    ~Ending() {
      --connection->responding_;
      connection->ended_.notify();
    }
  } ending{shared_from_this()};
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

  const bool with_body = !to_head && response.status != 204 && response.status != 304 && response.body.size() != 0;
  exchange->last_piece = !with_body || !response.body.streamed();
  submit(*exchange, response, with_body);
  if (with_body && exchange->last_piece) exchange->piece = co_await response.body.next();
  flush();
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
  while (!exchange->closed && Clock::now() < end) co_await exchange->departure.wait(end);
  if (exchange->closed) co_return;
  nghttp2_submit_rst_stream(session_, NGHTTP2_FLAG_NONE, exchange->id, NGHTTP2_NO_ERROR);
  flush();
}

// Waits until the piece has left; false if the client takes none of it. Where it grants this answer a window, others on
// the connection may come first.
Async<bool> Connection::takes_piece(Exchange& exchange) {
  std::uint64_t before = 0;
  for (auto since = Clock::now(); !exchange.closed && exchange.sent < exchange.piece.size();) {
    const bool has_window = nghttp2_session_get_stream_remote_window_size(session_, exchange.id) > 0;
    const std::uint64_t taken = has_window ? taken_ : exchange.sent;
    if (std::exchange(before, taken) != taken) since = Clock::now();
    if (Clock::now() - since >= (shutdown_.is_set() ? kLastStall : kStall)) co_return false;
    co_await exchange.departure.wait(Clock::now() + 1s);
  }
  co_return true;
}

void Connection::submit(Exchange& exchange, const Response& response, bool with_body) {
  std::vector<Header> headers = {{":status", std::to_string(response.status)}};
  for (const Header& header : response.headers)
    if (!describes_connection(header.name)) headers.push_back({text::to_lower(header.name), header.value});
  if (response.status >= 200 && !response.headers.find("Date")) headers.push_back({"date", std::string(date_now())});
  if (const auto size = response.body.size(); size && response.status >= 200 && response.status != 204)
    headers.push_back({"content-length", std::to_string(*size)});

  std::vector<nghttp2_nv> fields;
  for (Header& header : headers)
    fields.push_back({reinterpret_cast<std::uint8_t*>(header.name.data()),
                      reinterpret_cast<std::uint8_t*>(header.value.data()), header.name.size(), header.value.size(),
                      NGHTTP2_NV_FLAG_NONE});
  if (response.status < 200) {
    nghttp2_submit_headers(session_, NGHTTP2_FLAG_NONE, exchange.id, nullptr, fields.data(), fields.size(), nullptr);
  } else {
    const nghttp2_data_provider body = {.source = {.ptr = &exchange}, .read_callback = read_piece};
    nghttp2_submit_response(session_, exchange.id, fields.data(), fields.size(), with_body ? &body : nullptr);
  }
}

void Connection::flush() {
  if (std::exchange(writing_, true)) return;
  async::spawn(loop_, write_frames());
}

Async<void> Connection::write_frames() {
  try {
    while (true) {
      std::string frames;
      const std::uint8_t* frame = nullptr;
      while (frames.size() < kWriteSize) {
        const auto size = nghttp2_session_mem_send(session_, &frame);
        if (size <= 0) break;
        frames.append(reinterpret_cast<const char*>(frame), static_cast<std::size_t>(size));
      }
      if (frames.empty()) break;
      co_await socket_->write(std::move(frames));
    }
  } catch (const std::exception&) {
    socket_->close();
  }
  writing_ = false;
  ended_.notify();
}

}  // namespace

Async<void> serve_http2(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service,
                        const async::Latch& shutdown) {
  const auto connection = std::make_shared<Connection>(std::move(socket), std::move(peer), service, shutdown);
  co_await connection->run();
}

}  // namespace http
