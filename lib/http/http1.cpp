/*
 * Parses messages off a socket with Beast's basic_parser and writes messages to one. The parser
 * calls the on_..._impl methods from within parse(), and they collect head and body in members;
 * read_head() has to come first, then next_piece() hands out the body until it is empty. One
 * object reads one message. Writing goes through write_message(), which marks the body's end by a
 * length, by chunks or by the end of the connection.
 */
#include "http/http1.hpp"

#include <algorithm>
#include <array>
#include <boost/asio/buffer.hpp>

#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace http {

namespace beast_http = boost::beast::http;

constexpr std::size_t kCopied = 64 << 10;  // smaller bodies go out together with their head

template <bool kRequest>
Incoming<kRequest>::Incoming() {
  this->header_limit(kMostHead);
  this->body_limit(boost::none);  // whoever takes the body limits it
}

template <bool kRequest>
Async<bool> Incoming<kRequest>::read_head(Socket& socket) {
  std::size_t taken = 0;  // finished lines leave the input, so the parser alone would take any number of them
  while (true) {
    // The bytes of the head that the parser has already taken, plus those still waiting: 40,000
    // taken and 30,000 newly arrived make 70,000, more than the 65,536 allowed.
    const std::size_t arrived = taken + socket.input.size(), kept = memory_of_headers_;
    const bool complete = !socket.input.empty() && parse(socket.input);
    socket.memory.keep_arrived(memory_of_headers_ - kept);
    if (complete) {
      check_head();
      co_return true;
    }
    taken = arrived - socket.input.size();
    // Checked only while the head is incomplete, since a finished one may have brought much of the
    // body along.
    if (arrived > kMostHead) throw Error::http(431, "the head of the message is too large");
    if (co_await socket.fill()) continue;
    if (arrived == 0) co_return false;
    throw Error("the connection was closed in the middle of a message");
  }
}

template <bool kRequest>
void Incoming<kRequest>::check_head() const {
  int hosts = 0;
  for (const Header& header : headers) {
    if (text::equals_ignoring_case(header.name, "Transfer-Encoding") &&
        !text::equals_ignoring_case(header.value, "chunked")) {
      const std::string reason =
          fmt::format("nobody here can read a body with the transfer encoding {}", text::quoted(header.value));
      throw kRequest ? Error::http(501, "{}", reason) : Error("{}", reason);
    }
    hosts += text::equals_ignoring_case(header.name, "Host");
  }
  // HTTP/1.0 (version 10) may leave Host out, but two of them are refused in any version.
  if (kRequest && (hosts > 1 || (hosts == 0 && version >= 11)))
    throw Error::http(400, "a request needs exactly one Host header");
}

template <bool kRequest>
Async<std::string> Incoming<kRequest>::next_piece(Socket& socket) {
  while (piece_.empty() && !is_done()) {
    if (!socket.input.empty() && parse(socket.input)) continue;
    if (!piece_.empty()) break;
    if (socket.input.size() > kMostHead) throw Error::http(400, "the head of a chunk is too large");
    if (co_await socket.fill()) continue;
    // Without a length or chunks, the end of the connection ends the body, and put_eof() completes
    // the message. Otherwise part of it is missing.
    if (!this->need_eof()) throw Error("the connection was closed in the middle of a message");
    Code error;
    this->put_eof(error);
  }
  co_return std::exchange(piece_, {});
}

template <bool kRequest>
std::optional<std::uint64_t> Incoming<kRequest>::size() const {
  if (is_done()) return 0;
  const auto length = this->content_length();
  return length ? std::optional<std::uint64_t>(*length) : std::nullopt;
}

template <bool kRequest>
bool Incoming<kRequest>::parse(std::string& input) {
  // While the head is read, the parser stops right behind it, so the body's bytes stay in the
  // input until next_piece() wants them.
  this->eager(this->is_header_done());
  Code error;
  const std::size_t used = this->put(boost::asio::buffer(input), error);
  // What wasn't used stays for the next call. The texts given to the on_..._impl methods point
  // into `input`, so those have to copy them before this.
  input.erase(0, used);
  if (error == beast_http::error::need_more) return false;
  if (error) throw Error::http(error == beast_http::error::header_limit ? 431 : 400, "{}", error.message());
  return true;
}

