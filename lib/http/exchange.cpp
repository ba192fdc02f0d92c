/*
 * Sends one request over a connection and reads its answer. A streamed request body goes out in a
 * coroutine of its own while exchange() already waits for the answer; the two share a Sending,
 * which tells whether the body is out or has failed. The Answer then becomes the response's body
 * and holds the socket until the answer is read to its end, when the socket is handed to `release`
 * or closed.
 */
#include "http/exchange.hpp"

#include <boost/asio/this_coro.hpp>

#include "http/http1.hpp"

namespace http {
namespace {

// The body of a request on its way to the server, which may answer before it has read all.
struct Sending {
  std::exception_ptr error;
  bool done = false;
};

class Answer : public Source {
 public:
  Answer(std::shared_ptr<Socket> socket, std::shared_ptr<Sending> sending, std::optional<Clock::duration> silence,
         Release release)
      : socket_(std::move(socket)), sending_(std::move(sending)), silence_(silence), release_(std::move(release)) {}
  ~Answer() override {
    if (socket_) socket_->close();
  }

  Async<void> read_head(bool to_head) {
    try {
      // Interim answers such as 100 are skipped, each with a fresh parser, since one parser reads
      // one message. 101 ends the loop, as the connection then speaks another protocol.
      do {
        incoming.emplace();
        incoming->skip(to_head);
        limit_silence();
        if (!co_await incoming->read_head(*socket_)) throw Error("the connection was closed before an answer came");
      } while (incoming->status < 200 && incoming->status != 101);
    } catch (...) {
      // A request body that fails breaks the connection off, so the error of reading is only the
      // consequence; the caller gets the cause.
      if (sending_->error) std::rethrow_exception(sending_->error);
      throw;
    }
    end_when_read();
  }

  Async<std::string> next() override {
    if (!socket_) co_return std::string();
    limit_silence();
    std::string piece = co_await incoming->next_piece(*socket_);
    end_when_read();
    co_return piece;
  }

  std::optional<IncomingResponse> incoming;

 private:
  void limit_silence() {
    if (silence_) socket_->read_until(Clock::now() + *silence_);
  }

  void end_when_read() {
    if (!incoming->is_done()) return;
    // Emptied first: next() then reports the end, and the destructor leaves a released socket
    // alone.
    const auto socket = std::exchange(socket_, nullptr);
    // Bytes left in the input would be taken for the start of the next answer, and the next
    // request would run into a body that is still being sent.
    if (release_ && sending_->done && incoming->keep_alive() && socket->input.empty()) {
      release_(socket);
    } else {
      socket->close();
    }
  }

  std::shared_ptr<Socket> socket_;
  std::shared_ptr<Sending> sending_;
  std::optional<Clock::duration> silence_;
  Release release_;
};

Async<void> send_streamed(std::shared_ptr<Socket> socket, std::string head, Body body,
                          std::shared_ptr<Sending> sending) {
  try {
    co_await write_message(*socket, std::move(head), std::move(body));
    sending->done = true;
  } catch (...) {
    sending->error = std::current_exception();
  }
}

}  // namespace

static std::string head_of(const Request& request) {
  std::string head = fmt::format("{} {} HTTP/1.1\r\n", request.method, request.target);
  append_headers(head, request.headers);
  return head;
}

Async<Response> exchange(std::shared_ptr<Socket> socket, Request request, std::optional<Clock::duration> silence,
                         Release release) {
  std::string head = head_of(request);
  // No second Connection header can arise, since append_headers() leaves out the request's own.
  // `release` is tested here, before it moves into the Answer.
  if (!release) head += "Connection: close\r\n";
  request.headers = {};  // the answer may take its time

  const bool to_head = request.method == "HEAD";
  auto sending = std::make_shared<Sending>();
  auto answer = std::make_unique<Answer>(socket, sending, silence, std::move(release));
  if (request.body.streamed()) {
    async::spawn(co_await boost::asio::this_coro::executor,
                 send_streamed(std::move(socket), std::move(head), std::move(request.body), sending));
  } else {
    // A GET or HEAD without a body needs no length, while an empty POST goes through
    // write_message() and gets "Content-Length: 0".
    if (request.body.bytes().empty() && (to_head || request.method == "GET")) {
      co_await socket->write(std::move(head) + "\r\n");
    } else {
      co_await write_message(*socket, std::move(head), std::move(request.body));
    }
    sending->done = true;
  }

  co_await answer->read_head(to_head);
  IncomingResponse& incoming = *answer->incoming;
  Response response{.status = incoming.status, .headers = std::move(incoming.headers)};
  if (incoming.is_done()) co_return response;
  const auto size = incoming.size();
  response.body = Body(std::move(answer), size);
  co_return response;
}

Async<void> upgrade(Socket& socket, Request request, std::string_view protocol, Clock::duration silence) {
  co_await socket.write(fmt::format("{}Connection: Upgrade\r\nUpgrade: {}\r\n\r\n", head_of(request), protocol));
  socket.read_until(Clock::now() + silence);
  IncomingResponse incoming;
  if (!co_await incoming.read_head(socket)) throw Error("the connection was closed before an answer came");
  if (incoming.status != 101)
    throw Error::http(incoming.status, "server didn't upgrade: {} {}", incoming.status, reason_phrase(incoming.status));
  socket.read_until(Socket::kForever);
}

}  // namespace http
