// Requests through the whole service, without a network.
#include "rest-server/rest.hpp"

#include <chrono>
#include <gmock/gmock.h>

#include "async/party.hpp"
#include "json/writer.hpp"
#include "rest-server/pipeline.hpp"
#include "schema/secret.hpp"

using namespace schema;

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

// Both the parameters and the result of show, so an answer repeats what was understood of the
// request.
struct Guest {
  std::uint32_t vmid = 0;
  std::optional<std::string> note;
  std::optional<Secret> ticket;
  std::vector<std::string> tags;

  static constexpr auto fields() {
    // The minimum makes guest 5 a parameter error. The optional fields are left out of an answer
    // when empty, while tags has a default and appears as [].
    return Fields{field<&Guest::vmid>("Number.", IntegerSchema{.minimum = 100}), field<&Guest::note>("A note."),
                  field<&Guest::ticket>("A ticket."), field<&Guest::tags>("Tags.").defaulted()};
  }
};

}  // namespace

namespace rest_server {
namespace {

using router::ApiMethod;
using router::RpcEnvironment;

// The note chooses what happens, so one method serves for plain results, extra attributes and
// failures.
Guest show(Guest guest, RpcEnvironment env) {
  if (guest.note == "count") {
    env.set_result_attribute("total", 3);
    // The quote in the value shows whether attributes are escaped in the answer.
    env.set_result_attribute("changes", "a\"b");
  }
  // An attribute named "data" takes the place of the result itself: the answer is {"data":42}.
  if (guest.note == "replace") env.set_result_attribute("data", 42);
  if (guest.note == "fail") throw Error::http(503, "not now");
  // Has no status of its own and is therefore answered with 400, unlike the 503 above.
  if (guest.note == "break") throw Error("broken");
  // Makes visible in whose name the method runs, which the answer would not show otherwise.
  if (guest.note == "party") guest.note = async::current_party();
  return guest;
}

// Gives 1 and 2 and then throws, so that a failure in the middle of a stream can be seen.
struct Numbers : router::RecordSource {
  int next_number = 1;
  Async<std::optional<Item>> next() override {
    if (next_number == 3) throw Error("no more");
    co_return std::to_string(next_number++);
  }
};
Async<router::Records> count(Guest, RpcEnvironment) { co_return std::make_unique<Numbers>(); }
// Gets the request itself with its body unread. The 201 shows that a raw handler's status is kept.
Async<http::Response> echo(http::Request request, Guest, RpcEnvironment) {
  auto body = co_await request.body.read_all(100);
  co_return http::Response{.status = 201, .body = *body};
}

// {vmid} is filled in from the path parameter, so Users finds the guest's number as the last
// component.
constexpr router::Permission kGuestRight = router::privilege("resource/guest/{vmid}", 1);
constexpr ApiMethod kShow = router::api_method<show>({.access = &kGuestRight});
constexpr ApiMethod kOpen = router::api_method<show>({.access = &router::world});
// With a privileged daemon configured, show is not run for this one; the request is forwarded.
constexpr ApiMethod kRoot = router::api_method<show>({.access = &router::world, .is_protected = true});
constexpr ApiMethod kCount = router::api_method<count>({.access = &router::world});
constexpr ApiMethod kEcho = router::api_method<echo>({.access = &router::world, .body = schema::schema_of<Guest>()});
// The same path has another rule for each HTTP method: GET takes a right, PUT and POST are open,
// and DELETE goes to the privileged daemon.
constexpr router::Router kGuest{.get = &kShow, .put = &kOpen, .post = &kEcho, .del = &kRoot};
// The component after "guests" becomes vmid. GET on "guests" itself runs count, which has to find
// its vmid in the query.
constexpr router::Router kGuests{.get = &kCount, .match_all = {"vmid", &kGuest}};
constexpr auto kChildren = router::branches({{"guests", &kGuests}});

struct Users : router::UserInfo {
  bool is_superuser(std::string_view) const override { return false; }
  bool is_group_member(std::string_view, std::string_view) const override { return false; }
  std::uint64_t lookup_privs(std::string_view, std::span<const std::string_view> path) const override {
    // Compares the text, not the number: "0100" would be granted if it came here as it was
    // written.
    return path.back() == "100" ? 0 : 1;  // everything but guest 100
  }
};

// Three kinds of caller: no cookie is nobody, a cookie that does not start with "eve" is a bad
// ticket, and what follows "eve" is appended to the id, so "eve!token" is "eve@pam!token".
Async<std::optional<Caller>> check_auth(const http::Request& request) {
  const std::string* cookie = request.headers.find("Cookie");
  if (!cookie) co_return std::nullopt;
  if (!cookie->starts_with("eve")) throw Error("bad ticket");
  co_return Caller{"eve@pam" + cookie->substr(3), std::make_shared<Users>()};
}

Async<http::Response> privileged_daemon(http::Request request) {
  // Repeats the Forwarded header, to prove that forward has set it.
  co_return http::Response{.body = "root says " + *request.headers.find("Forwarded")};
}

// Ends the body together with its loop.
Async<std::optional<std::string>> read_all(http::Body body) { co_return co_await body.read_all(1000); }

// Runs requests through api_service and keeps what it logs. The service shares config_, so a test
// may change a setting between two requests.
class Rest : public testing::Test {
 protected:
  Rest() {
    config_->api = &router::index_of<kChildren>;
    config_->check_auth = check_auth;
    config_->privileged_daemon = privileged_daemon;
    // A directory without files, so that each static path ends in a 404.
    config_->base_directory = "/nowhere";
    config_->auth_cookie_name = "Ticket";
    // The first argument, the party, is ignored; only the line is kept.
    config_->access_log = [this](auto&, std::string_view line) { access_.emplace_back(line); };
    config_->auth_log = [this](auto&, std::string_view line) { auth_.emplace_back(line); };
  }

