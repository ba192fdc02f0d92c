#include "server/start/startup.hpp"

#include <csignal>
#include <fcntl.h>
#include <sys/resource.h>
#include <thread>

#include "access-control/acl_tree.hpp"
#include "auth-api/request_auth.hpp"
#include "daemon/state.hpp"
#include "daemon/task_control.hpp"
#include "daemon/worker_task.hpp"
#include "server/host/daemons.hpp"
#include "server/host/memory.hpp"
#include "server/start/pages.hpp"
#include "server/start/setup.hpp"
#include "sys/blocking.hpp"
#include "sys/directory.hpp"
#include "sys/log_file.hpp"
#include "text/complain.hpp"
#include "text/system_error.hpp"

namespace server {
namespace {

constexpr const char* kLogDirectory = "/var/log/quorvex-fleet-console";

sys::CreateOptions owned_by_api_user() {
  sys::SystemUser api = sys::lookup_api_user();
  return {{}, api.uid, api.gid};
}

void each_minute(std::function<void()> call) {
  const auto run = [call = std::move(call)]() -> Async<void> { co_return call(); };
  async::spawn(async::every(std::chrono::minutes(1), async::First::kAligned, run, [](const auto&) {}));
}

std::function<void(const std::string&, std::string_view)> open_log(const std::string& name, bool timed,
                                                                   daemons::CommandSocket& commands) {
  std::filesystem::path path = fmt::format("{}/{}.log", kHttpLogDirectory, name);
  sys::CreateOptions options = owned_by_api_user();
  if (!std::filesystem::exists(path.parent_path())) sys::create_path(path.parent_path(), {}, options);
  auto log = std::make_shared<sys::SharedLogFile>(path, options, timed);
  commands.register_command("api-" + name + "-log-reopen", [log, name](const JsonValue*) {
    logging::info("re-opening {}-log file", name);
    log->reopen();
    return JsonValue();
  });
  each_minute([log] { log->begin_minute(); });
  return [log](const std::string& party, std::string_view line) { log->write_line(party, line); };
}

bool has_rights(std::string_view auth_id) try {
  const identity::Userid user = identity::Authid::parse(auth_id).user;
  return user == identity::root_userid() || access_control::cached_acl_tree()->mentions({user, {}});
} catch (const Error&) {
  return true;  // nobody can tell
}

// The next file to be opened would take the place of a standard stream that is closed, and get what is written there.
void occupy_standard_streams() {
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
    if (fcntl(stream, F_GETFD) < 0) open("/", O_PATH);  // gets the lowest number that is free
}

daemons::Service start_up(daemons::Service (*start)()) {
  const sys::MayBlock nobody_waits_yet;
  return start();
}

// Once all requests and worker tasks are done, nobody waits for what threads may still do for a minute, such as asking
// a silent name server.
Async<void> run_and_end(daemons::Service (*start)(), int& status) {
  async::spawn(async::every(std::chrono::seconds(30), async::First::kAligned, release_freed_memory,
                            [](const auto& error) { logging::error("could not release memory: {}", chain(error)); }));
  each_minute(logging::begin_minute);
  try {
    co_await daemons::run_service(start_up(start));
  } catch (const std::exception&) {
    text::complain("Error: {}", chain(std::current_exception()));
    status = 1;
  }
  std::thread([status] {
    std::this_thread::sleep_for(std::chrono::seconds(5));
    std::_Exit(status);
  }).detach();
}

}  // namespace

void prepare_process(const char* level_variable, logging::Output output) {
  occupy_standard_streams();
  keep_freed_memory();

  // Every connection needs a descriptor. Programs begin with 1024 of them, for the sake of those that call select().
  rlimit descriptors{};
  getrlimit(RLIMIT_NOFILE, &descriptors);
  descriptors.rlim_cur = std::min<rlim_t>(descriptors.rlim_max, 1 << 19);
  setrlimit(RLIMIT_NOFILE, &descriptors);

  // Last comes what this package has in case that no other brings it: `termproxy` and `quorvex-logcat`.
  setenv("PATH", "/sbin:/bin:/usr/sbin:/usr/bin:/usr/libexec/quorvex-fleet-console", 1);
  for (const char* variable : {"IFS", "CDPATH", "ENV", "BASH_ENV"}) unsetenv(variable);
  logging::install_logger(level_variable, output);
}

int run_program(daemons::Service (*start)()) {
  int status = 0;
  async::run(run_and_end(start, status));
  return status;
}

std::shared_ptr<rest_server::ApiConfig> make_api_config(const router::Router& api,
                                                        router::RpcEnvironmentType environment,
                                                        daemons::CommandSocket& commands) {
  auto config = std::make_shared<rest_server::ApiConfig>();
  config->environment = environment;
  config->api = &api;
  config->base_directory = kWebDirectory;
  config->check_auth = auth_api::check_request_auth;
  config->describe_right = access_control::to_text;
  config->has_rights = has_rights;
  config->access_log = open_log("access", false, commands);
  config->auth_log = open_log("auth", true, commands);
  return config;
}

// Any user of the host can take the name of a socket that is yet to be made. That must keep nobody from working.
static void answer_commands(daemons::CommandSocket commands, async::Latch end) {
  daemons::register_worker_task_commands(commands);
  try {
    std::move(commands).spawn(std::move(end));
  } catch (const SystemError& error) {
    if (error.code != EADDRINUSE) throw;
    logging::error("this process takes no commands: somebody else has the name of its control socket");
  }
}

void start_control(daemons::CommandSocket commands) {
  daemons::init_worker_tasks(kLogDirectory, owned_by_api_user());
  try {
    answer_commands(std::move(commands), daemons::last_worker_latch());
    daemons::catch_signals(daemons::last_worker_latch());
  } catch (const std::exception& error) {
    throw Error("unable to start daemon - {}", error.what());
  }
}

void start_tasks_of_tool() {
  std::signal(SIGPIPE, SIG_IGN);  // who reads the output may go away in the middle of a change
  try {
    create_directories();
    daemons::init_worker_tasks(kLogDirectory, owned_by_api_user());
  } catch (const Error&) {
    throw with_context("failed to initialize worker tasks");
  }
  try {
    answer_commands(daemons::CommandSocket(sys::lookup_api_user().gid), async::Latch());
  } catch (const Error&) {
    throw with_context("failed to activate the socket");
  }
}

router::RpcEnvironment environment_of_tool() {
  router::RpcEnvironment env(router::RpcEnvironmentType::command_line);
  env.set_auth_id("root@pam");
  return env;
}

}  // namespace server
