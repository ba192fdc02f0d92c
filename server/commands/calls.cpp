#include "server/commands/calls.hpp"

#include "daemon/worker_task.hpp"
#include "server/api/root.hpp"
#include "text/utf8.hpp"

namespace commands {

const router::ApiMethod& api_method_at(std::string_view verb_and_path) {
  const std::size_t blank = verb_and_path.find(' ');
  router::PathParameters names;
  const auto* method = router::lookup_method(api::root, text::split(verb_and_path.substr(blank + 1), '/'),
                                             verb_and_path.substr(0, blank), names);
  if (!method) throw Error("no such API method: {}", verb_and_path);
  return *method;
}

Async<void> show(const router::ApiMethod& method, JsonValue parameters, router::RpcEnvironment env,
                 command_line::OutputParameters output, command_line::TextTableOptions options) {
  const JsonValue result = co_await router::call_method(method, std::move(parameters), std::move(env));
  command_line::format_and_print_result(result, *method.returns, command_line::get_output_format(output), options);
}

Async<void> run_task(const router::ApiMethod& method, JsonValue parameters, router::RpcEnvironment env) {
  const JsonValue upid = co_await router::call_method(method, std::move(parameters), std::move(env));
  co_await wait_for_task(upid.get<std::string>());
}

Async<void> wait_for_task(std::string upid) {
  const daemons::TaskState state = co_await daemons::wait_for_end(std::move(upid));
  if (state.kind == daemons::TaskState::kError) throw Error(state.message);
}

}  // namespace commands
