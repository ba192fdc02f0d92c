/*
 * Lets commands run API methods in their own process. api_method_at() finds a method in a small
 * table of branches; show() calls it and prints what it returns, while run_task() calls it for a
 * task id and leaves the rest to wait_for_task(), which turns the task's end into an exception, a
 * logged warning or nothing.
 */
#include "server/commands/calls.hpp"

#include "daemon/worker_task.hpp"
#include "logging/log.hpp"
#include "server/api/config/acme/acme.hpp"
#include "server/api/nodes/nodes.hpp"
#include "server/api/remotes/remotes.hpp"
#include "text/utf8.hpp"

using namespace router;

namespace commands {

// Of the API only what commands call. With all of it, the program would load twice as many libraries and take twice as
// long to start, which it does whenever somebody presses Tab.
static constexpr auto kConfig = branches({{"acme", &api::acme_branch}});
// A command that needs a path outside these branches must have it added here, or api_method_at()
// throws.
static constexpr auto kBranches =
    branches({{"config", &index_of<kConfig>}, {"nodes", &api::nodes}, {"remotes", &api::remotes}});

const ApiMethod& api_method_at(std::string_view verb_and_path) {
  // "GET remotes/remote/{id}/version" splits at position 3 into the verb and four path parts. What
  // the lookup puts into names is dropped: callers pass the real id among the parameters.
  const std::size_t blank = verb_and_path.find(' ');
  PathParameters names;
  const auto* method = lookup_method(index_of<kBranches>, text::split(verb_and_path.substr(blank + 1), '/'),
                                     verb_and_path.substr(0, blank), names);
  if (!method) throw Error("no API method {} in the directories of server/commands/calls.cpp", verb_and_path);
  return *method;
}

Async<void> show(const ApiMethod& method, JsonValue parameters, RpcEnvironment env,
                 command_line::OutputParameters output, command_line::TextTableOptions options) {
  const JsonValue result = co_await call_method(method, std::move(parameters), std::move(env));
  // The return schema is dereferenced unchecked, so the method must have one.
  command_line::format_and_print_result(result, *method.returns, command_line::get_output_format(output), options);
}

Async<void> run_task(const ApiMethod& method, JsonValue parameters, RpcEnvironment env) {
  // The method must return the task id as a string; get_ref() throws for another type.
  const JsonValue upid = co_await call_method(method, std::move(parameters), std::move(env));
  co_await wait_for_task(identity::Upid::parse(upid.get_ref<const std::string&>()));
}

Async<void> wait_for_task(identity::Upid upid) {
  const daemons::TaskState state = co_await daemons::wait_for_end(upid);
  if (state.kind == daemons::TaskState::kError) throw Error(state.message);
  if (state.kind == daemons::TaskState::kWarning)
    logging::warn("the task ended with {}, see {}", state.text(), daemons::upid_log_path(upid).native());
}

}  // namespace commands
