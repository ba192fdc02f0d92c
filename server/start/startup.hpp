// The start-up that both daemons share.
#pragma once
#include "daemon/command_socket.hpp"
#include "daemon/server.hpp"
#include "logging/log.hpp"
#include "rest-server/config.hpp"

namespace server {

// First thing in main(): an environment that programs started later can rely on, and the logger.
void prepare_process(const char* level_variable = "QUORVEX_DEBUG", logging::Output output = logging::Output::kJournal);

// Runs a program's start-up, which may block, and then its service; what they throw goes to standard error and makes
// the exit status 1.
int run_program(daemons::Service (*start)());

// The API with its authentication, its logs, and the commands that open the logs again after a rotation.
std::shared_ptr<rest_server::ApiConfig> make_api_config(const router::Router& api,
                                                        router::RpcEnvironmentType environment,
                                                        daemons::CommandSocket& commands);

// Worker tasks, signals and the control socket, which serves until the last worker task has ended.
void start_control(daemons::CommandSocket commands);

// For programs that run API methods themselves, in place of the daemons: the same directories, and worker tasks that
// are listed and can be stopped like others.
void start_tasks_of_tool();
router::RpcEnvironment environment_of_tool();  // calls as root@pam

}  // namespace server
