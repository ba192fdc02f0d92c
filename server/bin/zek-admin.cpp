// The administrator's command line: runs API methods in this process, whether or not the daemons run.
#include "server/commands/commands.hpp"
#include "server/startup.hpp"

static Async<int> run(std::vector<std::string> arguments) {
  const std::string_view first = arguments.size() > 1 ? std::string_view(arguments[1]) : "";
  const bool only_describes = first == "printdoc" || first == "bashcomplete";
  if (!only_describes) co_await async::blocking(server::start_tasks_of_tool);
  co_return co_await command_line::run_cli_command(commands::admin_command_tree(), std::move(arguments),
                                                   server::environment_of_tool());
}

int main(int argc, char** argv) {
  server::prepare_process("ZEK_LOG", logging::Output::kConsole);
  try {
    return async::run(run({argv, argv + argc}));
  } catch (const std::exception&) {
    fmt::print(stderr, "Error: {}\n", chain(std::current_exception()));
    return 1;
  }
}
