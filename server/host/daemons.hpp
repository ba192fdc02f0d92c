// Where the daemons are found: by each other, by the tools and by the jobs.
#pragma once
#include <cstdint>

#include "async/async.hpp"

namespace server {

inline constexpr std::uint16_t kApiPort = 8443;
inline constexpr const char* kPrivilegedSocket = "/run/quorvex-fleet-console/priv.sock";
inline constexpr const char* kApiPidFile = "/run/quorvex-fleet-console/api.pid";
inline constexpr const char* kPrivilegedPidFile = "/run/quorvex-fleet-console/priv.pid";
inline constexpr const char* kHttpLogDirectory = "/var/log/quorvex-fleet-console/api";

// Has the daemon with this file carry out a command of its control socket, and returns false where none runs. One that
// is taking over from another process just now listens a little later.
Async<bool> tell_daemon(const char* pid_file, std::string command);

}  // namespace server
