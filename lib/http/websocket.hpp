// Websockets, as terminals use them: a stream of bytes in both directions, without the boundaries of messages.
#pragma once
#include <span>

#include "async/semaphore.hpp"
#include "http/message.hpp"

namespace http {

enum class FrameKind : std::uint8_t { continuation, text, binary, close = 8, ping, pong };

// The peer learns the code and the message before the connection ends.
struct WebSocketError : Error {
  WebSocketError(std::uint16_t code, std::string message) : Error(std::move(message)), close_code(code) {}
  std::uint16_t close_code;
};

struct FrameHeader {
  FrameKind kind;
  std::array<char, 4> key{};  // without one, all zero
  std::uint64_t payload = 0;
  std::size_t size = 0;  // of the header itself

  bool is_control() const { return kind >= FrameKind::close; }
};

// Nothing where `bytes` doesn't hold a whole header yet.
std::optional<FrameHeader> parse_frame_header(std::string_view bytes);
std::string create_frame(FrameKind kind, std::string_view payload, bool masked);

// The payload's first byte is masked with key[position % 4]. Masking twice gives back the text.
void mask_bytes(const std::array<char, 4>& key, std::uint64_t position, std::span<char> bytes);

class WebSocket final : public Stream {
 public:
  // Clients mask what they write, as the protocol demands; their key is all zero, which changes nothing.
  enum class Side : std::uint8_t { server, client };
  WebSocket(std::shared_ptr<Stream> connection, Side side)
      : connection_(std::move(connection)), masked_(side == Side::client) {}

  Async<std::string> read() override;            // answers pings on the way, and the peer's farewell
  Async<void> write(std::string data) override;  // as one frame
  Async<void> finish() override;                 // says farewell, unless the peer was first

 private:
  Async<void> send(FrameKind kind, std::string payload);
  Async<bool> answer(FrameKind kind, std::string payload);  // false at the end
  std::string take_payload();

  std::shared_ptr<Stream> connection_;
  const bool masked_;
  const async::Semaphore turn_{1};  // to write: pongs go out between two frames
  std::string input_;
  std::optional<FrameHeader> frame_;
  std::uint64_t taken_ = 0;  // of the frame's payload
  bool closed_ = false;
};

// The server's side of the opening. Add the answer's `upgrade`, which makes the connection a WebSocket.
Response websocket_handshake(const Headers& request);

// Copies in both directions until one of the streams has ended, and finishes the other.
Async<void> relay(std::shared_ptr<Stream> a, std::shared_ptr<Stream> b);

}  // namespace http
