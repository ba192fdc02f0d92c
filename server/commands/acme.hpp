// Commands around the certificates that authorities sign.
#pragma once
#include "command-line/command.hpp"

namespace commands {

command_line::CliCommandGroup build_acme_command_group();

// Asks at the terminal for all that an authority wants to know.
Async<void> register_acme_account(std::string name, std::string contact, std::optional<std::string> directory,
                                  router::RpcEnvironment env);

}  // namespace commands
