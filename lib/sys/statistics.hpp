// What the kernel counts and knows about the whole host, read anew on every call. `root` is where /proc and /sys are.
#pragma once
#include <array>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace sys {

double clock_ticks();  // a second

struct CpuInfo {
  std::string model;
  double user_hz = 0;
  double mhz = 0;
  std::size_t sockets = 0;
  std::size_t cpus = 0;
  bool hvm = false;  // can run virtual machines in hardware
};
CpuInfo read_proc_cpuinfo(const std::string& root = "");

struct MemInfo {  // bytes
  std::uint64_t memtotal = 0;
  std::uint64_t memfree = 0;
  std::uint64_t memavailable = 0;
  std::uint64_t memused = 0;
  std::uint64_t memshared = 0;  // pages merged because they are the same
  std::uint64_t swaptotal = 0;
  std::uint64_t swapfree = 0;
  std::uint64_t swapused = 0;
};
MemInfo read_proc_meminfo(const std::string& root = "");

struct CpuStat {
  // Clock ticks since boot, summed over all processors.
  std::uint64_t user = 0;
  std::uint64_t nice = 0;
  std::uint64_t system = 0;
  std::uint64_t idle = 0;
  std::uint64_t iowait = 0;
  std::uint64_t irq = 0;
  std::uint64_t softirq = 0;
  std::uint64_t steal = 0;
  std::uint64_t guest = 0;
  std::uint64_t guest_nice = 0;
  std::uint64_t total = 0;  // without guest and guest_nice, which user and nice contain
  std::uint32_t cpus = 0;
  // Shares of the time since the reading before, from 0 to 1; only CpuUsage knows them.
  double cpu = 0;
  double wait = 0;
};
CpuStat read_proc_stat(const std::string& root = "");

// Remembers the last reading of one caller. The shares are worked out at most once a second; the first ones are the
// average since boot.
class CpuUsage {
 public:
  void add_shares(CpuStat& stat, std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());

 private:
  std::mutex mutex_;
  CpuStat last_;
  std::chrono::steady_clock::time_point last_time_;
  bool first_ = true;
};

struct Uptime {  // seconds
  double uptime = 0;
  double idle = 0;
};
Uptime read_proc_uptime(const std::string& root = "");

struct NetDevCounters {
  std::string device;
  std::uint64_t receive = 0;  // bytes
  std::uint64_t transmit = 0;
};
std::vector<NetDevCounters> read_proc_net_dev(const std::string& root = "");

std::array<double, 3> read_proc_loadavg(const std::string& root = "");  // over 1, 5 and 15 minutes

}  // namespace sys
