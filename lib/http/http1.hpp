// HTTP/1.1 as it stands on the wire, for both sides of a connection. Only for the sources of this library.
#pragma once
#include <boost/beast/http/basic_parser.hpp>

#include "http/socket.hpp"

namespace http {

// One request or one answer that is read off a connection.
template <bool kRequest>
class Incoming : boost::beast::http::basic_parser<kRequest> {
 public:
  using Parser = boost::beast::http::basic_parser<kRequest>;
  using Parser::is_done, Parser::keep_alive, Parser::skip;  // skip(true): the answer to HEAD has no body

  Incoming();

  // Reads up to the end of the head; false if the peer closed the connection instead of sending anything. Throws an
  // Error with status 400 or 431 where the bytes aren't HTTP or the head is too large.
  Async<bool> read_head(Socket& socket);
  Async<std::string> next_piece(Socket& socket);  // of the body; empty at its end

  std::optional<std::uint64_t> size() const;  // of the body, as far as the peer has said it

  std::string method, target;  // of a request
  int status = 0;              // of an answer
  int version = 11;            // 10 for HTTP/1.0
  Headers headers;

 private:
  using Code = boost::system::error_code;
  using Text = boost::beast::string_view;

  bool parse(std::string& input);  // false if it needs more
  void check_head() const;

  void on_request_impl(boost::beast::http::verb, Text name, Text path, int http, Code& error) override;
  void on_response_impl(int code, Text reason, int http, Code& error) override;
  void on_field_impl(boost::beast::http::field, Text name, Text value, Code& error) override;
  void on_header_impl(Code&) override {}
  void on_body_init_impl(const boost::optional<std::uint64_t>&, Code&) override {}
  std::size_t on_body_impl(Text bytes, Code& error) override;
  void on_chunk_header_impl(std::uint64_t, Text, Code&) override {}
  std::size_t on_chunk_body_impl(std::uint64_t, Text bytes, Code& error) override { return on_body_impl(bytes, error); }
  void on_finish_impl(Code&) override {}

  std::size_t memory_of_headers_ = 0;
  std::string piece_;
};

using IncomingRequest = Incoming<true>;
using IncomingResponse = Incoming<false>;

inline constexpr std::size_t kMostHead = 64 << 10;  // bytes of a message's head, on the wire and in memory
// What a header takes there: short ones need much more than their letters.
inline std::size_t memory_of_header(std::string_view name, std::string_view value) {
  return sizeof(Header) + name.size() + value.size();
}

// A target goes into log lines and messages as it is, so nothing may stand in it that could end or forge one.
bool is_safe_target(std::string_view target);

// Headers about the connection and the length belong to whoever writes a message, not to the message.
bool describes_connection(std::string_view header);
// Appends all others.
void append_headers(std::string& head, const Headers& headers);

// Completes the head with the length of the body and writes both. A body of unknown length is chunked; for a peer that
// can't read chunks it ends with the connection. An error of the body's source breaks the connection off.
Async<void> write_message(Socket& socket, std::string head, Body body, bool chunks = true);

}  // namespace http
