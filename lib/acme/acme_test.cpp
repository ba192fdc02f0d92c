/*
 * Runs the ACME client and whole certificate orders against a scripted HTTP server on the loopback
 * address. A test lays the paths of a case over default answers, and Authority::talk() serves them
 * while the client runs, then gives back its result or its error as text, whose start is compared.
 * For orders, a Trial is shared by the plugin, the clock and the server's hook; it collects the
 * plugin's steps and the time passed, so an hour of polling takes no real hour.
 */
#include <gmock/gmock.h>

#include "acme/order.hpp"
#include "http/server.hpp"
#include "http/testing.hpp"
#include "json/writer.hpp"
#include "text/testing.hpp"

namespace acme {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr, testing::StartsWith;

// The scripts fill this by position: {400, bad_nonce, false} is a refusal without a nonce, and {}
// an empty 200 with one.
struct Answer {
  int status = 200;
  std::string body;
  bool has_nonce = true;
};

// For each path what it answers one after the other, and the last of it ever after.
using Script = std::map<std::string, std::vector<Answer>>;

// An authority that also lies. "{}" in its script stands for its own URL.
class Authority {
 public:
  explicit Authority(Script script) : script_(std::move(script)) {}

  // Serves while `client` runs with its URL.
  std::string talk(std::function<Async<std::string>(std::string)> client) {
    const auto service = [this](http::Request request) -> Async<http::Response> { co_return answer(request); };
    const http::Listener listener;
    // Set before the first request, because answer() puts it into headers and bodies.
    url_ = fmt::format("http://127.0.0.1:{}", listener.port);
    return outcome([&] {
      return async::run([](auto serving, Async<std::string> talk) -> Async<std::string> {
        // The server runs beside the client, and what is returned is the client's result.
        async::spawn(std::move(serving));
        co_return co_await std::move(talk);
      }(http::serve_plain(listener.descriptor, service, {}, {}), client(url_)));
    });
  }

  // A path that was never asked for has no entry, and at() would throw for it.
  int asked(const std::string& path) const { return asked_.contains(path) ? asked_.at(path) : 0; }
  const std::string& url() const { return url_; }
  std::function<void()> before_each = [] {};

 private:
  http::Response answer(const http::Request& request) {
    // Comes before the answer is chosen, so the time a case charges for an answer is counted for a
    // 404 too.
    before_each();
    const std::string path(request.path());
    // For a path outside the script operator[] makes an empty list, which becomes the 404 below.
    const auto& known = script_[path];
    const std::size_t turn = static_cast<std::size_t>(asked_[path]++);
    if (known.empty()) return {.status = 404};
    // Stays at the last answer: with two in the list, turns 0, 1 and 2 get the first, the second
    // and the second again.
    const Answer& next = known[std::min(turn, known.size() - 1)];
    // Meant for /new-order, where it tells the client which URL to poll; the other answers carry
    // it as well.
    http::Response response{.status = next.status, .headers = {{"Location", url_ + "/order"}}};
    // Path and turn make each nonce a new one: the third answer from /account carries "account-2".
    if (next.has_nonce) response.headers.set("Replay-Nonce", fmt::format("{}-{}", path.substr(1), turn));
    std::string body = next.body;
    // Ends because the URL holds no braces itself. An empty JSON object in a script would be
    // replaced too, so none can be used there.
    for (std::size_t at; (at = body.find("{}")) != body.npos;) body.replace(at, 2, url_);
    response.body = std::move(body);
    return response;
  }

