/*
 * Carries a stream of bytes in WebSocket frames over another stream, and answers the opening
 * request. `read` collects input until a header is complete, then hands on payload as it arrives
 * and answers control frames in between. Whatever is sent, by `write`, `finish` or `read` itself,
 * goes through `send`, where `turn_` keeps frames from mixing. `input_`, `frame_` and `taken_`
 * hold the state between two reads; an empty string from `read` means the end.
 */
#include "http/websocket.hpp"

#include <algorithm>
#include <openssl/sha.h>

#include "text/base64.hpp"

namespace http {
namespace {

constexpr std::uint16_t kNormalEnd = 1000, kProtocolError = 1002, kUnexpected = 1011;
// The length codes 126 and 127 announce a longer length field, which control frames may not have.
constexpr std::size_t kMostControl = 125;

std::uint64_t read_number(std::string_view bytes) {
  std::uint64_t value = 0;
  // The most significant byte comes first: 01 2C gives 300. Without the cast, a byte above 7F
  // could be negative and would set all higher bits.
  for (const char byte : bytes) value = value << 8 | static_cast<unsigned char>(byte);
  return value;
}

void append_number(std::string& out, std::uint64_t value, int size) {
  // With a size of 0 nothing is appended, which `create_frame` relies on for short payloads.
  for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) out += static_cast<char>(value >> shift);
}

std::string close_payload(std::uint16_t code, std::string_view message = {}) {
  std::string payload;
  append_number(payload, code, 2);
  // Leaves 123 bytes for the message after the two of the code, so `create_frame` doesn't refuse a
  // long one.
  return payload.append(message.substr(0, kMostControl - payload.size()));
}

}  // namespace

std::optional<FrameHeader> parse_frame_header(std::string_view bytes) {
  if (bytes.size() < 2) return {};
  const auto first = static_cast<unsigned char>(bytes[0]), second = static_cast<unsigned char>(bytes[1]);
  const int kind = first & 0x0F;
  if (first & 0x70) throw WebSocketError(kProtocolError, "Extensions not supported");
  if (kind > 10 || (kind > 2 && kind < 8)) throw WebSocketError(kProtocolError, fmt::format("Unknown OpCode {}", kind));
  FrameHeader header{.kind = static_cast<FrameKind>(kind), .payload = second & 0x7Fu, .size = 2};
  if (header.is_control() && !(first & 0x80))
    throw WebSocketError(kProtocolError, "Control frames cannot be fragmented");
  // At this point the payload is still the 7-bit code, so 126 and 127 are refused before any
  // longer length is awaited.
  if (header.is_control() && header.payload > kMostControl)
    throw WebSocketError(kProtocolError, "Control frames cannot carry more than 125 bytes of data");

  const std::size_t length = header.payload == 126 ? 2 : header.payload == 127 ? 8 : 0;
  const std::size_t key = second & 0x80 ? header.key.size() : 0;
  // Nothing has been consumed yet, so the caller can try again with more bytes. A masked frame of
  // 300 bytes needs 2 + 2 + 4 = 8 for its header.
  if (bytes.size() < header.size + length + key) return {};
  if (length) header.payload = read_number(bytes.substr(header.size, length));
  header.size += length;
  bytes.copy(header.key.data(), key, header.size);
  header.size += key;
  return header;
}

std::string create_frame(FrameKind kind, std::string_view payload, bool masked) {
  if (kind >= FrameKind::close && payload.size() > kMostControl)
    throw WebSocketError(kUnexpected, "Control frames cannot have data longer than 125 bytes");
  std::string frame;
  // The longest header has 2 bytes, 8 of length and 4 of key.
  frame.reserve(payload.size() + 14);
  frame += static_cast<char>(0x80 | static_cast<int>(kind));
  // 300 bytes of binary data, masked, begin with 82 FE 01 2C and four zeros. 65535 is the last
  // size that fits in two bytes.
  const int length = payload.size() < 126 ? 0 : payload.size() <= UINT16_MAX ? 2 : 8;
  const std::size_t code = length == 0 ? payload.size() : length == 2 ? 126 : 127;
  frame += static_cast<char>((masked ? 0x80 : 0) | code);
  append_number(frame, payload.size(), length);
  if (masked) frame.append(4, '\0');
  return frame.append(payload);
}

void mask_bytes(const std::array<char, 4>& key, std::uint64_t position, std::span<char> bytes) {
  if (key == std::array<char, 4>{}) return;
  std::array<char, 4> turned;
  // At position 6 the key starts with its third byte, so that `turned[i % 4]` is `key[(6 + i) %
  // 4]`.
  std::ranges::rotate_copy(key, key.begin() + position % 4, turned.begin());
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= turned[i % 4];
}

