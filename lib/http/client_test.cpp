#include "http/client.hpp"

#include <fstream>
#include <gmock/gmock.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

#include "http/deflate.hpp"
#include "http/server.hpp"
#include "http/testing.hpp"
#include "text/testing.hpp"
#include "text/utf8.hpp"

namespace http {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre, testing::HasSubstr, testing::Matcher, testing::Not;

std::string failure(auto&& call) {
  return outcome([&] { async::run(call()); });
}

class UnixSocketTest : public testing::Test {
 protected:
  UnixSocketTest() : path_(testing::TempDir() + "http-client-test-" + std::to_string(::getpid())) {}
  ~UnixSocketTest() override { ::unlink(path_.c_str()); }

  int listen() const {
    const int listener = ::socket(AF_UNIX, SOCK_STREAM, 0);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    path_.copy(address.sun_path, sizeof address.sun_path - 1);
    EXPECT_EQ(::bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(::listen(listener, 16), 0);
    return listener;
  }

  // Sends one request to a server with this service.
  Async<Response> ask(Service service, Request request) {
    async::spawn(serve_plain(listen(), std::move(service), {}, async::Latch()));
    Response response = co_await send_over_unix_socket(path_, std::move(request));
    auto body = co_await response.body.read_all(1 << 24);
    response.body = body.value_or("too large");
    co_return response;
  }

  const std::string path_;
};

// Yields the same piece again and again.
class Repeated : public Source {
 public:
  Repeated(std::string piece, int times) : piece_(std::move(piece)), times_(times) {}
  Async<std::string> next() override { co_return times_-- > 0 ? piece_ : ""; }

