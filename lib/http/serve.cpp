/*
 * Tells HTTP/2 from HTTP/1 by a connection's first bytes, hands HTTP/2 on and answers HTTP/1
 * requests here, one after another. Each round waits for input, reads a head, calls the service,
 * skips what is left of a small body and writes the answer. The loop and the service's body share
 * one `OpenRequest`, whose reference count shows whether the body is still held. The round ends
 * the request before the next begins, and a `Closing` closes the socket on every way out except an
 * upgrade.
 */
#include "http/serve.hpp"

#include <ctime>

#include "http/http1.hpp"
#include "text/utf8.hpp"

namespace http {
namespace {

// A larger unread body, or one of unknown size, costs the connection instead.
constexpr std::uint64_t kSkipped = 64 << 10;

// Closes the connection at the end of its use: whoever still holds the body of a request also holds the socket.
struct Closing {
  std::shared_ptr<Socket> socket;
  // The socket is null once an upgrade has taken it over, so leaving `serve_http1` doesn't close
  // it then.
  ~Closing() {
    if (socket) socket->close();
  }
};

// A request that is being answered. Its body may still be on the way.
class OpenRequest {
 public:
  explicit OpenRequest(std::shared_ptr<Socket> socket) : socket_(std::move(socket)) {}

  // The deadline covers the head alone. It is lifted afterwards, or the service's own time would
  // count against the client.
  Async<bool> read_head() {
    socket_->read_until(Clock::now() + kHeadTime);
    if (!co_await incoming.read_head(*socket_)) co_return false;
    socket_->read_until(Socket::kForever);
    const std::string* expected = incoming.headers.find("Expect");
    awaits_leave_ = expected && text::equals_ignoring_case(*expected, "100-continue") && !incoming.is_done();
    co_return true;
  }

  // An unknown size becomes the largest number, so a chunked body never counts as arrived. With a
  // size of 3, three buffered bytes are enough.
  bool has_arrived() const { return incoming.size().value_or(UINT64_MAX) <= socket_->input.size(); }

  Async<std::string> next_piece() {
    if (!socket_ || failed_) throw Error("the rest of the request can't be read");
    // This copy keeps the socket alive across the waits below, even if `end()` drops the member
    // meanwhile.
    const auto socket = socket_;
    // Set before the first wait, so that an exception leaves it set: the position in the body is
    // then unknown and later reads must throw.
    failed_ = true;  // unless this goes well
    if (std::exchange(awaits_leave_, false)) co_await socket->write("HTTP/1.1 100 Continue\r\n\r\n");
    const auto begin = Clock::now();
    socket->read_until(begin + body_time_.left());
    std::string piece = co_await incoming.next_piece(*socket);
    socket->read_until(Socket::kForever);
    body_time_.count(piece.size(), begin);
    failed_ = false;
    co_return piece;
  }

  // Reads the rest of a small body that the service didn't want, so that the connection can go on.
  Async<bool> skip_rest() {
    while (!incoming.is_done()) {
      // A client still waiting for leave has to be turned down here, since `next_piece()` would
      // ask it for a body that nobody wants.
      if (failed_ || awaits_leave_ || incoming.size().value_or(UINT64_MAX) > kSkipped) co_return false;
      co_await next_piece();
    }
    co_return true;
  }

  // From here on a body that the service kept throws when read, instead of taking bytes of the
  // next request.
  void end() { socket_ = nullptr; }

  IncomingRequest incoming;

 private:
  std::shared_ptr<Socket> socket_;
  bool awaits_leave_ = false;  // the client sends its body only when asked to
  bool failed_ = false;
  BodyTime body_time_;
};

class RequestBody : public Source {
 public:
  explicit RequestBody(std::shared_ptr<OpenRequest> open_request) : request_(std::move(open_request)) {}
  Async<std::string> next() override { return request_->next_piece(); }

