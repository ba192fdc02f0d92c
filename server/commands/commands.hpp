// The commands of zek-admin. Each runs API methods in its own process, as root@pam.
#pragma once
#include "command-line/command.hpp"

namespace commands {

command_line::CliCommandGroup admin_command_tree();

command_line::CliCommandGroup remote_command_group();

}  // namespace commands
