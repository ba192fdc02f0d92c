#include "acme/challenge.hpp"

#include <sys/wait.h>

#include "daemon/server.hpp"
#include "http/server.hpp"
#include "logging/log.hpp"
#include "sys/command.hpp"
#include "text/utf8.hpp"

namespace acme {
namespace {

using namespace std::chrono_literals;

constexpr const char* kHelper = "/usr/share/quorvex-acme/quorvex-acme";
constexpr auto kHelperLimit = 1h;
constexpr auto kTeardownLimit = 1min;  // once the task is asked to stop

std::string token_of(const Challenge& challenge) {
  const auto token = challenge.extra.find("token");
  if (token == challenge.extra.end() || !token->second.is_string()) throw Error("missing token in challenge");
  return token->second.get<std::string>();
}

// Answers the authority's request to port 80 of this host, for as long as the name is being proved.
class HttpChallenge final : public ChallengePlugin {
 public:
  ~HttpChallenge() override { stop_.set(); }

  Async<std::string> setup(const Proof& proof) override {
    const Challenge& challenge = proof.challenge("http-01");
    const std::string token = token_of(challenge);
    auto answer = [path = "/.well-known/acme-challenge/" + token,
                   text = proof.client.key_authorization(token)](http::Request request) -> Async<http::Response> {
      if (request.method == "GET" && request.path() == path) co_return http::Response{.body = text};
      co_return http::Response{.status = 404, .body = "Not found."};
    };
    async::spawn(http::serve_plain(daemons::listen_on_port(80), answer, {.port_free = port_free_}, stop_));
    is_serving_ = true;
    co_return challenge.url;
  }

  // The next name needs the port.
  Async<void> teardown(const Proof&) override {
    stop_.set();
    if (is_serving_) co_await port_free_.wait();
  }

 private:
  async::Latch stop_, port_free_;
  bool is_serving_ = false;
};

// Has the helper set a record below the name.
class DnsChallenge final : public ChallengePlugin {
 public:
  explicit DnsChallenge(const DnsPlugin& plugin) : api_(plugin.api), data_(plugin.decoded_data()) {
    delay_ = std::chrono::seconds(plugin.validation_delay.value_or(DnsPlugin::kDelay));
  }

  Async<std::string> setup(const Proof& proof) override {
    std::exception_ptr failure;
    try {
      co_await run_helper("setup", proof);
    } catch (...) {
      failure = std::current_exception();
    }
    if (delay_ > 0s) {
      logging::info("Sleeping {} seconds to wait for TXT record propagation", delay_.count());
      co_await async::race(proof.clock.sleep(delay_), proof.task->abort_requested.wait());
    }
    if (failure) std::rethrow_exception(failure);
    co_return proof.challenge("dns-01").url;
  }

  Async<void> teardown(const Proof& proof) override { return run_helper("teardown", proof); }

 private:
  // The helper may run as nobody, who has no right to anything here. What it prints goes to the task's log.
  Async<void> run_helper(std::string action, const Proof& proof) const {
    const std::string token = token_of(proof.challenge("dns-01"));
    std::string input = proof.client.dns_01_txt_value(token) + "\n" + data_;
    if (!input.ends_with('\n')) input += '\n';
    std::optional<std::chrono::steady_clock::time_point> asked_to_stop;
    const auto is_given_up = [task = proof.task, action, asked_to_stop]() mutable {
      if (!task->abort_requested.is_set()) return false;
      const auto now = std::chrono::steady_clock::now();
      if (!asked_to_stop) asked_to_stop = now;
      return action == "setup" || now - *asked_to_stop > kTeardownLimit;
    };
    sys::Command command{.arguments = {"/usr/bin/setpriv", "--reuid", "nobody", "--regid", "nogroup", "--clear-groups",
                                       "--reset-env", "--", "/bin/bash", kHelper, action, api_,
                                       text::to_lower(proof.domain.alias.value_or(proof.domain.domain))},
                         .input = std::move(input),
                         .time_limit = kHelperLimit,
                         .each_line = [](std::string_view line, bool) { logging::info("{}", line); },
                         .is_given_up = is_given_up};
    const int status = co_await async::blocking([command = std::move(command)] {
      try {
        return sys::execute(command).wait_status;
      } catch (const Error& error) {
        throw Error("'{}' failed: {}", kHelper, error.message());
      }
    });
    if (status != 0)
      throw Error("'{} {}' exited with error ({})", kHelper, action, WIFEXITED(status) ? WEXITSTATUS(status) : -1);
  }

  std::string api_, data_;
  std::chrono::seconds delay_;
};

struct Create {
  std::unique_ptr<ChallengePlugin> operator()(const StandalonePlugin&) { return std::make_unique<HttpChallenge>(); }
  std::unique_ptr<ChallengePlugin> operator()(const DnsPlugin& plugin) {
    return std::make_unique<DnsChallenge>(plugin);
  }
};

}  // namespace

const Challenge& Proof::challenge(std::string_view type) const {
  const auto found = std::ranges::find(authorization.challenges, type, &Challenge::type);
  if (found == authorization.challenges.end()) throw Error("no supported challenge type ({}) found", type);
  return *found;
}

std::unique_ptr<ChallengePlugin> create_challenge_plugin(const Plugins& plugins, const std::string& id) {
  const auto* plugin = plugins.find(id);
  return plugin ? std::visit(Create(), *plugin) : nullptr;
}

}  // namespace acme
