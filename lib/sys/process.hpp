// Processes. `root` is where /proc is.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>
#include <utility>
#include <vector>

namespace sys {

struct PidStat {
  pid_t pid = 0;
  std::uint32_t ppid = 0;
  char status = 0;          // R, S, D, Z, …
  std::uint64_t utime = 0;  // clock ticks
  std::uint64_t stime = 0;
  std::uint64_t num_threads = 0;
  std::uint64_t start_time = 0;  // clock ticks after boot
  std::uint64_t vsize = 0;       // bytes
  std::int64_t rss = 0;          // bytes
};
PidStat read_proc_pid_stat(pid_t pid, const std::string& root = "");
PidStat parse_proc_pid_stat(std::string_view text);

// The process if it still runs, and is not just another one with the same id. Zombies don't run.
std::optional<PidStat> check_process_running(pid_t pid, std::uint64_t start_time, const std::string& root = "");

// Whether /proc hides this process of another user (its mount option `hidepid`).
bool is_hidden(pid_t pid);

}  // namespace sys