 private:
  std::string piece_;
  int times_;
};

Body repeated(std::string piece, int times) { return Body(std::make_unique<Repeated>(std::move(piece), times)); }

TEST_F(UnixSocketTest, PassesRequestAndAnswerOn) {
  const auto echo = [](Request request) -> Async<Response> {
    std::string seen = request.method + " " + request.target;
    for (const Header& header : request.headers) seen += "|" + header.name + ": " + header.value;
    co_return Response{.status = 201, .headers = {{"X-Seen", seen}}, .body = std::move(request.body)};
  };
  Request request{.method = "POST", .target = "/a?b=c", .headers = {{"Cookie", "x"}, {"Transfer-Encoding", "forged"}}};
  request.body = repeated(std::string(1000, 'x'), 3000);
  const Response response = async::run(ask(echo, std::move(request)));
  EXPECT_EQ(response.status, 201);
  EXPECT_EQ(*response.headers.find("X-Seen"),
            "POST /a?b=c|Cookie: x|Host: localhost|Connection: close|Transfer-Encoding: chunked");
  EXPECT_EQ(response.body.bytes(), std::string(3'000'000, 'x'));
}

TEST_F(UnixSocketTest, TakesAnAnswerThatComesEarly) {
  const auto refuse = [](Request) -> Async<Response> { co_return Response{.status = 403, .body = "no"}; };
  Request request{.method = "POST"};
  request.body = repeated(std::string(100'000, 'x'), 1'000'000'000);
  const Response response = async::run(ask(refuse, std::move(request)));
  EXPECT_EQ(response.status, 403);
  EXPECT_EQ(response.body.bytes(), "no");
}

TEST_F(UnixSocketTest, SaysWhyNobodyAnswers) {
  EXPECT_EQ(failure([&] { return send_over_unix_socket(path_, {}); }), "No such file or directory (os error 2)");
  EXPECT_EQ(failure([&] { return send_over_unix_socket("", {}); }), "empty path for unix socket");
  const int listener = listen();
  std::thread closing([listener] {
    const int connection = ::accept(listener, nullptr, nullptr);
    char request[100];
    EXPECT_GT(::read(connection, request, sizeof request), 0);
    ::close(connection);
  });
  EXPECT_EQ(failure([&] { return send_over_unix_socket(path_, {}); }),
            "the connection was closed before an answer came");
  closing.join();
  ::close(listener);
}

// More than the queue of the socket takes, before anybody accepts them.
TEST_F(UnixSocketTest, AnswersABurst) {
  const int listener = listen();
  const auto serve_late = [](int socket) -> Async<void> {
    co_await async::sleep(50ms);
    co_await serve_plain(socket, [](Request) -> Async<Response> { co_return Response{.body = "here"}; }, {}, {});
  };
  const auto ask_at_once = [&]() -> Async<void> {
    async::spawn(serve_late(listener));
    std::vector<Async<Response>> calls;
    for (int i = 0; i < 100; ++i) calls.push_back(send_over_unix_socket(path_, {}));
    for (const auto& answer : co_await async::all(std::move(calls))) EXPECT_TRUE(answer.has_value());
  };
  async::run(ask_at_once());
}

TEST_F(UnixSocketTest, GivesUpOnAServerThatNeverPauses) {
  const int listener = listen();
  bool given_up = false;
  std::thread server([&] {
    const int connection = ::accept(listener, nullptr, nullptr);
    std::string hints;
    for (int i = 0; i < 1000; ++i) hints += "HTTP/1.1 103 Early Hints\r\n\r\n";
    for (const auto end = std::chrono::steady_clock::now() + 5s; !given_up && std::chrono::steady_clock::now() < end;)
      given_up = ::send(connection, hints.data(), hints.size(), MSG_NOSIGNAL) < 0;
    ::close(connection);
  });
  EXPECT_EQ(failure([&] { return async::with_time_limit(50ms, send_over_unix_socket(path_, {})); }),
            "timed out after 0.05 s");
  server.join();
  EXPECT_TRUE(given_up);
  ::close(listener);
}

TEST_F(UnixSocketTest, SaysWhyTheRequestCouldNotBeSent) {
  class Broken : public Source {
    Async<std::string> next() override { throw Error("the disk is gone"); }
  };
  const auto read = [](Request request) -> Async<Response> {
    co_await request.body.read_all(1);
    co_return Response{};
  };
  Request request{.method = "POST"};
  request.body = Body(std::make_unique<Broken>());
  EXPECT_EQ(failure([&] { return ask(read, std::move(request)); }), "the disk is gone");
}

// A server that follows a script: for each connection, what it answers to each request before it closes.
class Scripted {
 public:
  explicit Scripted(std::vector<std::vector<std::string>> connections) {
    thread_ = std::thread([this, script = std::move(connections)] {
      for (const auto& answers : script) {
        const int connection = ::accept(listener_.descriptor, nullptr, nullptr);
        for (const std::string& answer : answers) {
          requests.push_back(read_head(connection));
          EXPECT_EQ(::send(connection, answer.data(), answer.size(), MSG_NOSIGNAL), std::ssize(answer));
        }
        ::close(connection);
      }
    });
  }
  ~Scripted() {
    ::shutdown(listener_.descriptor, SHUT_RDWR);
    thread_.join();
    ::close(listener_.descriptor);
  }

  std::string url(std::string_view target) const { return fmt::format("http://127.0.0.1:{}{}", port(), target); }

  std::uint16_t port() const { return listener_.port; }

  std::vector<std::string> requests;

 private:
  static std::string read_head(int connection) {
    std::string head;
    for (char next = 0; !head.ends_with("\r\n\r\n") && ::read(connection, &next, 1) == 1;) head += next;
    return head;
  }

  const Listener listener_;
  std::thread thread_;
};

Async<std::string> fetch(SimpleHttpClient client, Request request) {
  Response response = co_await client.send(std::move(request));
  co_return fmt::format("{} {}", response.status, (co_await response.body.read_all(1 << 20)).value_or("too large"));
}

std::string answer(std::string_view body, std::string_view header = "") {
  return fmt::format("HTTP/1.1 200 OK\r\n{}Content-Length: {}\r\n\r\n{}", header, body.size(), body);
}

// The answer, or "error: " and why there is none.
Async<std::string> fetch_or_error(SimpleHttpClient client, Request request) {
  try {
    co_return co_await fetch(std::move(client), std::move(request));
  } catch (const std::exception& error) {
    co_return fmt::format("error: {}", error.what());
  }
}

TEST(Client, KeepsConnectionsAndRepeatsOnlyWhatReads) {
  Scripted server({{answer("1"), answer("2")}, {answer("3"), ""}, {answer("4"), ""}});
  async::run([](const Scripted& server) -> Async<void> {
    const SimpleHttpClient client;
    const auto get = [&](std::string_view target) {
      return fetch_or_error(client, {.target = server.url(target), .headers = {{"User-Agent", "other"}}});
    };
    EXPECT_EQ(co_await get("/1?a=b"), "200 1");
    EXPECT_EQ(co_await get("/2"), "200 2");
    co_await async::sleep(50ms);  // the server closes the connection while nothing happens
    EXPECT_EQ(co_await get("/3"), "200 3");
    EXPECT_EQ(co_await get("/4"), "200 4");  // and now as the request arrives
    EXPECT_EQ(co_await fetch_or_error(client, {.method = "POST", .target = server.url("/5")}),
              "error: the connection was closed before an answer came");
  }(server));
  const auto head = [&](std::string_view line, std::string_view rest = "") {
    return fmt::format("{} HTTP/1.1\r\nHost: 127.0.0.1:{}\r\nUser-Agent: quorvex-simple-http-client/0.1\r\n{}\r\n",
                       line, server.port(), rest);
  };
  EXPECT_THAT(server.requests, ElementsAre(head("GET /1?a=b"), head("GET /2"), head("GET /3"), head("GET /4"),
                                           head("GET /4"), head("POST /5", "Content-Length: 0\r\n")));
}

TEST(Client, DecodesDeflatedBodiesOnly) {
  const std::string deflated = deflate("hello").bytes();
  Scripted server({{answer(deflated, "Content-Encoding: deflate\r\n"), answer("x", "Content-Encoding: Deflate\r\n")},
                   {answer("x", "Content-Encoding: gzip\r\n")}});
  async::run([](const Scripted& server) -> Async<void> {
    const SimpleHttpClient client;
    EXPECT_EQ(co_await fetch_or_error(client, {.target = server.url("/")}), "200 hello");
    EXPECT_EQ(co_await fetch_or_error(client, {.target = server.url("/")}), "error: Unknown encoding format: Deflate");
    EXPECT_EQ(co_await fetch_or_error(client, {.target = server.url("/")}), "error: Unknown encoding format: gzip");
  }(server));
}

TEST(Client, GoesThroughProxies) {
  const auto ask = [](std::string url, bool tunnel, std::vector<std::string> answers) {
    Scripted proxy({std::move(answers)});
    ProxySettings settings = parse_proxy_url(fmt::format("http://me:secret@127.0.0.1:{}", proxy.port()));
    settings.always_tunnel = tunnel;
    std::string result = async::run(fetch_or_error(SimpleHttpClient({.proxy = settings}), {.target = std::move(url)}));
    for (const std::string& request : proxy.requests) result += "|" + request;
    return result;
  };
  const std::string rest = "Host: node:81\r\nUser-Agent: quorvex-simple-http-client/0.1\r\n";
  const std::string credentials = "Proxy-Authorization: Basic bWU6c2VjcmV0\r\n";
  const std::string connect = "|CONNECT node:81 HTTP/1.1\r\n" + credentials + "Host: node:81\r\n\r\n";
  const std::string established = "HTTP/1.1 200 Connection established\r\n\r\n";
  EXPECT_EQ(ask("http://node:81/a", false, {answer("1")}),
            "200 1|GET http://node:81/a HTTP/1.1\r\n" + rest + credentials + "\r\n");
  EXPECT_EQ(ask("http://node:81/a", true, {established, answer("1")}),
            "200 1" + connect + "|GET /a HTTP/1.1\r\n" + rest + "\r\n");
  EXPECT_EQ(ask("https://node:81/a", false, {"HTTP/1.1 407 Who are you?\r\n\r\n"}),
            "error: proxy connect failed - invalid status: HTTP/1.1 407 Who are you?" + connect);
  EXPECT_EQ(ask("https://node:81/a", false, {established + "x"}),
            "error: unexpected data after connect response" + connect);
  EXPECT_EQ(ask("https://node:81/a", false, {std::string(40000, 'x')}), "error: too many bytes" + connect);
}

TEST(Proxy, HasAFormInTheConfiguration) {
  const ProxySettings proxy = parse_proxy_url("http://u:p%40@[::1]");
  EXPECT_EQ(proxy.port, 1080);
  EXPECT_EQ(proxy_url_string(proxy), "http://u:p%40@[::1]:1080");
  EXPECT_EQ(proxy_url_string(parse_proxy_url("host:3128")), "http://host:3128");
  const auto failure = [](std::string_view text) { return outcome([&] { parse_proxy_url(text); }); };
  EXPECT_EQ(failure("https://host"), "parse_proxy_url failed: unsupported proxy scheme 'https'");
  for (const char* text : {"/path", "http://", "http:///path"})
    EXPECT_EQ(failure(text), "parse_proxy_url failed: missing proxy authority");
  EXPECT_THAT(failure("http://u:secret@host:99999"), Not(HasSubstr("secret")));
}

std::string read(const std::filesystem::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Servers with certificates of two authorities, one of them known to this system. The servers send it along.
class TrustTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    folder_ = testing::TempDir() + "http-trust-test-" + std::to_string(::getpid());
    make_certificate(folder_, "trusted");
    make_certificate(folder_, "unknown");
    for (const std::string name : {"trusted", "unknown"}) {
      const std::string signature = fmt::format(" -CA {0}.pem -CAkey {0}.key", name);
      make_certificate(folder_, name + "-local", "-addext subjectAltName=IP:127.0.0.1,DNS:localhost" + signature);
      make_certificate(folder_, name + "-other", "-addext subjectAltName=DNS:other" + signature);
      for (const char* host : {"-local", "-other"}) {
        std::ofstream(folder_ / (name + host + ".pem"), std::ios::app) << read(folder_ / (name + ".pem"));
      }
    }
    ::setenv("SSL_CERT_FILE", (folder_ / "trusted.pem").c_str(), 1);
  }
  static void TearDownTestSuite() { std::filesystem::remove_all(folder_); }

  static Async<std::string> ask(std::string certificate, TlsOptions options, std::string host = "127.0.0.1") {
    const Listener listener;
    const auto slot =
        std::make_shared<TlsAcceptorSlot>(folder_ / (certificate + ".key"), folder_ / (certificate + ".pem"));
    const auto service = [](Request) -> Async<Response> { co_return Response{.body = "ok"}; };
    async::spawn(serve_tls(listener.descriptor, slot, service, {}, async::Latch()));
    co_return co_await fetch_or_error(SimpleHttpClient({.tls = std::move(options)}),
                                      {.target = fmt::format("https://{}:{}/", host, listener.port)});
  }

  static inline std::filesystem::path folder_;
};

TEST_F(TrustTest, TakesVerifiedAndPinnedCertificates) {
  struct Case {
    std::string server, pin;
    bool taken;
  };
  const std::vector<Case> cases = {
      {"trusted-local", "", true},
      {"trusted-local", "unknown", true},  // the pin only adds to what is trusted
      {"trusted-other", "", false},
      {"trusted-other", "trusted-other", true},
      {"unknown-local", "", false},
      {"unknown-local", "unknown-local", true},  // though it is the authority that is not known
      {"unknown-local", "unknown", true},
      {"unknown-local", "trusted-local", false},
      {"unknown-other", "unknown-other", true},
      {"unknown-other", "unknown", false},
      {"unknown", "unknown", true},
      {"unknown", "trusted", false},
  };
  for (const Case& c : cases) {
    TlsOptions options;
    if (!c.pin.empty()) options.fingerprint = Fingerprint::parse(fingerprint_of(folder_, c.pin));
    const std::string shown = c.pin.empty() ? "" : fingerprint_of(folder_, c.server);
    for (const char* host : {"127.0.0.1", "localhost"})
      EXPECT_THAT(async::run(ask(c.server, options, host)),
                  c.taken ? Matcher<std::string>("200 ok")
                          : AllOf(HasSubstr("certificate verify failed"), HasSubstr(text::to_lower(shown))))
          << c.server << " as " << host << " with the fingerprint of " << c.pin;
  }
}

TEST_F(TrustTest, TellsWhichCertificateWouldBeRefused) {
  for (const std::string server : {"trusted-local", "trusted-other", "unknown-local", "unknown-other"}) {
    std::string shown;
    EXPECT_EQ(async::run(ask(server, {.probe = [&](std::string pem) { shown = std::move(pem); }})), "200 ok");
    const std::string own = server == "trusted-local" ? "" : read(folder_ / (server + ".pem"));
    EXPECT_TRUE(own.starts_with(shown) && shown.empty() == own.empty()) << server;
  }
}

}  // namespace
}  // namespace http
