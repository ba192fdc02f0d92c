/*
 * Runs the server in a thread of its own on a free loopback port and talks to it over blocking
 * sockets, with hand-written bytes, curl and nghttp. The path of a request picks what `respond`
 * does with it, such as waiting, failing, streaming or leaving the body unread. Two latches that
 * the fixture shares with the server start the shutdown and its last moment; `TearDown` sets both
 * and joins the thread. The TLS tests add a certificate made on the spot. Many checks depend on
 * real pauses, so the durations in `respond` and in the tests belong together.
 */
#include "http/server.hpp"

#include <arpa/inet.h>
#include <deque>
#include <fstream>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

#include "text/testing.hpp"

namespace http {
namespace {

using namespace std::chrono_literals;
using testing::AllOf, testing::EndsWith, testing::HasSubstr, testing::Not, testing::StartsWith;

// A blocking client that shares no code with the server.
class Client {
 public:
  // `from` is the client's own address. Another one in the loopback range makes the server see a
  // different party.
  explicit Client(std::uint16_t port, in_addr_t from = INADDR_LOOPBACK) : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
    const sockaddr_in own{.sin_family = AF_INET, .sin_addr = {htonl(from)}};
    if (::bind(socket_, reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0) throw Error("can't bind");
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    // An answer that never comes fails the test after 20 s instead of hanging it.
    timeval limit{.tv_sec = 20};
    ::setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    if (::connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) throw Error("can't connect");
  }
  // The source is left with -1 and null, for which the destructor does nothing, so the descriptor
  // is closed just once.
  Client(Client&& other) noexcept
      : socket_(std::exchange(other.socket_, -1)), tls_(std::exchange(other.tls_, nullptr)) {}
  ~Client() {
    SSL_free(tls_);
    if (socket_ >= 0) ::close(socket_);
  }

  bool start_tls(int newest = TLS1_3_VERSION) {
    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    SSL_CTX_set_max_proto_version(context, newest);
    // Level 0 lets the client offer even TLS 1.1, so that a refusal comes from the server and not
    // from this side.
    SSL_CTX_set_security_level(context, 0);
    tls_ = SSL_new(context);
    // The session holds its own reference to the context, so this one can go at once.
    SSL_CTX_free(context);
    SSL_set_fd(tls_, socket_);
    return SSL_connect(tls_) == 1;
  }
  std::string certificate_name() const {
    X509* certificate = SSL_get1_peer_certificate(tls_);
    char name[64] = {};
    X509_NAME_get_text_by_NID(X509_get_subject_name(certificate), NID_commonName, name, sizeof name);
    X509_free(certificate);
    return name;
  }

  Client& send(std::string_view bytes) {
    const auto size = static_cast<int>(bytes.size());
    // Without MSG_NOSIGNAL, writing to a connection that the server has closed would end the whole
    // test process by a signal.
    const auto sent =
        tls_ ? SSL_write(tls_, bytes.data(), size) : ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent != size) throw Error("can't send");
    return *this;
  }
  // Reads until the text has come, which it must, or to the end.
  std::string read_to(std::string_view text) {
    // An empty text is never looked for, which is how `read_all()` gets everything up to the end.
    while (text.empty() || !arrived_.contains(text)) {
      char room[4096];
      const auto size = tls_ ? SSL_read(tls_, room, sizeof room) : ::recv(socket_, room, sizeof room, 0);
      if (size <= 0) {
        // A closed connection gives 0, a reset or the timeout a negative number.
        broken_ = size < 0;
        EXPECT_EQ(text, "") << "has not come";
        return std::exchange(arrived_, {});
      }
      arrived_.append(room, static_cast<std::size_t>(size));
    }
    // What came after the text stays for the next call: reading to the empty line of an upgrade's
    // head leaves "<early>" in place.
    const auto end = arrived_.find(text) + text.size();
    std::string taken = arrived_.substr(0, end);
    arrived_.erase(0, end);
    return taken;
  }
  std::string read_all() { return read_to(""); }
  // Whether it has come already.
  bool has(std::string_view text) {
    // Takes what the system has already buffered and never waits. It reads the socket directly, so
    // it suits only connections without TLS.
    char room[4096];
    for (ssize_t size; (size = ::recv(socket_, room, sizeof room, MSG_DONTWAIT)) > 0;)
      arrived_.append(room, static_cast<std::size_t>(size));
    return arrived_.contains(text);
  }
  bool broken() const { return broken_; }  // reset instead of closed