  Script script_;
  std::map<std::string, int> asked_;
  std::string url_;
};

// The answer of /nonce is an empty 200; what counts is its header.
const Script kDirectory{{"/directory", {{.body = R"({"newNonce":"{}/nonce","newOrder":"{}/new-order"})"}}},
                        {"/nonce", {{}}}};

AcmeAccountFile account_at(const std::string& url) {
  // One key, made at first use, serves the accounts of all cases.
  static const std::string key = keys::Key::generate_p256().private_key_to_pem();
  return {.location = url + "/account", .key = key, .directoryUrl = url + "/directory"};
}

std::string problem(std::string_view type) { return fmt::format(R"({{"type":"{}","detail":"why"}})", type); }

// A badNonce is tried again with the nonce that came with the refusal. Two refusals and a success
// make 3 requests; where refusals go on, the client gives up after the third. Without a new nonce
// there is nothing to try again with, so it stays at 1. The body of (1 << 20) + 1 blanks is a
// single byte over the limit.
TEST(AcmeClient, JudgesAnswers) {
  const std::string bad_nonce = problem("urn:ietf:params:acme:error:badNonce"), good = R"({"status":"valid"})";
  const struct {
    Script script;
    std::string message;
    // Counts requests to /account alone, so the case that gets no nonce expects 0.
    int requests;
  } cases[] = {{{{"/account", {{.body = good}}}}, "valid", 1},
               {{{"/account", {{400, bad_nonce}, {400, bad_nonce}, {.body = good}}}}, "valid", 3},
               {{{"/account", {{400, bad_nonce}}}}, "kept getting a badNonce error!", 3},
               {{{"/account", {{400, bad_nonce, false}}}},
                "Acme Server API misbehaved: badNonce without a new Replay-Nonce header",
                1},
               {{{"/account", {{403, problem("urn:x")}}}}, "urn:x: why", 1},
               {{{"/account", {{403, R"({"type":"urn:x"})"}}}}, "urn:x", 1},
               {{{"/account", {{502, "<html>"}}}}, "error status with improper error ACME response: ", 1},
               {{{"/account", {{.body = "<html>"}}}}, "bad response to account query or creation: ", 1},
               {{{"/account", {{201, good}}}},
                "Acme Server API misbehaved: ACME server responded with unexpected status code: 201",
                1},
               {{{"/account", {{.body = std::string((1 << 20) + 1, ' ')}}}},
                "failed to retrieve response body: it is longer than 1048576 bytes",
                1},
               {{{"/nonce", {{.has_nonce = false}}},
                 {"/directory", {{.body = R"({"newNonce":"{}/nonce"})", .has_nonce = false}}}},
                "Acme Server API misbehaved: no new nonce received from new nonce URL",
                0}};
  for (const auto& [script, message, requests] : cases) {
    Script whole = script;
    // insert() keeps what is there, so a case's own /nonce or /directory wins over the default.
    whole.insert(kDirectory.begin(), kDirectory.end());
    Authority authority(whole);
    EXPECT_THAT(authority.talk([](std::string url) -> Async<std::string> {
      AcmeClient client(account_at(url));
      // A call that goes through yields the name of the account's status, so "valid" in the table
      // means success and the other texts are errors.
      co_return std::string(schema::name_of(*(co_await client.update_account("")).status));
    }),
                StartsWith(message));
    EXPECT_EQ(authority.asked("/account"), requests) << message;
  }
}

// What an order does to the outside.
struct Trial {
  // In the order of the calls. The blank after "setup" makes a full run read "setup teardown".
  std::string steps;
  std::chrono::seconds passed{};
  std::shared_ptr<const daemons::WorkerTask> task = std::make_shared<daemons::WorkerTask>();
};

// The id chooses the behaviour: "stopped" asks the task to abort during setup, "broken" fails in
// setup, "sticky" fails in teardown, and others go through.
struct RecordingPlugin : ChallengePlugin {
  RecordingPlugin(Trial& of, std::string with_id) : trial(of), id(std::move(with_id)) {}

  Async<std::string> setup(const Proof& proof) override {
    // Noted before anything can fail, so that a broken setup is seen as well, and with it that
    // teardown follows even then.
    trial.steps += "setup ";
    if (id == "stopped") trial.task->abort_requested.set();
    if (id == "broken") throw Error("broken setup");
    co_return proof.challenge("http-01").url;
  }
  Async<void> teardown(const Proof&) override {
    trial.steps += "teardown";
    // The cases with this id expect the order's own error, which this one must not replace.
    if (id == "sticky") throw Error("nobody minds");
    co_return;
  }

