// Starts this program anew, in a process that takes over its listening socket.
#pragma once
#include <string>
#include <sys/types.h>

namespace daemons {

constexpr const char* kListenVariable = "QUORVEX_BACKUP_LISTEN_FD";

// Runs `program` with the arguments and the environment of this process. Returns once the new process is the main one
// for the service manager and in the pid file: its id. Blocks.
pid_t start_replacement(const std::string& program, int listener, const std::string& pid_file);

}  // namespace daemons