 private:
  int socket_;
  SSL* tls_ = nullptr;
  std::string arrived_;
  bool broken_ = false;
};

// Yields three pieces, or fails after the first.
class Pieces : public Source {
 public:
  explicit Pieces(bool fails) : fails_(fails) {}
  Async<std::string> next() override {
    if (fails_ && next_ == 1) throw Error("the disk is gone");
    // Gives "a", "b" and "c", then the empty piece that ends a body.
    co_return next_ < 3 ? std::string(1, static_cast<char>('a' + next_++)) : std::string();
  }

 private:
  bool fails_;
  int next_ = 0;
};

// An empty read means that the client has finished. One long text may come back in several pairs
// of brackets, because each read gets its own.
Async<void> echo_lines(std::shared_ptr<Stream> stream) {
  for (std::string data = co_await stream->read(); !data.empty(); data = co_await stream->read())
    co_await stream->write("<" + data + ">");
}

// Atomic because the server's thread counts while the test's thread reads.
std::atomic<int> given_up = 0;

// What a client asks for and doesn't wait for.
Async<void> work_for_long() {
  // The destructor also runs when the coroutine is cancelled in its sleep, and `ends` is still
  // false then. So only work that was broken off is counted.
  struct Running {
    bool ends = false;
    ~Running() { given_up += !ends; }
  } running;
  co_await async::sleep(3s);
  running.ends = true;
}

// "/long", "/slow" and "/slower" only wait and then fall through to the last answer, which repeats
// the target and the Host header. Unknown paths get that answer at once.
Async<Response> respond(Request request) {
  const auto path = request.path();
  if (path == "/long") co_await work_for_long();
  if (path == "/body") {
    // Bodies of up to 1,048,576 bytes come back behind the method; beyond that there is no text
    // and the answer is "too large".
    auto body = co_await request.body.read_all(1 << 20);
    co_return Response{.body = body ? request.method + ":" + *body : "too large"};
  }
  if (path == "/early") co_return Response{.status = 403, .body = "no"};
  if (path == "/empty") co_return Response{.status = 204};
  if (path == "/slow") co_await async::sleep(300ms);
  if (path == "/slower") co_await async::sleep(9s);
  if (path == "/large") co_return Response{.body = std::string(32 << 20, 'x')};
  if (path == "/cookies") co_return Response{.body = *request.headers.find("Cookie")};
  if (path == "/stream") co_return Response{.body = Body(std::make_unique<Pieces>(false))};
  // The size must match the three pieces of one byte each, since it is announced before they are
  // read.
  if (path == "/sized") co_return Response{.body = Body(std::make_unique<Pieces>(false), 3)};
  if (path == "/broken") co_return Response{.body = Body(std::make_unique<Pieces>(true))};
  if (path == "/fails") throw Error("never shown");
  if (path == "/upgrade") co_return Response{.status = 101, .headers = {{"Upgrade", "echo"}}, .upgrade = echo_lines};
  co_return Response{.headers = {{"X-Host", request.headers.find("Host") ? *request.headers.find("Host") : ""}},
                     .body = request.target};
}

std::string repeat(std::string_view text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

class ServerTest : public testing::Test {
 protected:
  void start(std::shared_ptr<TlsAcceptorSlot> tls = nullptr) {
    const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
    // No port is given, so the system picks a free one, which `getsockname` then tells. Tests can
    // thus run side by side.
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ASSERT_EQ(::bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    // Listening starts before the thread does, so clients may connect as soon as `start` returns;
    // they queue until the server accepts them.
    ASSERT_EQ(::listen(listener, 1024), 0);
    ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    server_ = std::thread([this, listener, tls] {
      async::run(serve_tls(listener, tls, respond, {.last_moment = last_moment_}, shutdown_));
      // Set only after `serve_tls` has returned, so it shows that the last connection is over.
      ended_ = true;
    });
  }
  // Both latches are needed, or a client that takes nothing could hold up the join. Without the
  // join, destroying a running thread would terminate the process.
  void TearDown() override {
    shutdown_.set();
    last_moment_.set();
    if (server_.joinable()) server_.join();
  }
  // Reads to the end of the connection, so the request has to be one after which the server
  // closes.
  std::string ask(std::string_view request) { return Client(port_).send(request).read_all(); }

  std::uint16_t port_ = 0;
  async::Latch shutdown_, last_moment_;
  std::atomic<bool> ended_ = false;

 private:
  std::thread server_;
};

TEST_F(ServerTest, AnswersByTheRulesOfHttp) {
  start();
  // Goes right behind the path and ends after a complete header line, so a case can add more
  // headers or the empty line.
  const std::string close = " HTTP/1.1\r\nHost: h\r\nConnection: close\r\n";
  const std::string bad = "HTTP/1.1 400 ";
  struct Case {
    std::string request;
    testing::Matcher<std::string> answer;
  };
  // Lengths count the echoed target: "/a?b=c" has 6 bytes, and HEAD announces the 2 of "/a"
  // without sending them. Chunks of 1 and 2 bytes make "abc"; neither the extension "x=y" nor the
  // trailer gets into the body. A chunk size that makes no sense gives 500 rather than 400,
  // because the head was fine and the error only appears while the service reads the body.
  const std::vector<Case> cases = {
      {"GET /a?b=c" + close + "\r\n",
       AllOf(StartsWith("HTTP/1.1 200 OK\r\nX-Host: h\r\nDate: "), HasSubstr("\r\nContent-Length: 6\r\n"),
             HasSubstr("\r\nConnection: close\r\n"), EndsWith("\r\n\r\n/a?b=c"))},
      {"HEAD /a" + close + "\r\n", AllOf(HasSubstr("Content-Length: 2"), EndsWith("\r\n\r\n"))},
      {"GET http://other:1/x?y" + close + "\r\n", AllOf(HasSubstr("X-Host: other:1"), EndsWith("\r\n\r\n/x?y"))},
      {"GET http://other?y" + close + "\r\n", EndsWith("\r\n\r\n/?y")},
      {"GET /empty" + close + "\r\n", AllOf(StartsWith("HTTP/1.1 204 "), Not(HasSubstr("Content-Length")))},
      {"GET /fails" + close + "\r\n", AllOf(StartsWith("HTTP/1.1 500 "), Not(HasSubstr("never shown")))},
      {"POST /body" + close + "Content-Length: 3\r\n\r\nabc", EndsWith("\r\n\r\nPOST:abc")},
      {"POST /body" + close + "Transfer-Encoding: chunked\r\n\r\n1\r\na\r\n2;x=y\r\nbc\r\n0\r\nHost: forged\r\n\r\n",
       EndsWith("\r\n\r\nPOST:abc")},
      {"GET /stream" + close + "\r\n",
       AllOf(HasSubstr("Transfer-Encoding: chunked"), EndsWith("\r\n\r\n1\r\na\r\n1\r\nb\r\n1\r\nc\r\n0\r\n\r\n"))},
      {"GET /sized" + close + "\r\n", AllOf(HasSubstr("Content-Length: 3"), EndsWith("\r\n\r\nabc"))},
      {"GET /stream HTTP/1.0\r\nConnection: keep-alive\r\n\r\n",
       AllOf(Not(HasSubstr("chunked")), EndsWith("\r\n\r\nabc"))},
      {"GET /a HTTP/1.0\r\n\r\n", EndsWith("/a")},
      {"nonsense\r\n\r\n", StartsWith(bad)},
      {"GET /\"forged HTTP/1.1\r\nHost: h\r\n\r\n", StartsWith(bad)},
      {"GET /\x80 HTTP/1.1\r\nHost: h\r\n\r\n", StartsWith(bad)},
      {"POST /body HTTP/1.1\r\nHost: h\r\nContent-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
       StartsWith(bad)},
      {"POST /body HTTP/1.1\r\nHost: h\r\nContent-Length: 3\r\nContent-Length: 4\r\n\r\nabcd", StartsWith(bad)},
      {"POST /body" + close + "Transfer-Encoding: gzip\r\n\r\n", StartsWith("HTTP/1.1 501 ")},
      {"POST /body" + close + "Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n", StartsWith("HTTP/1.1 501 ")},
      {"GET /a HTTP/1.1\r\nAccept: */*\r\n\r\n", StartsWith(bad)},
      {"GET /a HTTP/1.1\r\nHost: h\r\nHost: i\r\n\r\n", StartsWith(bad)},
      {"POST /body HTTP/1.1\r\nHost: h\r\nTransfer-Encoding: chunked\r\n\r\nnonsense\r\n", StartsWith("HTTP/1.1 500 ")},
      {"GET / HTTP/1.1\r\nHost: h\r\nX: " + std::string(70000, 'x') + "\r\n\r\n", StartsWith("HTTP/1.1 431 ")},
      {"GET / HTTP/1.1\r\nHost: h\r\n" + repeat("x:\r\n", 1100), StartsWith("HTTP/1.1 431 ")},  // it never ends
  };
  // Every case has a connection of its own. The text shown on failure is cut, as some requests
  // exceed 70,000 bytes.
  for (const Case& c : cases) EXPECT_THAT(ask(c.request), c.answer) << c.request.substr(0, 200);
}

TEST_F(ServerTest, KeepsTheConnectionWhereItCan) {
  start();
  Client client(port_);
  client.send("GET /1 HTTP/1.1\r\nHost: h\r\n\r\nGET /2 HTTP/1.1\r\nHost: h\r\n\r\n");  // both at once
  client.read_to("/1");
  client.read_to("/2");
  client.send("POST /early HTTP/1.1\r\nHost: h\r\nContent-Length: 10\r\n\r\n01234");  // nobody wants this body
  // The server has to skip exactly the ten bytes "0123456789". One fewer or one more, and this
  // request wouldn't start with its method.
  client.send("56789GET /3 HTTP/1.1\r\nHost: h\r\n\r\n");
  EXPECT_THAT(client.read_to("\r\n\r\nno"), Not(HasSubstr("close")));
  client.read_to("/3");
  client.send("POST /body HTTP/1.1\r\nHost: h\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\n");
  // The service's first read of the body triggers this interim answer; the client sends its two
  // bytes only afterwards.
  EXPECT_EQ(client.read_to("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  client.send("ok").read_to("POST:ok");
  // Ten million bytes are far beyond the 65,536 that the server would skip, so it closes. The
  // answer must arrive all the same, although much of the body was sent and never wanted.
  client.send("POST /early HTTP/1.1\r\nHost: h\r\nContent-Length: 10000000\r\n\r\n").send(std::string(1000000, 'x'));
  EXPECT_THAT(client.read_all(), AllOf(HasSubstr("Connection: close"), EndsWith("no")));
}

TEST_F(ServerTest, BreaksOffWhatFailedHalfWay) {
  start();
  // In 1.1 the missing last chunk shows that the body is incomplete. In 1.0 the body simply runs
  // to the end of the connection, so only a reset tells a failure from a regular end.
  for (const char* version : {"1.1", "1.0"}) {
    Client client(port_);
    client.send(fmt::format("GET /broken HTTP/{}\r\nHost: h\r\n\r\n", version));
    EXPECT_THAT(client.read_all(), Not(EndsWith("0\r\n\r\n")));
    EXPECT_TRUE(client.broken());
  }
}

TEST_F(ServerTest, HandsTheConnectionOver) {
  start();
  Client client(port_);
  // "early" travels with the request and may already lie in the server's buffer when the
  // connection changes hands. It must reach the echo from there.
  client.send("GET /upgrade HTTP/1.1\r\nHost: h\r\nUpgrade: echo\r\nConnection: Upgrade\r\n\r\nearly");
  EXPECT_THAT(client.read_to("\r\n\r\n"),
              AllOf(StartsWith("HTTP/1.1 101 "), HasSubstr("Connection: Upgrade\r\nUpgrade: echo\r\n")));
  EXPECT_EQ(client.read_to(">"), "<early>");
  EXPECT_EQ(client.send("late").read_to(">"), "<late>");
}

// These byte strings contain zeros, at which a plain C string would end, so their lengths are
// given and must change with their content.
const std::string kHttp2Start = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n" + std::string("\0\0\0\4\0\0\0\0\0", 9);
const std::string kNoWindow("\0\0\6\4\0\0\0\0\0\0\4\0\0\0\0", 15);
const std::string kCancelled("\0\0\4\3\0", 5);  // one of the answers
// The stream number fills a single byte here, so it must stay below 256; clients use odd ones. The
// 6 in the frame's head counts the bytes behind the stream number.
std::string get_root(int stream) {
  return std::string("\0\0\6\1\5\0\0\0", 8) + static_cast<char>(stream) + "\x82\x86\x84\1\1h";
}

TEST_F(ServerTest, OnlyReadingEndsWithItsClient) {
  start();
  // The counter is global and may hold counts of an earlier test.
  given_up = 0;
  // The temporary client is destroyed at the end of the statement, so it is gone while its request
  // still runs.
  Client(port_).send("GET /long HTTP/1.1\r\nHost: h\r\n\r\n");
  Client(port_).send("POST /long HTTP/1.1\r\nHost: h\r\nContent-Length: 0\r\n\r\n");
  Client http2(port_);
  http2.send(kHttp2Start + std::string("\0\0\xC\1\5\0\0\0\1\x82\x86\1\1h\4\5/long", 21));
  http2.send(std::string("\0\0\xC\1\5\0\0\0\3\x83\x86\1\1h\4\5/long", 21));
  http2.read_to(std::string("\0\0\0\4\1", 5));  // it has taken the settings, and what came with them
  for (const char stream : {'\1', '\3'})
    http2.send(std::string("\0\0\4\3\0\0\0\0", 8) + stream + std::string("\0\0\0\x8", 4));
  // At 2.5 s nobody's work of 3 s can have finished, so the two counted are those that were
  // cancelled: one GET over each protocol.
  std::this_thread::sleep_for(2500ms);
  EXPECT_EQ(given_up, 2);
  // About 4 s after the start both POSTs have run to their end, and the count must not have grown.
  std::this_thread::sleep_for(1500ms);
  EXPECT_EQ(given_up, 2);
}

// Builds one header frame: nine bytes of head, then the block. For "/" without extra headers the
// block has 8 bytes, so the length reads 0, 0, 8. The first length byte is fixed at zero, which
// limits the block to 65,535 bytes, and the path's length must fit into its single byte, below
// 127.
std::string request(int stream, const std::string& headers, std::string_view path = "/") {
  const std::string block =
      "\x82\x86\1\1h\4" + std::string(1, static_cast<char>(path.size())) + std::string(path) + headers;
  return std::string{0,
                     static_cast<char>(block.size() >> 8),
                     static_cast<char>(block.size()),
                     1,
                     5,
                     0,
                     0,
                     0,
                     static_cast<char>(stream)} +
         block;
}

TEST_F(ServerTest, ManyHeadersCostLittle) {
  start();
  Client client(port_);
  client.send(kHttp2Start + request(1, "\x60\3a=1\x60\3b=2", "/cookies"));
  // The two cookie headers must reach the service as one, joined by "; ".
  client.read_to("a=1; b=2");
  const std::string refused("\0\0\4\3\0\0\0\0", 8);
  // Each of the 1,100 further bytes repeats a whole header, so the request is small on the wire
  // but has too many headers.
  client.send(request(3, "\x60" + std::string(1, '\0') + std::string(1100, '\xbe')));
  client.read_to(refused + '\3');
  client.send(request(5, "\x40\1x" + std::string(1, '\0') + std::string(1100, '\xbe')));
  client.read_to(refused + '\5');
  // Refusing single streams must leave the connection usable, including the header table that both
  // sides keep in step.
  client.send(request(7, "", "/still")).read_to("/still");
}

// One header of 4,000 bytes, which later requests repeat with a byte each.
TEST_F(ServerTest, ACrowdOfLargeRequestsGivesWay) {
  start();
  // Comes from another address than the crowd, so memory used by the crowd isn't counted against
  // it.
  Client guest(port_, INADDR_LOOPBACK + 1);
  guest.send("GET /1 HTTP/1.1\r\nHost: h\r\n\r\n").read_to("/1");
  // The three bytes before the text give its length: 127 + 33 + 30 * 128 = 4,000.
  const std::string header = "\x40\1x\x7f\xa1\x1e" + std::string(4000, 'x');
  std::deque<Client> crowd;
  for (int i = 0; i < 60; ++i) {
    std::string requests = kHttp2Start + kNoWindow + request(1, header);
    // Streams 3 to 199 make 99 requests, and the 15 bytes of each stand for 60,000 bytes of
    // headers. With the first request that is over 5.9 million bytes per client, from a few
    // kilobytes sent.
    for (int stream = 3; stream < 200; stream += 2) requests += request(stream, std::string(15, '\xbe'));
    crowd.emplace_back(port_).send(requests);
    // 199 is 0xC7, the number at the end of the awaited bytes. Without this wait the first client
    // might not yet be the large one when the others come.
    if (i == 0) crowd.front().read_to(std::string("\1\4\0\0\0\xC7", 6));  // its last request has arrived
  }
  crowd.front().read_all();
  EXPECT_FALSE(crowd.front().broken());  // closed, and not waited for in vain
  guest.send("GET /2 HTTP/1.1\r\nHost: h\r\n\r\n").read_to("/2");
}

TEST_F(ServerTest, LosesNoRequestWhileItEnds) {
  start();
  // Each client is in another state when the shutdown comes: between requests, in the middle of
  // one, connected without a word, or on HTTP/2.
  Client idle(port_), busy(port_), silent(port_), fresh(port_), http2(port_), stubborn(port_), paused(port_);
  for (Client* client : {&http2, &stubborn, &paused}) client->send(kHttp2Start);
  paused.send(kNoWindow + get_root(1));
  idle.send("GET /1 HTTP/1.1\r\nHost: h\r\n\r\n").read_to("/1");
  busy.send("GET /slow HTTP/1.1\r\nHost: h\r\n\r\n");
  // Gives the server time to take up the slow request, so that it is under way at the shutdown.
  std::this_thread::sleep_for(100ms);
  shutdown_.set();
  std::this_thread::sleep_for(1500ms);
  EXPECT_FALSE(ended_);
  stubborn.send(get_root(1));
  EXPECT_THAT(busy.read_all(), AllOf(HasSubstr("Connection: close"), EndsWith("/slow")));
  // A request that arrives after the shutdown on an open connection is still answered, but told
  // that the connection ends.
  EXPECT_THAT(idle.send("GET /2 HTTP/1.1\r\nHost: h\r\n\r\n").read_all(),
              AllOf(HasSubstr("Connection: close"), EndsWith("/2")));
  EXPECT_THAT(fresh.send("GET /3 HTTP/1.1\r\nHost: h\r\n\r\n").read_all(), EndsWith("/3"));
  // A client that never spoke gets a regular close and not a byte.
  EXPECT_EQ(silent.read_all(), "");
  EXPECT_FALSE(silent.broken());
  const std::string_view go_away("\0\0\x8\7\0\0\0\0\0", 9);
  EXPECT_THAT(http2.read_all(), HasSubstr(go_away));

  // Who goes on sending over HTTP/2 has five seconds for it.
  stubborn.send(get_root(3));
  std::this_thread::sleep_for(3s);
  stubborn.send(get_root(5) + get_root(7));
  const std::string last_is_5("\0\0\0\5\0\0\0\0", 8);
  // The closing frame names 5 as the last stream, although 7 was sent in the same write.
  EXPECT_THAT(stubborn.read_all(), HasSubstr(std::string(go_away) + last_is_5));
  // By now the listening socket is closed, so connecting fails.
  EXPECT_THROW(Client{port_}, Error);

  // And who takes nothing of his answer, until the last moment.
  EXPECT_FALSE(paused.has(kCancelled));
  last_moment_.set();
  EXPECT_THAT(paused.read_to(kCancelled), EndsWith(kCancelled));
}

TEST_F(ServerTest, EndsBesideWhoeverSendsOnAndOn) {
  start();
  Client upgraded(port_), http2(port_), refused(port_), takes_nothing(port_);
  std::optional<Client> busy(port_), patient(port_);
  upgraded.send("GET /upgrade HTTP/1.1\r\nHost: h\r\nUpgrade: echo\r\n\r\n").read_to("\r\n\r\n");
  const std::string typed(16 << 20, 'x');
  // Needs its own thread: the echo stalls while nobody reads it, and then sending 16 MiB blocks as
  // well.
  std::thread typing([&] { upgraded.send(typed); });
  // The head of the second request is still arriving when the first one has ended.
  const std::string endless_head("\0\0\1\1\1\0\0\0\3\x82", 10);
  http2.send(kHttp2Start + request(1, "", "/slow") + endless_head).read_to("/slow");
  refused.send(kHttp2Start + request(1, "\x40\1x" + std::string(1, '\0') + std::string(2000, '\xbe')) + endless_head);
  // Sends a piece every 100 ms until the server breaks off or ends. Reaching 150 pieces, some 15
  // s, means that it put up with the client for too long.
  const auto send_on = [&](const std::string& head, const std::string& piece) {
    Client client(port_);
    client.send(head);
    int pieces = 0;
    while (++pieces < 150 && !ended_ && outcome([&] { client.send(piece); }) == "no error")
      std::this_thread::sleep_for(100ms);
    EXPECT_LT(pieces, 150);
  };
  std::thread endless(send_on, "POST /body HTTP/1.1\r\nHost: h\r\nContent-Length: 1000000\r\n\r\n",
                      std::string(200, 'x'));
  std::string post = request(1, "", "/body");
  // Byte 4 holds the frame's flags, where 4 instead of 5 drops the end of the stream, so a body
  // may follow. Byte 9 is the first of the block and holds the method.
  post[4] = 4, post[9] = '\x83';  // a POST with a body
  std::thread endless2(send_on, kHttp2Start + post, std::string("\0\0\1\0\0\0\0\0\1x", 10));
  busy->send("GET /slower HTTP/1.1\r\nHost: h\r\n\r\n");
  takes_nothing.send("GET /large HTTP/1.1\r\nHost: h\r\n\r\n");
  patient->send(kHttp2Start + request(1, "", "/slower"));
  std::this_thread::sleep_for(100ms);
  shutdown_.set();
  // Set together with the shutdown, yet both requests for "/slower" must still get their answers
  // after 9 s.
  last_moment_.set();

  // What has taken a connection over may be slow even then.
  std::this_thread::sleep_for(7s);
  std::size_t echoed = 0;
  // The brackets are counted too, so the sum reaches the size of the text slightly before its last
  // byte. The loop has to come before the join, which would otherwise wait for a sender that
  // nobody relieves.
  while (const std::size_t more = upgraded.read_to(">").size()) {
    echoed += more;
    if (echoed >= typed.size()) break;
  }
  EXPECT_GE(echoed, typed.size());
  typing.join();
  http2.read_all();
  refused.read_all();
  busy->read_to("/slower");
  patient->read_to("/slower");
  // The clients that got their answers leave, so that they can't be what keeps the server running.
  busy.reset();
  patient.reset();
  endless.join();
  endless2.join();
  std::this_thread::sleep_for(1s);
  // `upgraded` and `takes_nothing` are still open here; the server must have ended without their
  // help.
  EXPECT_TRUE(ended_);
}

struct Outcome {
  std::string output;
  int exit_code;
};
// Reads the output to its end before waiting for the command, which could otherwise block on a
// full pipe. Only standard output is caught.
Outcome run(const std::string& command) {
  FILE* pipe = ::popen(command.c_str(), "r");
  std::string output;
  for (int c = std::fgetc(pipe); c != EOF; c = std::fgetc(pipe)) output += static_cast<char>(c);
  return {output, WEXITSTATUS(::pclose(pipe))};
}

TEST_F(ServerTest, SpeaksHttp2) {
  start();
  const std::string root = fmt::format("http://127.0.0.1:{}", port_);
  const auto curl = [](const std::string& arguments, const std::string& input = "") {
    // `input` is a piece of shell that ends in a pipe, so its output becomes curl's standard
    // input.
    return run(input + "curl -s --max-time 20 --http2-prior-knowledge " + arguments);
  };
  // Appends the protocol version and the status to the body, as in "/a?b 2 200".
  const std::string show = " -w ' %{http_version} %{http_code}' ";
  EXPECT_EQ(curl(show + root + "/a?b").output, "/a?b 2 200");
  EXPECT_THAT(curl("-i -H 'Host: h' " + root + "/a").output, HasSubstr("x-host: h\r\n"));
  EXPECT_EQ(curl(show + root + "/stream").output, "abc 2 200");
  EXPECT_EQ(curl(show + root + "/sized").output, "abc 2 200");
  EXPECT_EQ(curl(show + root + "/empty").output, " 2 204");
  // HTTP/2 has no status 101, so an upgrade can't be passed on and becomes a 500.
  EXPECT_EQ(curl(show + root + "/upgrade").output, " 2 500");
  EXPECT_EQ(curl(show + "--path-as-is " + root + "'/\"forged'").output, " 2 400");
  EXPECT_EQ(curl(show + "-d 12345 --path-as-is " + root + "'/\"forged'").output, " 2 400");
  EXPECT_NE(curl(root + "/broken").exit_code, 0);
  EXPECT_EQ(curl("-d 12345 " + root + "/body").output, "POST:12345");
  EXPECT_EQ(curl("-d " + std::string(100'000, 'x') + " " + root + "/early").output, "no");  // nobody wants this body
  // More than the window holds, so it only goes on when the server has taken what came before.
  const Outcome large = curl("--data-binary @- " + root + "/body", "head -c 1000000 /dev/zero | tr '\\0' x | ");
  // "POST:" adds 5 to the million bytes, which stay just under the limit of 1,048,576 in
  // `respond`.
  EXPECT_EQ(large.output.size(), 1000005);
  EXPECT_EQ(curl("--data-binary @/bin/bash " + root + "/early").output, "no");
  // All at once on one connection.
  std::string command = "timeout 5 nghttp --stat";
  // One after another, 50 requests of 300 ms would take 15 s. The limit of 5 s is only met if they
  // are served at once.
  for (int i = 100; i < 150; ++i) command += fmt::format(" '{}/slow?{}'", root, i);
  const std::string answers = run(command + " | grep -c ' 200 .* /slow?'").output;
  EXPECT_EQ(answers, "50\n");
}

class TlsTest : public ServerTest {
 protected:
  void SetUp() override {
    // The process number keeps test runs at the same time out of each other's files.
    folder_ = testing::TempDir() + "http-tls-test-" + std::to_string(::getpid());
    std::filesystem::create_directories(folder_);
    make_certificate("first");
    tls_ = std::make_shared<TlsAcceptorSlot>(folder_ / "key", folder_ / "pem", folder_ / "next");
    start(tls_);
  }
  void TearDown() override {
    // The server ends first, so that the files don't vanish under it.
    ServerTest::TearDown();
    std::filesystem::remove_all(folder_);
  }
  // Overwrites the key and certificate of an earlier call. The name becomes the common name, which
  // `certificate_name()` reads back.
  void make_certificate(const std::string& name) {
    const auto command = fmt::format(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN={0} -keyout {1}/key "
        "-out {1}/pem 2>/dev/null",
        name, folder_.string());
    ASSERT_EQ(std::system(command.c_str()), 0);
  }
  Client connect() {
    Client client(port_);
    EXPECT_TRUE(client.start_tls());
    return client;
  }

  std::filesystem::path folder_;
  std::shared_ptr<TlsAcceptorSlot> tls_;
};

TEST_F(TlsTest, TellsTlsFromPlain) {
  EXPECT_THAT(connect().send("GET /a HTTP/1.1\r\nHost: h\r\nConnection: close\r\n\r\n").read_all(), EndsWith("/a"));
  const std::string rest = "/index.html HTTP/1.1\r\nHost: h:8443\r\nConnection: close\r\n\r\n";
  // GET may be repeated as it is and gets 301; POST gets 308, which keeps the method and the body.
  // Without a Host header there is no address to send the client to, hence the 400 below.
  EXPECT_THAT(ask("GET " + rest), AllOf(StartsWith("HTTP/1.1 301 "), HasSubstr("\r\nLocation: https://h:8443\r\n")));
  EXPECT_THAT(ask("POST " + rest), StartsWith("HTTP/1.1 308 "));
  EXPECT_THAT(ask("GET / HTTP/1.0\r\n\r\n"), StartsWith("HTTP/1.1 400 "));
  EXPECT_FALSE(Client(port_).start_tls(TLS1_1_VERSION));
}

TEST_F(TlsTest, ExchangesItsCertificate) {
  Client old = connect();
  make_certificate("second");
  tls_->reload();
  EXPECT_EQ(connect().certificate_name(), "second");
  // A reload concerns new handshakes only; this connection keeps its certificate and goes on
  // working.
  EXPECT_EQ(old.certificate_name(), "first");
  old.send("GET /a HTTP/1.1\r\nHost: h\r\n\r\n").read_to("/a");

  const auto failure = [this] { return outcome([&] { tls_->reload(); }); };
  // Puts the second pair aside, so that its key can then meet the third certificate, which doesn't
  // fit.
  std::filesystem::copy(folder_ / "key", folder_ / "saved");
  std::filesystem::copy(folder_ / "pem", folder_ / "fitting");
  make_certificate("third");
  std::filesystem::rename(folder_ / "saved", folder_ / "key");
  EXPECT_EQ(failure(), "private key does not match certificate");
  // With the second certificate at the additional path, the key there has a partner again and the
  // reload succeeds despite the third one still in place.
  std::filesystem::rename(folder_ / "fitting", folder_ / "next");
  EXPECT_EQ(failure(), "no error");
  std::filesystem::remove(folder_ / "key");
  EXPECT_THAT(failure(), StartsWith("Failed to read from private key file \""));
  // The failed reload must leave the former certificate in use.
  EXPECT_EQ(connect().certificate_name(), "second");
}

TEST_F(TlsTest, ServesWhateverCiphersAreWanted) {
  for (const char* unusable : {"NONE", "HIGH:@SECLEVEL=5"}) {  // level 5 finds the certificate too weak
    // Neither cipher list can work with this certificate, and still the slot must come up with a
    // context.
    TlsAcceptorSlot slot(folder_ / "key", folder_ / "pem", {}, [=] { return TlsCiphers{.tls_1_2 = unusable}; });
    EXPECT_NE(slot.context(), nullptr);
  }
}

TEST_F(TlsTest, ServesOthersBesideSlowClients) {
  std::vector<std::unique_ptr<Client>> slow;
  for (int i = 0; i < 500; ++i) {
    slow.push_back(std::make_unique<Client>(port_));
    // The server needs 5 bytes to recognise TLS. Clients that send 3 hang in that check, those
    // that send 6 get past it and hang in the handshake.
    slow.back()->send(std::string_view("\x16\x03\x01\x02\x00\x01", i % 2 ? 6 : 3));
  }
  const auto begin = std::chrono::steady_clock::now();
  for (int i = 0; i < 10; ++i) connect().send("GET /a HTTP/1.1\r\nHost: h\r\n\r\n").read_to("/a");
  // If slow clients held up the others, these ten connections would have to wait for their
  // timeouts.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 2s);
}

}  // namespace
}  // namespace http
