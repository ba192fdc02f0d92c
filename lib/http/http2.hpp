// One HTTP/2 connection of the server: many requests and their answers at once, all on the connection's loop.
#pragma once
#include <map>
#include <nghttp2/nghttp2.h>

#include "http/serve.hpp"
#include "http/signal.hpp"

namespace http::http2 {

// One request and its answer.
struct Exchange {
  explicit Exchange(std::int32_t stream) : id(stream) {}

  const std::int32_t id;
  bool closed = false;  // nothing can be sent or received any more

  Request request;
  std::string cookies;  // clients may send each one by itself
  bool has_head = false;
  std::size_t kept = 0;  // bytes that count as the client's
  BodyTime body_time;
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
using SharedExchange = std::shared_ptr<Exchange>;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  Connection(std::shared_ptr<Socket> socket, SocketAddress peer, const Service& service, const async::Latch& shutdown,
             async::Loop loop)
      : socket_(std::move(socket)),
        peer_(std::move(peer)),
        service_(service),
        shutdown_(shutdown),
        loop_(std::move(loop)) {}
  ~Connection() { nghttp2_session_del(session_); }

  Async<void> run();

  Async<std::string> next_piece(SharedExchange exchange);
  void drop_body(Exchange& exchange);
  void count_taken(std::size_t size) { taken_ += size; }

 private:
  // What nghttp2 calls while it takes in what has arrived. None of it may send.
  static nghttp2_session* make_session(Connection* self);
  int open(std::int32_t id);
  SharedExchange find(std::int32_t id) const;
  int add_header(Exchange& exchange, std::string_view name, std::string value);
  int take_head(const SharedExchange& exchange);
  void keep(Exchange& exchange, std::size_t bytes);
  void close(std::int32_t id);

  Async<void> read_frames();
  Request take_request(const SharedExchange& exchange);
  Async<void> respond(SharedExchange exchange);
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
  std::map<std::int32_t, SharedExchange> exchanges_;
  std::vector<SharedExchange> requests_;  // complete heads that nobody answers yet
  std::size_t responding_ = 0;
  std::uint64_t taken_ = 0;  // bytes of all answers
  bool writing_ = false;
  Clock::time_point last_request_ = Clock::time_point::max();  // once the client knows of the shutdown
  Signal ended_;                                               // one of the coroutines that answer or write
};

}  // namespace http::http2