  Trial& trial;
  std::string id;
};

std::string authorization(std::string_view status, std::string_view error = "") {
  // Four braces around the status text come out of fmt as single ones, and "{{}}" as "{}", which
  // the Authority then turns into its URL. `error` lands right behind the token, so it has to
  // bring its own comma.
  return fmt::format(R"({{"identifier":{{"type":"dns","value":"a.test"}},"status":"{}","challenges":[)"
                     R"({{"type":"http-01","status":"pending","url":"{{}}/challenge","token":"t"{}}}]}})",
                     status, error);
}
// `more` follows the last member and needs a comma in front too. An empty one leaves out the
// certificate's URL, as the last case wants.
std::string order(std::string_view status, std::string_view more = R"(,"certificate":"{}/certificate")") {
  return fmt::format(R"({{"status":"{}","identifiers":[{{"type":"dns","value":"a.test"}}],)"
                     R"("authorizations":["{{}}/authorization"],"finalize":"{{}}/finalize"{}}})",
                     status, more);
}

// Whatever ends an order, a plugin whose setup was begun must also see its teardown, and an order
// that fails before that must leave no steps.
TEST(AcmeOrder, EndsWhateverTheAuthorityDoes) {
  const struct {
    std::string plugin;
    Script script;
    std::string message, steps;
    // In "fine" 5 s pass before the authorization is valid and 5 more before the order is, which
    // makes 10. An order that keeps processing takes the same first 5 and then 3605, so 3610. With
    // 50 s charged for each answer the wait still ends soon after an hour, at 3855 s: the limit is
    // one of time, not of the number of polls.
    std::chrono::seconds passed, each_answer = 0s;
  } cases[] = {
      {"fine", {}, "issued", "setup teardown", 10s},
      {"unknown", {}, "plugin 'unknown' for domain 'a.test' not found!", "", 0s},
      {"broken", {}, "broken setup", "setup teardown", 0s},
      {"stopped", {}, "task aborted", "setup teardown", 0s},
      {"fine",
       {{"/authorization", {{.body = authorization("pending")}}}},
       "validating challenge 'URL/challenge' failed - still pending after an hour",
       "setup teardown",
       3605s},
      {"fine",
       {{"/authorization", {{.body = authorization("pending")}}}},
       "validating challenge 'URL/challenge' failed - still pending after an hour",
       "setup teardown",
       3855s,
       50s},
      {"fine",
       {{"/authorization",
         {{.body = authorization("pending")}, {.body = authorization("invalid", R"(,"error":)" + problem("urn:x"))}}}},
       "validating challenge 'URL/challenge' failed - status: Invalid - urn:x: why",
       "setup teardown",
       5s},
      {"fine", {{"/challenge", {{500, "<html>"}}}}, "error status with improper error ACME resp", "setup teardown", 0s},
      {"sticky",
       {{"/order", {{.body = order("invalid", R"(,"error":)" + problem("urn:x"))}}}},
       "order status: Invalid - urn:x: why",
       "setup teardown",
       5s},
      {"sticky",
       {{"/order", {{.body = order("invalid", R"(,"error":{"detail":"why"})")}}}},
       "order status: Invalid - why",
       "setup teardown",
       5s},
      {"sticky",
       {{"/order", {{.body = order("invalid", R"(,"error":"why")")}}}},
       "order status: Invalid - \"why\"",
       "setup teardown",
       5s},
      {"unused",
       {{"/new-order", {{201, R"({"identifiers":[],"authorizations":["{}/authorization","{}/authorization"]})"}}}},
       "the authority wants 2 proofs for 1 names",
       "",
       0s},
      {"fine",
       {{"/order", {{.body = order("ready")}, {.body = order("processing")}}}},
       "order status: still Processing after an hour",
       "setup teardown",
       3610s},
      {"fine",
       {{"/order", {{.body = order("pending")}}}, {"/finalize", {{403, problem("urn:x")}}}},
       "urn:x: why",
       "setup teardown",
       30s},
      {"unused",
       {{"/authorization", {{.body = authorization("valid")}}}, {"/order", {{.body = order("valid", "")}}}},
       "missing certificate url in finalized order",
       "",
       0s}};
  for (const auto& [plugin, script, message, steps, passed, each_answer] : cases) {
    Script whole = script;
    whole.insert(kDirectory.begin(), kDirectory.end());
    // merge() also leaves the case's own paths alone. With these defaults the authorization goes
    // from pending to valid and the order from ready to valid, and the certificate reads "issued".
    whole.merge(Script{{"/new-order", {{201, order("pending")}}},
                       {"/authorization", {{.body = authorization("pending")}, {.body = authorization("valid")}}},
                       {"/challenge", {{.body = R"({"type":"http-01","status":"pending","url":"x"})"}}},
                       {"/order", {{.body = order("ready")}, {.body = order("valid")}}},
                       {"/finalize", {{}}},
                       {"/certificate", {{.body = "issued"}}}});
    Authority authority(whole);
    Trial trial;
    // Slow answers are charged to the same counter that sleeping advances, so both use up the
    // hour.
    authority.before_each = [&, time = each_answer] { trial.passed += time; };
    // Sleeping returns at once and just moves the counter that now() reads, so deadlines are met
    // without waiting. Parts of a second are cut off.
    const Clock clock{.sleep = [&](Clock::Steady::duration time) -> Async<void> {
                        trial.passed += std::chrono::duration_cast<std::chrono::seconds>(time);
                        co_return;
                      },
                      .now = [&] { return Clock::Steady::time_point(trial.passed); }};
    const auto find = [&](const std::string& id) {
      // Null is how a missing plugin is told, which has to end the order before any setup.
      return id == "unknown" ? nullptr : std::make_unique<RecordingPlugin>(trial, id);
    };
    std::string result = authority.talk([&, id = plugin](std::string url) -> Async<std::string> {
      // Ordered as "A.test" while the authority answers with "a.test", so the plugin is found only
      // if case doesn't matter.
      co_return (co_await order_certificate(trial.task, {account_at(url), {{"A.test", {}, id}}, find, clock}))
          .certificate;
    });
    // The port is known only at run time, so the table says "URL" instead. Just the first
    // occurrence is replaced, and the expected messages hold no more than one.
    if (const auto at = result.find(authority.url()); at != result.npos)
      result.replace(at, authority.url().size(), "URL");
    EXPECT_THAT(result, StartsWith(message));
    EXPECT_EQ(trial.steps, steps) << message;
    // Compared exactly, so a changed polling interval or an additional request in the slow case
    // shows up here.
    EXPECT_EQ(trial.passed, passed) << message;
  }
}

}  // namespace
}  // namespace acme
