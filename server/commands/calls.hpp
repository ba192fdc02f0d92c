// How commands call the API.
#pragma once
#include "command-line/output.hpp"
#include "identity/upid.hpp"
#include "router/method.hpp"

namespace commands {

// The one behind "GET remotes/remote/{id}/version".
const router::ApiMethod& api_method_at(std::string_view verb_and_path);

// Prints what a method returns.
Async<void> show(const router::ApiMethod& method, JsonValue parameters, router::RpcEnvironment env,
                 command_line::OutputParameters output = {},
                 command_line::TextTableOptions options = command_line::table_options_from_env());

// Starts a task by a method and waits for it; throws the error that it ends with, and logs where its warnings are.
Async<void> run_task(const router::ApiMethod& method, JsonValue parameters, router::RpcEnvironment env);
Async<void> wait_for_task(identity::Upid upid);

}  // namespace commands
