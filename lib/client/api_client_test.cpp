#include "client/api_client.hpp"

#include <gmock/gmock.h>
#include <unistd.h>

#include "client/client_error.hpp"
#include "http/server.hpp"
#include "http/testing.hpp"

namespace client {
namespace {

using namespace std::chrono_literals;
using http::Request, http::Response;
using testing::HasSubstr, testing::Matcher, testing::Not, testing::StartsWith;

constexpr std::string_view kTicket = "VXQ:root@pam:6789ABCD::signature";

Response answer_login(std::string body) {
  if (body == R"({"new-format":true,"password":"factor","username":"root@pam"})")
    return {.body = R"({"data":{"username":"root@pam","ticket":"VXQ:!tfa!%7B%7D:1::x"}})"};
  if (body != R"({"new-format":true,"password":"right","username":"root@pam"})") return {.status = 401, .body = "no"};
  return {.body = fmt::format(R"({{"data":{{"username":"root@pam","ticket":"{}","CSRFPreventionToken":"csrf"}}}})",
                              kTicket)};
}

Response answer_login_with_cookie() {
  return {.headers = {{"Set-Cookie", "lang=en"}, {"Set-Cookie", "__Host-VXQAuthCookie=a%3Ab; Secure; HttpOnly"}},
          .body = R"({"data":{"username":"eve@pam","ticket-info":"VXQ:eve@pam:6789ABCD::ticketinfo",)"
                  R"("CSRFPreventionToken":"csrf"}})"};
}

struct EndlessText : http::Source {
  Async<std::string> next() override {
    co_await async::sleep(20ms);
    co_return "more";
  }
};

Async<Response> answer(Request request) {
  const auto path = request.path();
  if (path == "/api2/json/access/ticket") {
    const std::string body = (co_await request.body.read_all(1000)).value();
    co_return body.contains("eve@pam") ? answer_login_with_cookie() : answer_login(body);
  }
  if (path == "/hang") co_await async::sleep(1h);
  if (path == "/endless") co_return Response{.body = http::Body(std::make_unique<EndlessText>())};
  if (path == "/401") co_return Response{.status = 401, .body = R"({"message":"never read"})"};
  if (path == "/500") co_return Response{.status = 500, .body = R"({"message":"out of memory"})"};
  if (path == "/404") co_return Response{.status = 404, .body = "no such page"};
  if (path == "/418") co_return Response{.status = 418, .body = fmt::format("{:\u00fc<100000}", "")};
  if (path == "/502") co_return Response{.status = 502};
  if (path == "/595") co_return Response{.body = R"({"success":0,"status":595,"message":"no route to host"})"};
  if (path == "/long") co_return Response{.headers = {{"X-Long", std::string(100'000, 'x')}}};
  std::string seen = request.method + " " + request.target;
  for (const http::Header& header : request.headers) seen += "\n" + header.name + ": " + header.value;
  co_return Response{.headers = {{"Content-Type", "text/plain"}},
                     .body = seen + "\n" + (co_await request.body.read_all(1000)).value()};
}

class ApiClientTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    folder_ = testing::TempDir() + "api-client-test-" + std::to_string(::getpid());
    http::make_certificate(folder_, "node");
  }
  static void TearDownTestSuite() { std::filesystem::remove_all(folder_); }

  // Runs a test against a server of its own, given its address and the fingerprint to trust.
  static void with_node(std::function<Async<void>(NodeAddress)> test) {
    async::run([](auto body) -> Async<void> {
      const http::Listener listener;
      const auto tls = std::make_shared<http::TlsAcceptorSlot>(folder_ / "node.key", folder_ / "node.pem");
      async::spawn(http::serve_tls(listener.descriptor, tls, answer, {}, async::Latch()));
      NodeAddress node{.host = fmt::format("127.0.0.1:{}", listener.port)};
      const auto pem = co_await probe_tls_certificate(kVxq, node);
      EXPECT_THAT(pem.value_or(""), StartsWith("-----BEGIN CERTIFICATE-----"));
      node.fingerprint = http::Fingerprint::parse(http::fingerprint_of(folder_, "node"));
      co_await body(node);
    }(std::move(test)));
  }

  static Async<std::string> call(ApiRequester& client, std::string method, std::string path,
                                 std::optional<std::string> body = {}) {
    try {
      co_return (co_await client.call(std::move(method), std::move(path), std::move(body))).body;
    } catch (const ClientError& error) {
      EXPECT_EQ(error.status(), 0);  // what goes wrong there is no status of ours
      co_return error.message() + (error.too_long ? ", too long" : "");
    }
  }
  static Async<std::string> log_in_with(NodeAddress node, std::string password, std::string user = "root@pam") {
    try {
      const auto client = co_await log_in(kVxq, std::move(node), std::move(user), std::move(password));
      co_return co_await call(*client, "GET", "/x");
    } catch (const std::exception& error) {
      co_return error.what();
    }
  }

  static inline std::filesystem::path folder_;
};

TEST_F(ApiClientTest, ProvesWhoItIs) {
  with_node([](NodeAddress node) -> Async<void> {
    ApiClient cluster(kVxq, node, token_authentication(kVxq, "root@pam!fleet", "secret"));
    EXPECT_THAT(
        co_await call(cluster, "POST", "/x?y", "{}"),
        testing::AllOf(StartsWith("POST /x?y\n"), HasSubstr("\nAuthorization: VXQAPIToken=root@pam!fleet=secret\n"),
                       HasSubstr("\nContent-Type: application/json\n"), testing::EndsWith("\n{}")));
    ApiClient backup(kDqz, node, token_authentication(kDqz, "root@pam!fleet", "secret"));
    EXPECT_THAT(co_await call(backup, "GET", "/x"),
                testing::AllOf(HasSubstr("\nAuthorization: DQZAPIToken=root@pam!fleet:secret\n"),
                               Not(HasSubstr("Content-Type"))));

    EXPECT_THAT(co_await log_in_with(node, "right"),
                testing::AllOf(HasSubstr(fmt::format("\nCookie: VXQAuthCookie={}\n", kTicket)),
                               HasSubstr("\nCSRFPreventionToken: csrf\n")));
    EXPECT_THAT(co_await log_in_with(node, "right", "eve@pam"), HasSubstr("\nCookie: __Host-VXQAuthCookie=a%3Ab\n"));
    EXPECT_EQ(co_await log_in_with(node, "wrong"), "authentication failed");
    EXPECT_EQ(co_await log_in_with(node, "factor"), "two factor auth not supported");
  });
}

TEST_F(ApiClientTest, SaysWhatWentWrong) {
  with_node([](NodeAddress node) -> Async<void> {
    const auto authentication = token_authentication(kVxq, "root@pam!fleet", "secret");
    ApiClient client(kVxq, node, authentication, 500ms);
    EXPECT_EQ(co_await call(client, "GET", "/401"), "unauthorized");
    EXPECT_EQ(co_await call(client, "GET", "/500"), "api error (status = 500: out of memory)");
    EXPECT_EQ(co_await call(client, "GET", "/404"), "api error (status = 404: no such page)");
    EXPECT_EQ(co_await call(client, "GET", "/418"), fmt::format("api error (status = 418: {:\u00fc<2000})", ""));
    EXPECT_EQ(co_await call(client, "GET", "/502"), "api error (status = 502: HTTP error 502)");
    EXPECT_EQ(co_await call(client, "GET", "/595"), "api error (status = 595: no route to host)");
    EXPECT_EQ(co_await call(client, "GET", "/long"), fmt::format("https://{}: header limit exceeded", node.host));
    EXPECT_THAT(co_await call(client, "POST", "/long"), HasSubstr(" may have done what it was asked: header limit"));
    EXPECT_EQ(co_await call(client, "GET", "/hang"), "failed to perform API request: timed out");
    EXPECT_THAT(co_await call(client, "POST", "/hang"), HasSubstr(" may have done what it was asked: timed out"));
    EXPECT_EQ(co_await call(client, "GET", "/endless"), "failed to perform API request: timed out, too long");

    ApiClient strict(kVxq, {.host = node.host}, authentication);
    EXPECT_THAT(co_await call(strict, "GET", "/x"),
                testing::AllOf(StartsWith("connection failed: Could not establish a TLS connection. "),
                               HasSubstr("OpenSSL Error: "), HasSubstr("certificate verify failed")));
    ApiClient nowhere(kVxq, {.host = "127.0.0.1:1"}, authentication);
    EXPECT_EQ(co_await call(nowhere, "GET", "/x"),
              "connection failed: error connecting to https://127.0.0.1:1/ - Connection refused (os error 111)");
  });
}

TEST_F(ApiClientTest, TellsThatAnAnswerStillComes) {
  with_node([](NodeAddress node) -> Async<void> {
    ApiClient client(kVxq, node, {});
    const LatestPiece latest = no_piece_yet();
    co_await async::race(client.read("/endless", latest), async::sleep(500ms));
    EXPECT_NE(*latest, *no_piece_yet());
  });
}

}  // namespace
}  // namespace client