  // Gives the status and the whole body as one string. The body is read in a second run, after the
  // service has returned and written its log line.
  std::string ask(http::Request request) {
    request.peer = *http::parse_socket_address("192.0.2.7:51000");
    http::Response response = async::run(api_service(config_)(std::move(request)));
    last_headers_ = response.headers;
    std::optional<std::string> body = async::run(read_all(std::move(response.body)));
    return fmt::format("{} {}", response.status, *body);
  }
  // Always asks as eve without a token. Requests from others have to be built by hand.
  std::string ask(std::string method, std::string target, std::string body = "", std::string type = "") {
    http::Request request{.method = std::move(method),
                          .target = std::move(target),
                          .headers = {{"Cookie", "eve"}},
                          .body = std::move(body)};
    if (!type.empty()) request.headers.set("Content-Type", type);
    return ask(std::move(request));
  }

  std::shared_ptr<ApiConfig> config_ = std::make_shared<ApiConfig>();
  std::vector<std::string> access_, auth_;
  http::Headers last_headers_;
};

constexpr std::string_view kJson = "application/json", kForm = "application/x-www-form-urlencoded";

// The right is checked for the token, but the method runs in the name of the account, without
// "!token".
TEST_F(Rest, TokensCountForTheirOwner) {
  EXPECT_THAT(ask({.target = "/api2/json/guests/101?note=party", .headers = {{"Cookie", "eve!token"}}}),
              HasSubstr(R"("note":"eve@pam")"));
}

// The path wins over the body, so "vmid":5 is ignored for guest 101. A note in both query and body
// is a duplicate, while lists are joined with the body first: tags=1 there and tags=2 in the query
// give ["1","2"]. Errors in the extjs format come as 200 with the true status inside. The last
// target has a path of 3000 bytes and a query of 73, together one more than the 3072 allowed.
TEST_F(Rest, AnswersRequests) {
  struct {
    std::string method, target, body;
    std::string_view type;
    std::string answer;
  } cases[] = {
      {"GET", "/api2/json", "", "", R"(200 {"data":[{"subdir":"guests"}]})"},
      {"GET", "//api2//json///guests/0101?tags=a&tags=b&_dc=1", "", "",
       R"(200 {"data":{"tags":["a","b"],"vmid":101}})"},
      {"GET", "/api2/extjs/guests/101?note=count", "", "",
       R"(200 {"changes":"a\"b","data":{"note":"count","tags":[],"vmid":101},"status":200,"success":true,"total":3})"},
      {"GET", "/api2/json/guests/101?note=replace", "", "", R"(200 {"data":42})"},
      {"PUT", "/api2/json/guests/101?tags=a&tags=b&_dc=1", R"({"vmid":5,"note":"body"})", kJson,
       R"(200 {"data":{"note":"body","tags":["a","b"],"vmid":101}})"},
      {"PUT", "/api2/json/guests/101?note=query", R"({"note":"body"})", kJson,
       "400 parameter verification failed - 'note': duplicate parameter."},
      {"PUT", "/api2/json/guests/101?tags=2", "note=x+y&tags=1", kForm,
       R"(200 {"data":{"note":"x y","tags":["1","2"],"vmid":101}})"},
      {"PUT", "/api2/json/guests/101", "[]", kJson, "400 Expected object - got array."},
      {"PUT", "/api2/json/guests/101", "{}", "Application/JSON", "400 unsupported content type \"Application/JSON\""},
      {"PUT", "/api2/json/guests/101", std::string(524'288, ' '), kJson, "400 Request body too large"},
      {"PUT", "/api2/json/guests/5?x=1", "", "",
       "400 parameter verification failed:\n- 'x': schema does not allow additional properties.\n- 'vmid': value must "
       "have a minimum value of 100 (got 5)"},
      {"PUT", "/api2/extjs/guests/5", "", "",
       R"-(200 {"errors":{"vmid":"value must have a minimum value of 100 (got 5)"},"message":"parameter verification failed","status":400,"success":false})-"},
      {"PUT", "/api2/json/guests/101?note=fail", "", "", "503 not now"},
      {"PUT", "/api2/extjs/guests/101?note=break", "", "",
       R"(200 {"errors":{},"message":"broken","status":400,"success":false})"},
      {"POST", "/api2/json/guests/101", "raw", "text/plain", "201 raw"},
      {"DELETE", "/api2/json/guests/101", "", "", "200 root says for=\"192.0.2.7:51000\";"},
      {"GET", "/api2/json/guests", "", "",
       "400 parameter verification failed - 'vmid': parameter is missing and it is not optional."},
      {"GET", "/api2/json/guests?vmid=100", "", "", "400 no more"},
      {"HEAD", "/api2/json/guests", "", "", "404 Path '/api2/json/guests' not found."},
      {"GET", "/api2", "", "", "404 invalid api path '/api2'"},
      {"GET", "/api2/xml/ping", "", "", "400 Unsupported output format 'xml'."},
      {"GET", "/a/../b", "", "", "400 path contains illegal components"},
      {"GET", "/js/app.js", "", "", "404 no such file: 'js/app.js'"},
      {"POST", "/js/app.js", "", "", "400 invalid http method for path"},
      {"GET", "/", "", "", "404 "},
      {"GET", "/" + std::string(2999, 'a') + "?" + std::string(73, 'b'), "", "", "414 "},
  };
  for (const auto& c : cases)
    EXPECT_EQ(ask(c.method, c.target, c.body, std::string(c.type)), c.answer)
        << c.method << " " << c.target.substr(0, 60);
}

// Each spelling means guest 100, the one that Users denies, and would pass if it were judged as
// written. The test takes at least 5 s: four refusals of 500 ms and one of 3 s.
TEST_F(Rest, JudgesTheCallerByTheCanonicalPath) {
  for (std::string vmid : {"100", "0100", "%31%30%30", "+100"})
    EXPECT_EQ(ask("GET", "/api2/json/guests/" + vmid), "403 permission check failed") << vmid;
  // Started after the 403s, so that only the pause of the 401 is measured.
  auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(ask({.target = "/api2/json/guests/101", .headers = {{"Cookie", "forged"}}}), "401 authentication failed");
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
  EXPECT_THAT(*last_headers_.find("Set-Cookie"), HasSubstr("Ticket=; Expires=Thu, 01 Jan 1970"));
  // The log has the reason that the client is not told. There is one line only, as a 403 is no
  // authentication failure.
  EXPECT_THAT(auth_, ElementsAre("authentication failure; rhost=192.0.2.7:51000 msg=bad ticket"));
}

// Calls handle_api_request directly, because the service would take the request away and its
// headers could not be looked at.
TEST_F(Rest, KeepsNoHeadersWhileWhoeverIsRefusedWaits) {
  // "forged" fails the login and waits 3 s; "eve" is known but has no right on guest 100 and waits
  // 500 ms.
  for (const char* caller : {"forged", "eve"}) {
    http::Request request{.target = "/api2/json/guests/100", .headers = {{"Cookie", caller}}};
    // Stops after 200 ms, while both refusals are still waiting.
    async::run(
        async::race(handle_api_request(*config_, request, request.peer), async::sleep(std::chrono::milliseconds(200))));
    EXPECT_EQ(request.headers.size(), 0) << caller;
  }
}

TEST_F(Rest, CountsTokensForTheirUser) {
  EXPECT_EQ(account_of("root@pam!x"), "root@pam");
  // Here "!x" belongs to the name, because another "@" follows it; only "!y" is a token.
  EXPECT_EQ(account_of("root@pam!x@zek!y"), "root@pam!x@zek");
}

// Five requests give four lines. The number after the status is the size of the body in bytes.
TEST_F(Rest, WritesTheAccessLog) {
  // Of the 300 bytes of the agent 128 are kept.
  ask({.target = "/api2/json", .headers = {{"Cookie", "eve"}, {"User-Agent", std::string(300, 'u')}}});
  // Without a cookie the user is "-", and so is an agent that is not valid text.
  ask({.method = "PUT", .target = "/api2/json/guests/101", .headers = {{"User-Agent", "\x80"}}});
  // "ticke%74" is decoded before the lookup and so is recognized as secret. Guest has no password,
  // so that parameter is left out of the log and refused with 400 before show could answer 503.
  ask({.method = "PUT", .target = "/api2/json//guests/101?note=fail&ticke%74=secret&password=secret"});
  ask("DELETE", "/api2/json/guests/101");  // logged by the other daemon
  // Until now the address came from the connection; from here on the header counts.
  config_->trust_forwarded = true;
  // No API method belongs to this path, so nobody can say which parameters are secret and the
  // whole query is dropped.
  ask({.target = "/x?a=1&passwor%64=secret&code=secret", .headers = {{"Forwarded", "for=\"[2001:db8::1]:4711\";"}}});
  EXPECT_THAT(
      access_,
      ElementsAre(
          MatchesRegex("192.0.2.7 - eve@pam \\[../../....:..:..:.. [+-]....\\] \"GET /api2/json\" 200 30 u{128}"),
          MatchesRegex("192.0.2.7 - - .* \"PUT /api2/json/guests/101\" 200 31 -"),
          MatchesRegex("192.0.2.7 - - .* \"PUT .*/101\\?note=fail&ticket=\\*\\*\\*\" 400 88 -"),
          MatchesRegex("2001:db8::1 - - .* \"GET /x\" 404 17 -")));
}

// The type is found behind another one and with a weight attached. The same failure that gives a
// 400 when records are collected comes here as the last record, after a 200.
TEST_F(Rest, StreamsRecordsToThoseWhoTakeThem) {
  http::Request request{.target = "/api2/json/guests?vmid=100",
                        .headers = {{"Accept", "text/html, application/json-seq;q=0.9"}}};
  EXPECT_EQ(ask(std::move(request)), "200 \x1E{\"data\":1}\n\x1E{\"data\":2}\n\x1E{\"error\":\"no more\"}\n");
}

}  // namespace
}  // namespace rest_server
