// What nghttp2 makes of the frames that arrive, and those that are sent.
#include "http/http1.hpp"
#include "http/http2.hpp"
#include "text/utf8.hpp"

namespace http::http2 {

constexpr std::uint32_t kMostStreams = 100;     // at once on one connection
constexpr std::size_t kWriteSize = 64 << 10;    // frames are gathered up to this size
constexpr std::size_t kLeastMemory = 64 << 10;  // of a request and what it causes, until it is answered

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
          const SharedExchange exchange = static_cast<Connection*>(user)->find(frame->hd.stream_id);
          if (!exchange) return 0;
          return static_cast<Connection*>(user)->add_header(*exchange, {reinterpret_cast<const char*>(name), name_size},
                                                            {reinterpret_cast<const char*>(value), value_size});
        });
    nghttp2_session_callbacks_set_on_frame_recv_callback(
        all, [](nghttp2_session*, const nghttp2_frame* frame, void* user) {
          const SharedExchange exchange = static_cast<Connection*>(user)->find(frame->hd.stream_id);
          if (!exchange) return 0;
          const bool complete = frame->hd.flags & NGHTTP2_FLAG_END_STREAM;
          if (frame->hd.type == NGHTTP2_HEADERS && frame->headers.cat == NGHTTP2_HCAT_REQUEST) {
            exchange->all_arrived = complete;
            return static_cast<Connection*>(user)->take_head(exchange);
          }
          if (complete && (frame->hd.type == NGHTTP2_DATA || frame->hd.type == NGHTTP2_HEADERS)) {
            exchange->all_arrived = true;
            exchange->arrival.notify();
          }
          return 0;
        });
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(
        all, [](nghttp2_session* session, std::uint8_t, std::int32_t id, const std::uint8_t* data, std::size_t size,
                void* user) {
          const SharedExchange exchange = static_cast<Connection*>(user)->find(id);
          if (!exchange || exchange->unwanted) return nghttp2_session_consume(session, id, size);
          exchange->arrived.append(reinterpret_cast<const char*>(data), size);
          static_cast<Connection*>(user)->keep(*exchange, size);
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
  socket_->read_until(Clock::now() + kHeadTime);
  if (!shutdown_.is_set()) return 0;
  if (last_request_ == Clock::time_point::max()) {
    nghttp2_submit_shutdown_notice(session_);  // the client sends its next requests elsewhere, and loses none
    last_request_ = Clock::now() + kNoticeTime;
  } else if (Clock::now() > last_request_) {
    nghttp2_submit_goaway(session_, NGHTTP2_FLAG_NONE, id, NGHTTP2_NO_ERROR, nullptr, 0);  // takes no more
  }
  return 0;
}

SharedExchange Connection::find(std::int32_t id) const {
  const auto found = exchanges_.find(id);
  return found == exchanges_.end() ? nullptr : found->second;
}

int Connection::add_header(Exchange& exchange, std::string_view name, std::string value) try {
  Request& request = exchange.request;
  keep(exchange, memory_of_header(name, value));
  if (exchange.kept > kMostHead) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
  if (name == ":method") {
    request.method = std::move(value);
  } else if (name == ":path") {
    request.target = std::move(value);
  } else if (name == ":authority") {
    request.headers.set("host", std::move(value));
  } else if (name == "host" && request.headers.find(name)) {
    if (value != *request.headers.find(name)) return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
  } else if (name == "cookie") {
    exchange.cookies.append(exchange.cookies.empty() ? "" : "; ").append(value);
  } else if (!name.starts_with(':')) {
    exchange.awaits_leave |= name == "expect" && text::equals_ignoring_case(value, "100-continue");
    request.headers.add(std::string(name), std::move(value));
  }
  return 0;
} catch (const std::exception&) {
  return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
}

int Connection::take_head(const SharedExchange& exchange) try {
  if (!exchange->cookies.empty()) exchange->request.headers.add("cookie", std::move(exchange->cookies));
  exchange->has_head = true;
  socket_->read_until(Socket::kForever);
  requests_.push_back(exchange);
  keep(*exchange, kLeastMemory);
  return 0;
} catch (const std::exception&) {
  return NGHTTP2_ERR_CALLBACK_FAILURE;
}

void Connection::keep(Exchange& exchange, std::size_t bytes) {
  exchange.kept += bytes;
  socket_->memory.keep(bytes);
}

void Connection::close(std::int32_t id) {
  const SharedExchange exchange = find(id);
  if (!exchange) return;
  exchange->closed = true;
  exchange->arrival.notify();
  exchange->departure.notify();
  if (exchange->only_reads) exchange->answering.end();
  nghttp2_session_consume_connection(session_, exchange->arrived.size());
  exchanges_.erase(id);
  if (!exchange->has_head) {
    socket_->memory.give_back(exchange->kept);  // nobody will answer
    const bool next_arrives = !exchanges_.empty() && !exchanges_.rbegin()->second->has_head;
    if (!next_arrives) socket_->read_until(Socket::kForever);
  }
  if (exchanges_.empty()) socket_->read_idle(shutdown_);
}

static ssize_t read_piece(nghttp2_session*, std::int32_t, std::uint8_t* room, std::size_t size, std::uint32_t* flags,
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

}  // namespace http::http2
