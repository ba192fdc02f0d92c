/*
 * Offers a command to the daemon named by a pid file every 100 ms for about ten seconds, until it
 * is answered.
 */
#include "server/host/daemons.hpp"

#include <csignal>
#include <filesystem>

#include "daemon/command_socket.hpp"
#include "daemon/pid_file.hpp"

namespace server {

Async<bool> tell_daemon(const char* pid_file, std::string command) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  while (true) {
    std::error_code none;
    const pid_t process = std::filesystem::exists(pid_file, none) ? daemons::read_pid_file(pid_file) : 0;
    // Taken before the attempt, so one last attempt still follows the deadline.
    const bool is_late = std::chrono::steady_clock::now() > end;
    try {
      if (process != 0) {
        co_await daemons::send_control_command(process, command);
        co_return true;
      }
    } catch (const daemons::Unanswered&) {
      // Signal 0 merely probes. Any error but ESRCH means that the process exists, and then its
      // silence is an error rather than a false.
      if (is_late && (kill(process, 0) == 0 || errno != ESRCH)) throw;
    }
    if (is_late) co_return false;
    co_await async::sleep(std::chrono::milliseconds(100));
  }
}

}  // namespace server