std::string WebSocket::take_payload() {
  // Needs a frame. With 400 of 1000 bytes here, it returns those 400 and keeps the frame for the
  // other 600.
  const std::size_t size = std::min<std::uint64_t>(frame_->payload - taken_, input_.size());
  std::string piece = size == input_.size() ? std::exchange(input_, {}) : input_.substr(0, size);
  if (!input_.empty()) input_.erase(0, size);
  // Before `taken_` grows, because the piece's first byte decides where the key starts.
  mask_bytes(frame_->key, taken_, piece);
  taken_ += size;
  if (taken_ == frame_->payload) frame_.reset();
  return piece;
}

Async<std::string> WebSocket::read() {
  std::optional<WebSocketError> refusal;
  while (!refusal) {
    try {
      if (!frame_ && (frame_ = parse_frame_header(input_))) {
        input_.erase(0, frame_->size);
        taken_ = 0;
      }
    } catch (const WebSocketError& error) {
      // Kept for after the loop, since a handler can't `co_await` the farewell.
      refusal = error;
      break;
    }
    // A control frame is answered as a whole, so its payload must be complete; it has at most 125
    // bytes.
    if (frame_ && frame_->is_control() && input_.size() >= frame_->payload) {
      const FrameKind kind = frame_->kind;
      if (!co_await answer(kind, take_payload())) co_return std::string();
    } else if (frame_ && !frame_->is_control() && (!input_.empty() || frame_->payload == 0)) {
      // An empty frame is used up but not returned, as the caller would take it for the end.
      // Whether a frame is the last of its message makes no difference here.
      if (std::string piece = take_payload(); !piece.empty()) co_return piece;
    } else {
      std::string more = co_await connection_->read();
      if (more.empty()) co_return more;
      input_ = input_.empty() ? std::move(more) : input_ + more;
    }
  }
  co_await send(FrameKind::close, close_payload(refusal->close_code, refusal->message()));
  throw *refusal;
}

Async<bool> WebSocket::answer(FrameKind kind, std::string payload) {
  // A ping's payload goes back as a pong, and a close frame is returned with its code. A pong
  // needs no answer.
  if (kind != FrameKind::pong) co_await send(kind == FrameKind::ping ? FrameKind::pong : kind, std::move(payload));
  co_return kind != FrameKind::close;
}

Async<void> WebSocket::write(std::string data) { return send(FrameKind::binary, std::move(data)); }

// Browsers take an end without it for a broken connection.
Async<void> WebSocket::finish() {
  if (!closed_) co_await send(FrameKind::close, close_payload(kNormalEnd));
}

Async<void> WebSocket::send(FrameKind kind, std::string payload) {
  const auto permit = co_await turn_.acquire();
  // Set before the write is awaited, so that `finish` doesn't add a second farewell meanwhile.
  closed_ |= kind == FrameKind::close;
  co_await connection_->write(create_frame(kind, payload, masked_));
}

Response websocket_handshake(const Headers& request) {
  const auto get = [&](std::string_view name, std::string_view missing) {
    const std::string* value = request.find(name);
    if (!value) throw Error("{}", missing);
    if (!is_readable(*value)) throw Error("failed to convert header to a str");
    return *value;
  };
  const std::string protocol = get("Upgrade", "missing Upgrade header");
  const std::string version = get("Sec-WebSocket-Version", "missing websocket version");
  // The protocol fixes this text. The hash of key and text proves to the client that the server
  // understood the request as one for a WebSocket.
  const std::string key = get("Sec-WebSocket-Key", "missing websocket key") + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  if (protocol != "websocket") throw Error("invalid protocol name");
  if (version != "13") throw Error("invalid websocket version");

  std::string digest(SHA_DIGEST_LENGTH, '\0');
  SHA1(reinterpret_cast<const unsigned char*>(key.data()), key.size(), reinterpret_cast<unsigned char*>(digest.data()));
  Response response{.status = 101,
                    .headers = {{"Upgrade", "websocket"}, {"Sec-WebSocket-Accept", text::to_base64(digest)}}};
  if (const std::string* subprotocol = request.find("Sec-WebSocket-Protocol"))
    response.headers.add("Sec-WebSocket-Protocol", *subprotocol);
  return response;
}

// The streams are taken by value, so the coroutine keeps them alive as long as it runs.
static Async<void> copy(std::shared_ptr<Stream> from, std::shared_ptr<Stream> to) {
  for (std::string piece; !(piece = co_await from->read()).empty();) co_await to->write(std::move(piece));
}

Async<void> relay(std::shared_ptr<Stream> a, std::shared_ptr<Stream> b) {
  const auto ended = co_await async::race(copy(a, b), copy(b, a));
  // Index 0 is the copy from `a`: that one has ended, so `b` is told.
  co_await (ended.index() == 0 ? b : a)->finish();
}

}  // namespace http
