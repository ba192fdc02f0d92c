// What clients and servers exchange: requests and answers with their headers and bodies.
#pragma once
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/async.hpp"
#include "http/address.hpp"

namespace http {

struct Header {
  std::string name, value;
};

// Whether a header's value is visible ASCII, blanks and tabs.
bool is_readable(std::string_view value);

// In the order of arrival; names compare without regard to case.
class Headers {
 public:
  Headers() = default;
  Headers(std::initializer_list<std::pair<std::string_view, std::string_view>> headers);

  const std::string* find(std::string_view name) const;  // the first value, or null
  // The first value if it is readable, else null.
  const std::string* text(std::string_view name) const;

  void set(std::string_view name, std::string value);  // in place of all values it has
  void add(std::string name, std::string value);       // both refuse names and values that would break the message
  void remove(std::string_view name);

  auto begin() const { return headers_.begin(); }
  auto end() const { return headers_.end(); }
  std::size_t size() const { return headers_.size(); }

 private:
  std::vector<Header> headers_;
};

// Yields a body piece by piece, never an empty one before the end. A piece is asked for when the one before it was
// taken, so a slow reader slows the source down. An exception breaks the message off, visibly for the peer.
class Source {
 public:
  virtual ~Source() = default;
  virtual Async<std::string> next() = 0;  // empty at the end
};

// Bytes, or a source of them.
class Body {
 public:
  Body() = default;
  Body(std::string bytes) : bytes_(std::move(bytes)) {}
  Body(const char* text) : bytes_(text) {}
  Body(std::unique_ptr<Source> source, std::optional<std::uint64_t> size = {})
      : source_(std::move(source)), size_(size) {}

  bool streamed() const { return source_ != nullptr; }
  const std::string& bytes() const { return bytes_; }  // of a body that isn't streamed
  std::optional<std::uint64_t> size() const { return source_ ? size_ : bytes_.size(); }  // absent while unknown

  void enclose(std::string_view before, std::string_view after);  // adds text at both ends

  Async<std::string> next();                                     // the next piece; empty at the end
  Async<std::optional<std::string>> read_all(std::size_t most);  // the rest; nothing if it is longer than `most`

 private:
  std::string bytes_;
  std::unique_ptr<Source> source_;
  std::optional<std::uint64_t> size_;
};

// A connection as plain bytes, whatever carries it. One coroutine may read while another one writes.
class Stream {
 public:
  virtual ~Stream() = default;                      // closes the connection
  virtual Async<std::string> read() = 0;            // what has arrived, at most 16 KiB; empty at the end
  virtual Async<void> write(std::string data) = 0;  // all of it
  virtual Async<void> finish() = 0;                 // tells the peer that nothing more will come
};

struct Request {
  std::string method = "GET";
  std::string target = "/";  // path and query as they stand on the wire
  Headers headers;
  Body body;

  // Of a request that was received.
  SocketAddress peer;
  std::function<bool()> is_abandoned;  // whether its client has gone; to be asked on the connection's loop

  std::string_view path() const { return std::string_view(target).substr(0, target.find('?')); }
  std::string_view query() const;  // without the question mark
};

struct Response {
  int status = 200;
  Headers headers;
  Body body;

  // With status 101: takes the connection over once the answer is sent, and lives until its coroutine ends. The server
  // doesn't wait for it when it shuts down.
  std::move_only_function<Async<void>(std::shared_ptr<Stream>)> upgrade;

  // What the access log says about the answer.
  std::optional<std::string> auth_id, error_message;
  bool logged = false;  // by another daemon already
};

// The standard phrase of a status code; empty where there is none.
std::string_view reason_phrase(int status);

}  // namespace http