template <bool kRequest>
void Incoming<kRequest>::on_request_impl(beast_http::verb, Text name, Text path, int http, Code& error) {
  if (!is_safe_target(path)) error = beast_http::error::bad_target;
  method.assign(name.data(), name.size());
  target.assign(path.data(), path.size());
  version = http;
}

template <bool kRequest>
void Incoming<kRequest>::on_response_impl(int code, Text, int http, Code&) {
  status = code;
  version = http;
}

template <bool kRequest>
void Incoming<kRequest>::on_field_impl(beast_http::field, Text name, Text value, Code& error) {
  if (this->is_header_done()) return;  // trailers are dropped
  memory_of_headers_ += memory_of_header(name, value);
  // Many tiny headers reach this limit before the one on the wire, because each counts
  // sizeof(Header) as well.
  if (memory_of_headers_ > kMostHead) {
    error = beast_http::error::header_limit;
  } else {
    headers.add(std::string(name), std::string(value));
  }
}

template <bool kRequest>
std::size_t Incoming<kRequest>::on_body_impl(Text bytes, Code&) {
  piece_.append(bytes.data(), bytes.size());
  return bytes.size();
}

template class Incoming<true>;
template class Incoming<false>;

bool is_safe_target(std::string_view target) {
  // Bytes from 0x80 up fail whether char is signed or not: they are negative in one case and above
  // 0x7e in the other.
  return !target.empty() && std::ranges::all_of(target, [](char c) { return c > 0x20 && c < 0x7f && c != '"'; });
}

bool describes_connection(std::string_view header) {
  constexpr std::array<std::string_view, 6> kAll = {"connection",       "content-length",    "keep-alive",
                                                    "proxy-connection", "transfer-encoding", "upgrade"};
  return std::ranges::any_of(kAll, [&](auto one) { return text::equals_ignoring_case(one, header); });
}

void append_headers(std::string& head, const Headers& headers) {
  for (const Header& header : headers)
    if (!describes_connection(header.name)) head.append(header.name).append(": ").append(header.value).append("\r\n");
}

static Async<void> write_pieces(Socket& socket, Body body, std::optional<std::uint64_t> size, bool chunks) {
  std::uint64_t written = 0;
  while (true) {
    std::string piece = co_await body.next();
    if (piece.empty()) break;
    written += piece.size();
    // Checked before the write, since the peer would take the surplus for the start of the next
    // message.
    if (size && written > *size) throw Error("the body is longer than it was said to be");
    // Sizes are hexadecimal: 26 bytes go out as "1a", a line end, the bytes and another line end.
    // An empty piece has left the loop above; as a chunk it would end the body.
    if (!size && chunks) piece = fmt::format("{:x}\r\n{}\r\n", piece.size(), piece);
    co_await socket.write(std::move(piece));
  }
  if (size && written < *size) throw Error("the body is shorter than it was said to be");
  if (!size && chunks) co_await socket.write("0\r\n\r\n");
}

Async<void> write_message(Socket& socket, std::string head, Body body, bool chunks) {
  const auto size = body.size();
  if (size) {
    head.append("Content-Length: ").append(std::to_string(*size)).append("\r\n\r\n");
  } else {
    head += chunks ? "Transfer-Encoding: chunked\r\n\r\n" : "\r\n";
  }
  if (!body.streamed() && *size <= kCopied) {
    co_await socket.write(std::move(head) + body.bytes());
    co_return;
  }

  try {
    co_await socket.write(std::move(head));
    co_await write_pieces(socket, std::move(body), size, chunks);
  } catch (...) {
    // Part of the message may be out already, so nothing else can follow it on this connection.
    socket.break_off();
    throw;
  }
}

}  // namespace http
