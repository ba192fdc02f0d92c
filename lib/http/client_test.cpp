#include "http/client.hpp"

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "http/server.hpp"

namespace http {
namespace {

using testing::HasSubstr;

std::string error_of(auto&& call) {
  try {
    async::run(call());
  } catch (const std::exception& error) {
    return error.what();
  }
  return "";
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
  EXPECT_EQ(*response.headers.find("X-Seen"), "POST /a?b=c|Cookie: x|Connection: close|Transfer-Encoding: chunked");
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
  EXPECT_THAT(error_of([&] { return send_over_unix_socket(path_, {}); }), HasSubstr("No such file or directory"));
  EXPECT_EQ(error_of([&] { return send_over_unix_socket("", {}); }), "empty path for unix socket");
  const int listener = listen();
  std::thread closing([listener] {
    const int connection = ::accept(listener, nullptr, nullptr);
    char request[100];
    EXPECT_GT(::read(connection, request, sizeof request), 0);
    ::close(connection);
  });
  EXPECT_EQ(error_of([&] { return send_over_unix_socket(path_, {}); }),
            "the connection was closed before an answer came");
  closing.join();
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
  EXPECT_EQ(error_of([&] { return ask(read, std::move(request)); }), "the disk is gone");
}

}  // namespace
}  // namespace http