 private:
  std::shared_ptr<OpenRequest> request_;
};

// Clients may also write the whole address of what they want, as they do for proxies.
void use_path_only(Request& request) {
  const auto scheme = request.target.find("://");
  if (request.target.starts_with('/') || scheme == std::string::npos) return;
  const auto path = std::min(request.target.find_first_of("/?", scheme + 3), request.target.size());
  request.headers.set("Host", request.target.substr(scheme + 3, path - scheme - 3));
  request.target.erase(0, path);
  if (!request.target.starts_with('/')) request.target.insert(0, "/");
}

Request take_head(IncomingRequest& incoming, const SocketAddress& peer) {
  Request request{.method = std::move(incoming.method),
                  .target = std::move(incoming.target),
                  .headers = std::move(incoming.headers),
                  .peer = peer};
  use_path_only(request);
  return request;
}

Async<Body> take_body(std::shared_ptr<OpenRequest> open_request) {
  // A body that is already here is handed over as text. It keeps no reference to the request, so
  // the service may hold it without costing the connection.
  if (open_request->has_arrived()) co_return co_await open_request->next_piece();
  // Must be read before the next line moves the pointer away.
  const auto size = open_request->incoming.size();
  co_return Body(std::make_unique<RequestBody>(std::move(open_request)), size);
}

// Plain functions put the texts together: what a coroutine keeps on its stack stays in memory while it waits.
std::string head_of(const Response& response, int version, bool last) {
  std::string head;
  head.reserve(512);
  head.append("HTTP/1.1 ").append(std::to_string(response.status)).append(" ");
  head.append(reason_phrase(response.status)).append("\r\n");
  append_headers(head, response.headers);
  if (!response.headers.find("Date")) head.append("Date: ").append(date_now()).append("\r\n");
  if (response.status == 101) {
    const std::string* protocol = response.headers.find("Upgrade");
    head.append("Connection: Upgrade\r\nUpgrade: ").append(protocol ? *protocol : "").append("\r\n");
  } else if (last) {
    head += "Connection: close\r\n";
  } else if (version < 11) {
    // HTTP/1.0 closes by default, so staying open has to be said; for 1.1 it goes without saying.
    head += "Connection: keep-alive\r\n";
  }
  return head;
}

Async<void> send(Socket& socket, Response& response, bool to_head, int version, bool last) {
  std::string head = head_of(response, version, last);
  if (response.status < 200 || response.status == 204 || response.status == 304) {
    co_await socket.write(std::move(head) + "\r\n");
  } else if (to_head) {
    if (const auto size = response.body.size())
      head.append("Content-Length: ").append(std::to_string(*size)).append("\r\n");
    co_await socket.write(std::move(head) + "\r\n");
  } else {
    co_await write_message(socket, std::move(head), std::move(response.body), version >= 11);
  }
}

// Closing at once would destroy an answer that the client hasn't read yet while it is still sending.
Async<void> close_gently(Socket& socket) {
  co_await socket.finish();
  socket.read_until(Clock::now() + kCloseTime);
  do {
    // Emptied before each read, so that what is thrown away doesn't pile up.
    socket.input.clear();
  } while (co_await socket.fill());
}

Async<void> run_upgrade(decltype(Response::upgrade) upgrade, std::shared_ptr<Socket> socket) {
  const Closing closing{socket};
  try {
    co_await upgrade(socket);
    co_await close_gently(*socket);
  } catch (const std::exception&) {
    // Either side may end such a connection at any time.
  }
}

Async<void> serve_http1(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service,
                        const async::Latch& shutdown) {
  Closing closing{socket};
  for (bool last = false; !last;) {
    socket->memory.forget_arrived();
    socket->read_idle(shutdown);
    // Waiting comes before the request is created, so an idle connection holds no state for one.
    co_await socket->wait_for_input();
    auto open_request = std::make_shared<OpenRequest>(socket);
    int refused = 0;
    try {
      if (!co_await open_request->read_head()) co_return;
    } catch (const Error& error) {
      // A coroutine can't wait inside a handler, so the status is carried out of it and answered
      // below. Errors without a status end the connection unanswered.
      refused = error.status();
      if (refused == 0) throw;
    }
    if (refused != 0) {
      Response refusal{.status = refused};
      co_await send(*socket, refusal, false, 11, true);
      break;
    }

    auto& incoming = open_request->incoming;
    const bool to_head = incoming.method == "HEAD";
    Request request = take_head(incoming, peer);
    // A weak pointer, so that a request kept by the service doesn't keep the socket alive; a
    // socket that is gone counts as abandoned.
    request.is_abandoned = [connection = std::weak_ptr(socket)] {
      const auto open = connection.lock();
      return !open || open->peer_has_gone();
    };
    if (!incoming.is_done()) request.body = co_await take_body(open_request);
    socket->only_reads = only_reads(request);
    Response response = co_await answer(service, std::move(request));
    if (response.status == 101 && response.upgrade) {
      open_request->end();
      socket->only_reads = false;
      socket->outlive_shutdown();
      auto upgrade = std::move(response.upgrade);
      co_await send(*socket, response, false, 11, false);
      async::spawn(co_await boost::asio::this_coro::executor,
                   run_upgrade(std::move(upgrade), std::exchange(closing.socket, nullptr)));
      co_return;
    }

    // Whoever still holds the body may be reading it; then only the end of the connection ends the request.
    const bool can_go_on = open_request.use_count() == 1 && (incoming.is_done() || co_await open_request->skip_rest());
    // HTTP/1.0 knows no chunks, so only the end of the connection can mark the end of a streamed
    // body.
    last = !can_go_on || !incoming.keep_alive() || shutdown.is_set() ||
           (response.body.streamed() && incoming.version < 11);
    co_await send(*socket, response, to_head, incoming.version, last);
    socket->only_reads = false;
    open_request->end();
  }
  co_await close_gently(*socket);
}

Async<bool> starts_http2(Socket& socket) {
  socket.read_until(Clock::now() + kHeadTime);
  // Goes on while the input could still become the preface: "P" waits for more, "PO" or "G" ends
  // it. Nothing is consumed, so either protocol finds its bytes in place.
  while (kHttp2Preface.starts_with(socket.input)) {
    if (socket.input.size() == kHttp2Preface.size()) co_return true;
    if (!co_await socket.fill()) co_return false;
  }
  co_return socket.input.starts_with(kHttp2Preface);
}

}  // namespace

// Formats at most once per second and thread. The view points into a buffer that a later call on
// the same thread may overwrite, so it must be copied before any wait.
std::string_view date_now() {
  static thread_local std::time_t written = -1;
  static thread_local char text[32];
  if (const std::time_t now = std::time(nullptr); now != written) {
    std::tm parts{};
    std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", gmtime_r(&now, &parts));
    written = now;
  }
  return text;
}

bool only_reads(const Request& request) { return request.method == "GET" || request.method == "HEAD"; }

Async<Response> answer(const Service& service, Request request) {
  try {
    co_return co_await service(std::move(request));
  } catch (const std::exception&) {
    co_return Response{.status = 500};
  }
}

Async<void> serve(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service,
                  const async::Latch& shutdown) {
  socket->read_idle(shutdown);
  // The time for the preface starts only after this wait, so a silent new connection counts as
  // idle, not as slow.
  co_await socket->wait_for_input();
  if (co_await starts_http2(*socket)) {
    co_await serve_http2(std::move(socket), std::move(peer), service, shutdown);
  } else {
    co_await serve_http1(std::move(socket), std::move(peer), service, shutdown);
  }
}

}  // namespace http
