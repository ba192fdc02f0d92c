#include "http/websocket.hpp"

#include <gmock/gmock.h>

#include "http/client.hpp"
#include "http/server.hpp"
#include "http/testing.hpp"
#include "text/testing.hpp"

namespace http {
namespace {

using namespace std::literals;

TEST(WebSocket, ReadsFrameHeaders) {
  const auto read = [](std::string bytes) {
    return outcome([&] {
      const auto header = parse_frame_header(bytes);
      return header ? fmt::format("{}: {} after {}", static_cast<int>(header->kind), header->payload, header->size)
                    : "incomplete";
    });
  };
  EXPECT_EQ(read("\x82"), "incomplete");
  EXPECT_EQ(read("\x82\x05"), "2: 5 after 2");
  EXPECT_EQ(read("\x01\x7e\x01"), "incomplete");
  EXPECT_EQ(read("\x01\x7e\x01\x02"), "1: 258 after 4");
  EXPECT_EQ(read("\x82\xff\0\0\0\1\0\0\0\0key"s), "incomplete");
  EXPECT_EQ(read("\x82\xff\0\0\0\1\0\0\0\0key!"s), "2: 4294967296 after 14");
  EXPECT_EQ(read("\xc1\x01"), "Extensions not supported");
  EXPECT_EQ(read("\x83\x01"), "Unknown OpCode 3");
  EXPECT_EQ(read("\x09\x01"), "Control frames cannot be fragmented");
  EXPECT_EQ(read("\x88\x7e"), "Control frames cannot carry more than 125 bytes of data");
}

TEST(WebSocket, WritesTheShortestHeader) {
  for (const auto& [size, header] : {std::pair(0, 2), {125, 2}, {126, 4}, {65535, 4}, {65536, 10}})
    for (const bool masked : {false, true}) {
      const std::string frame = create_frame(FrameKind::binary, std::string(size, 'x'), masked);
      const std::size_t expected = header + (masked ? 4 : 0);
      EXPECT_EQ(frame.size(), expected + size);
      EXPECT_EQ(parse_frame_header(frame)->size, expected);
    }
  EXPECT_EQ(outcome([] { create_frame(FrameKind::ping, std::string(126, 'x'), false); }),
            "Control frames cannot have data longer than 125 bytes");
}

// Plays one side of a connection: hands out what has arrived and keeps what is written.
class Scripted : public Stream {
 public:
  explicit Scripted(std::vector<std::string> arriving) : arriving_(std::move(arriving)) {}
  Async<std::string> read() override {
    if (next_ == arriving_.size()) co_return std::string();
    co_return arriving_[next_++];
  }
  Async<void> write(std::string data) override {
    written += data;
    co_return;
  }
  Async<void> finish() override { co_return; }

  std::string written;

