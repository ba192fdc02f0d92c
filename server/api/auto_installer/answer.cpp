// Gives installers their answers.
#include "access-control/secret_store.hpp"
#include "async/semaphore.hpp"
#include "installer/rendering.hpp"
#include "logging/log.hpp"
#include "server/api/auto_installer/auto_installer.hpp"
#include "server/api/returning.hpp"
#include "sys/random.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "text/utf8.hpp"
#include "zek-config/auto_install.hpp"

using namespace router;
using namespace schema;
using namespace zek_config;
using access_control::answer_token_secrets;
using installer::Answer;
using installer::AnswerFetchData;
using installer::StoredConfig;
using installer::SystemInfo;

namespace api {
namespace {

const std::string kNobody;

// Whether this file lets the token in: nobody learns from the time that it takes who isn't in it.
const std::string& owner_of(const std::string& id) {
  const AnswerTokens tokens = answer_tokens_file.read().value;
  const AnswerToken* token = tokens.find(id);
  return token && token->is_active() ? id : kNobody;
}

// The id of the valid token in the header. To find out that it isn't takes the time of one hash, whatever is wrong with
// it. Those that were right before don't wait behind a flood of wrong ones.
Async<std::string> authenticated_token(std::string header) {
  const std::size_t blank = header.find(' '), colon = header.find(':', std::min(blank, header.size()));
  if (blank == header.npos || !text::equals_ignoring_case(header.substr(0, blank), "bearer")) throw Error("none given");
  std::string id, secret;
  if (colon != header.npos) {
    id = header.substr(blank + 1, colon - blank - 1);
    secret = header.substr(colon + 1);
  }
  if (!co_await async::blocking([=] { return answer_token_secrets().remembers(owner_of(id), secret); }))
    co_await async::checking_password([=] { answer_token_secrets().verify(owner_of(id), secret); });
  co_return id;
}

// The first one that fits, or else the default one.
StoredConfig* choose_config(const std::string& token, PreparedConfigs& configs, const JsonValue& info) {
  StoredConfig *match = nullptr, *standard = nullptr;
  for (const auto& [id, _] : configs) {
    StoredConfig& config = *configs.find(id);
    if (std::ranges::find(config.authorized_tokens, token) == config.authorized_tokens.end()) continue;
    if (config.is_default) {
      standard = &config;
    } else if (!config.target_filter.empty() && installer::fits(config.target_filter, info)) {
      if (match) {
        logging::warn("multiple prepared answers match the request for token '{}'; using '{}'", token, match->id);
        break;
      }
      match = &config;
    }
  }
  return match ? match : standard;
}

installer::PostInstallationWebhook webhook(const StoredConfig& config, const Installation& installation) {
  std::string_view base = *config.post_hook_base_url;
  base = base.substr(0, base.find_last_not_of('/') + 1);
  return {.url = fmt::format("{}/api2/json/auto-install/installations/{}/post-hook", base, installation.uuid.text),
          .cert_fingerprint = config.post_hook_cert_fp,
          .auth_token = installation.post_hook_token};
}

// Everything that could fail comes before the counters go up; and as the configurations are locked all the while, each
// machine gets numbers of its own and no change of an operator is lost.
Answer produce_answer(const std::string& token, SystemInfo posted) {
  const auto guard = prepared_configs_file.lock();
  PreparedConfigs configs = prepared_configs_file.read().value;
  const JsonValue info = to_value(posted);
  Installation installation{.uuid = {sys::random_uuid()},
                            .received_at = sys::epoch_i64(),
                            .status = InstallationStatus::no_answer_found,
                            .info = std::move(posted),
                            .answer_id = {},
                            .post_hook_data = {},
                            .post_hook_token = {}};
  StoredConfig* config = choose_config(token, configs, info);
  if (!config) {
    save_installation(installation, token);
    throw Error("no answer file found");
  }
  Answer answer = installer::render_answer(*config, info);
  installation.answer_id = config->id;
  installation.status = InstallationStatus::answer_sent;
  if (config->post_hook_base_url) {
    installation.status = InstallationStatus::in_progress;
    installation.post_hook_token = text::to_hex(sys::random_bytes(16));
    answer.post_installation_webhook = webhook(*config, installation);
  }
  installer::count_up(config->template_counters);
  auto new_configs = prepared_configs_file.prepare(configs);
  save_installation(installation, token);
  new_configs.replace();
  return answer;
}

SystemInfo read_info(const std::string& body) {
  try {
    return read_json<AnswerFetchData>(body);
  } catch (const Error& error) {
    throw with_context(fmt::format("failed to deserialize body: {}", error.message()));
  }
}

Async<http::Response> make_response(std::string token, http::Body body) {
  // When a whole rack boots, its machines wait here and not on threads that others need.
  static const async::Semaphore turns(1);
  std::exception_ptr failure;
  try {
    const auto posted = co_await body.read_all(MethodOptions().most_bytes);
    if (!posted) throw Error("Request body too large");
    const auto turn = co_await turns.acquire();
    const Answer answer = co_await async::blocking([=] { return produce_answer(token, read_info(*posted)); });
    co_return http::Response{.headers = {{"Content-Type", "application/json; charset=utf-8"}},
                             .body = write_json(answer, json::Writer::Order::declared)};
  } catch (...) {
    failure = std::current_exception();
  }
  co_return http::Response{.status = 400,
                           .headers = {{"Content-Type", "text/plain; charset=utf-8"}},
                           .body = message_of(failure),
                           .error_message = chain(failure)};
}

// Only who has a valid token learns what is wrong with his system information: that of others isn't even read.
Async<http::Response> serve_answer(http::Request request, NoParameters, RpcEnvironment) {
  const std::string* header = request.headers.text("Authorization");
  std::string token, refusal;
  try {
    token = co_await authenticated_token(header ? *header : "");
  } catch (const std::exception&) {
    refusal = chain(std::current_exception());  // strangers are told nothing of it
  }
  if (refusal.empty()) co_return co_await make_response(std::move(token), std::move(request.body));

  const std::string bytes = sys::random_bytes(2);
  const int number = static_cast<unsigned char>(bytes[0]) | static_cast<unsigned char>(bytes[1]) << 8;
  co_await async::sleep(std::chrono::milliseconds(500 + number / 64));
  co_return http::Response{.status = 401, .error_message = "invalid answer token: " + refusal};
}

}  // namespace

static constexpr ApiMethod kAnswer = returning<Answer>(
    api_method<serve_answer>({.description = "Answers the system information of a new machine with how to install it.",
                              .access = &world,
                              .access_description = "Implemented through specialized bearer tokens.",
                              .body = schema_of<AnswerFetchData>()}));

constinit const Router installer_answer{.post = &kAnswer};

}  // namespace api
