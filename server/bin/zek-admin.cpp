// The administrator's command line: runs API methods in this process, whether or not the daemons run.
#include "server/commands/commands.hpp"
#include "server/start/startup.hpp"
#include "text/complain.hpp"

int main(int argc, char** argv) {
  server::prepare_process("ZEK_LOG", logging::Output::kConsole);
  try {
    const std::vector<std::string> arguments(argv, argv + argc);
    if (command_line::describe_commands(commands::admin_command_tree(), arguments)) return 0;
    return async::run(command_line::run_cli_command(commands::admin_command_tree(), arguments,
                                                    server::environment_of_tool(), server::start_tasks_of_tool));
  } catch (const std::exception&) {
    text::complain("Error: {}", chain(std::current_exception()));
    return 1;
  }
}