 private:
  std::vector<std::string> arriving_;
  std::size_t next_ = 0;
};

std::string masked(FrameKind kind, std::string payload) {
  std::string frame = create_frame(kind, payload, true);
  frame.replace(frame.size() - payload.size() - 4, 4, "abcd");
  mask_bytes({'a', 'b', 'c', 'd'}, 0, std::span(frame).last(payload.size()));
  return frame;
}

TEST(WebSocket, IsAStreamOfBytes) {
  std::string all = masked(FrameKind::text, "first ") + masked(FrameKind::ping, "are you there") +
                    masked(FrameKind::continuation, "") + masked(FrameKind::pong, "") +
                    masked(FrameKind::binary, std::string(300, 'x')) + masked(FrameKind::close, "\3\xe8") + "rest";
  for (const std::size_t size : {std::size_t(1), std::size_t(7), all.size()}) {
    std::vector<std::string> pieces;
    for (std::size_t i = 0; i < all.size(); i += size) pieces.push_back(all.substr(i, size));
    const auto connection = std::make_shared<Scripted>(pieces);
    const std::string got = async::run([](std::shared_ptr<Stream> peer) -> Async<std::string> {
      WebSocket socket(peer, WebSocket::Side::server);
      std::string bytes;
      for (std::string piece; !(piece = co_await socket.read()).empty();) bytes += piece;
      co_await socket.write("out");
      co_await socket.finish();  // the peer was first
      co_return bytes;
    }(connection));
    EXPECT_EQ(got, "first " + std::string(300, 'x')) << size;
    EXPECT_EQ(connection->written,
              "\x8a\x0d"
              "are you there\x88\2\3\xe8\x82\3out")
        << size;
  }
}

TEST(WebSocket, SaysFarewellWhenTheOtherSideEnds) {
  const auto connection = std::make_shared<Scripted>(std::vector<std::string>{masked(FrameKind::text, "in")});
  const auto other = std::make_shared<Scripted>(std::vector<std::string>{"last"});
  async::run(relay(other, std::make_shared<WebSocket>(connection, WebSocket::Side::server)));
  EXPECT_EQ(connection->written, "\x82\4last\x88\2\3\xe8");
}

TEST(WebSocket, TellsThePeerWhatIsWrong) {
  const auto connection = std::make_shared<Scripted>(std::vector<std::string>{"\x83\x01x"});
  EXPECT_EQ(outcome([&] { async::run(WebSocket(connection, WebSocket::Side::server).read()); }), "Unknown OpCode 3");
  EXPECT_EQ(connection->written, "\x88\x12\3\xeaUnknown OpCode 3");
}

TEST(WebSocket, IsOpenedByBothSides) {
  const auto service = [](Request request) -> Async<Response> {
    if (request.target == "/no") co_return Response{.status = 403};
    Response response = websocket_handshake(request.headers);
    response.upgrade = [](std::shared_ptr<Stream> connection) -> Async<void> {
      auto socket = std::make_shared<WebSocket>(std::move(connection), WebSocket::Side::server);
      co_await relay(socket, socket);  // an echo
    };
    co_return response;
  };
  const Listener listener;
  async::run([](Service echo, int descriptor, std::uint16_t port) -> Async<void> {
    async::spawn(serve_plain(descriptor, echo, {}, async::Latch()));
    const SimpleHttpClient client;
    const std::string url = fmt::format("http://127.0.0.1:{}", port);
    const auto socket = co_await client.open_websocket({.target = url + "/"});
    for (const std::size_t size : {5, 100'000}) {
      co_await socket->write(std::string(size, 'x'));
      std::string echoed;
      while (echoed.size() < size) echoed += co_await socket->read();
      EXPECT_EQ(echoed, std::string(size, 'x'));
    }
    std::string refusal;
    try {
      co_await client.open_websocket({.target = url + "/no"});
    } catch (const Error& error) {
      refusal = error.message();
    }
    EXPECT_EQ(refusal, "server didn't upgrade: 403 Forbidden");
  }(service, listener.descriptor, listener.port));
}

TEST(WebSocket, ChecksTheOpening) {
  const auto answer = [](Headers headers) {
    return outcome([&] { return *websocket_handshake(headers).headers.find("Sec-WebSocket-Accept"); });
  };
  // The example of the protocol's description.
  EXPECT_EQ(answer({{"Upgrade", "websocket"},
                    {"Sec-WebSocket-Version", "13"},
                    {"Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ=="}}),
            "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=");
  EXPECT_EQ(answer({}), "missing Upgrade header");
  EXPECT_EQ(answer({{"Upgrade", "h2c"}, {"Sec-WebSocket-Version", "13"}, {"Sec-WebSocket-Key", "x"}}),
            "invalid protocol name");
  EXPECT_EQ(answer({{"Upgrade", "websocket"}, {"Sec-WebSocket-Version", "8"}, {"Sec-WebSocket-Key", "x"}}),
            "invalid websocket version");
}

}  // namespace
}  // namespace http
