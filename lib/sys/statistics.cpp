/*
 * Reads system figures from /proc and /sys and brings them into bytes, ticks and shares. Most
 * readers load a file whole, split it into lines or fields and throw on what they can't parse.
 * CpuUsage alone keeps state: under its lock it holds the last accepted reading, against which the
 * next one is measured.
 */
#include "sys/statistics.hpp"

#include <algorithm>
#include <cmath>
#include <set>
#include <unistd.h>

#include "sys/read.hpp"
#include "text/fields.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

std::uint64_t shared_memory(const std::string& root) {
  try {
    // The file counts pages, and the result is in bytes.
    return text::parse_unsigned(text::trim(read_first_line(root + "/sys/kernel/mm/ksm/pages_sharing"))) * 4096;
  } catch (const SystemError& error) {
    // A kernel without KSM, or a file that may not be read, counts as nothing shared.
    if (error.code == ENOENT || error.code == EACCES || error.code == EPERM) return 0;
    throw Error("unable to get KSM pages_sharing - {}", error.message());
  }
}

// Inside containers more may be free than there is.
std::uint64_t used(std::uint64_t total, std::uint64_t free) { return total - std::min(free, total); }

// Idle and waiting time may fall from one reading to the next.
double growth(std::uint64_t from, std::uint64_t to) { return to > from ? static_cast<double>(to - from) : 0; }

}  // namespace

double clock_ticks() {
  // Asked once, as the rate doesn't change while the process runs.
  static const auto ticks = static_cast<double>(sysconf(_SC_CLK_TCK));
  return ticks;
}

CpuInfo read_proc_cpuinfo(const std::string& root) {
  std::string content = read_file(root + "/proc/cpuinfo");
  CpuInfo info{.user_hz = clock_ticks()};
  // Every processor names its socket, so a set is needed to count each one once.
  std::set<std::uint64_t> sockets;
  for (std::string_view line : text::split_lines(content)) {
    if (line.empty()) continue;
    std::size_t colon = line.find(':');
    if (colon == line.npos) throw Error("Error while parsing '/proc/cpuinfo'");
    std::string_view key = text::trim(line.substr(0, colon));
    std::string_view value = text::trim(line.substr(colon + 1));
    if (key == "processor") ++info.cpus;
    if (key == "model name") info.model = value;
    // Each processor has its own line, and the last one read stays.
    if (key == "cpu MHz") info.mhz = text::parse_number(value);
    if (key == "physical id") sockets.insert(text::parse_unsigned(value, UINT8_MAX));
    // The blanks keep longer flags that contain these letters from matching.
    if (key == "flags") info.hvm = value.contains(" vmx ") || value.contains(" svm ");
  }
  info.sockets = sockets.size();
  return info;
}

MemInfo read_proc_meminfo(const std::string& root) {
  std::string content = read_file(root + "/proc/meminfo");
  MemInfo info;
  // The references point into `info`, so an assignment in the loop below fills the matching field.
  const std::pair<std::string_view, std::uint64_t&> wanted[] = {{"MemTotal:", info.memtotal},
                                                                {"MemFree:", info.memfree},
                                                                {"MemAvailable:", info.memavailable},
                                                                {"SwapTotal:", info.swaptotal},
                                                                {"SwapFree:", info.swapfree}};
  for (std::string_view line : text::split_lines(content)) {
    text::Fields fields(line);
    const std::string_view key = fields.next(), kibibytes = fields.next();
    // Lines without a value are passed over, and names that don't occur leave their field as it
    // was. The numbers are in units of 1024 bytes.
    for (const auto& [name, value] : wanted)
      if (!kibibytes.empty() && key == name) value = text::parse_unsigned(kibibytes) * 1024;
  }
  info.memshared = shared_memory(root);
  // Only after the loop, since it needs both values, and their lines may come in any order.
  info.memused = used(info.memtotal, info.memavailable);
  info.swapused = used(info.swaptotal, info.swapfree);
  return info;
}

CpuStat read_proc_stat(const std::string& root) {
  std::string content = read_file(root + "/proc/stat");
  CpuStat stat;
  // The names serve for errors only. The order of the entries must be that of the fields in the
  // line.
  const std::pair<const char*, std::uint64_t&> counters[] = {
      {"user", stat.user},       {"nice", stat.nice},
      {"system", stat.system},   {"idle", stat.idle},
      {"iowait", stat.iowait},   {"irq", stat.irq},
      {"softirq", stat.softirq}, {"steal", stat.steal},
      {"guest", stat.guest},     {"guest_nice", stat.guest_nice}};
  bool found = false;
  for (std::string_view line : text::split_lines(content)) {
    text::Fields fields(line, "missing '{}' in /proc/stat");
    std::string_view key = fields.next();
    if (key == "cpu") {
      found = true;
      for (const auto& [name, value] : counters) {
        std::string_view field = fields.take(name);
        try {
          value = text::parse_unsigned(field);
        } catch (const Error& error) {
          throw Error("error parsing {}: {}", name, error.message());
        }
      }
    } else if (key.starts_with("cpu")) {
      // The line "cpu" holds the sums, and "cpu0", "cpu1" and so on are counted, one for each
      // processor.
      ++stat.cpus;
    }
  }
  if (!found) throw Error("failed to find 'cpu' line in /proc/stat");
  // Guest time is left out, because the kernel includes it in user and nice, and it would count
  // twice.
  stat.total = stat.user + stat.nice + stat.system + stat.idle + stat.iowait + stat.irq + stat.softirq + stat.steal;
  return stat;
}

// Writes the shares of busy and waiting time since the last accepted reading into `stat`, which
// must hold the counters and the number of processors already.
void CpuUsage::add_shares(CpuStat& stat, std::chrono::steady_clock::time_point now) {
  std::lock_guard lock(mutex_);
  // The shares of last time stand unless new ones can be worked out below.
  stat.cpu = last_.cpu;
  stat.wait = last_.wait;
  auto passed = now - last_time_;
  // Over a very short time the shares would be coarse. The early return leaves last_ alone, so
  // frequent callers can't keep pushing the comparison forward.
  if (!first_ && passed < std::chrono::seconds(1)) return;

  double total = growth(last_.total, stat.total);
  // If the total grew by 200 and idle by 50, the share is 1 - 50 / 200 = 0.75. The limit of 1
  // keeps it from going below 0 when idle outgrows the total.
  if (total > 0) stat.cpu = 1 - std::min(growth(last_.idle, stat.idle) / total, 1.0);
  // The ticks that all processors together could have waited, in whole seconds: 2 processors at
  // 100 ticks over 2.9 s make 400.
  double possible = stat.cpus * clock_ticks() * std::chrono::floor<std::chrono::seconds>(passed).count();
  // The first reading has no earlier time, so `passed` means nothing there.
  if (!first_ && possible > 0) stat.wait = std::min(growth(last_.iowait, stat.iowait) / possible, 1.0);
  // Keeps the new shares along with the counters, for callers that come within the next second.
  last_ = stat;
  last_time_ = now;
  first_ = false;
}

Uptime read_proc_uptime(const std::string& root) {
  std::string path = root + "/proc/uptime", line;
  try {
    line = read_first_line(path);
  } catch (const Error& error) {
    throw Error("unable to read {} - {}", text::quoted(path), error.message());
  }
  text::Fields fields(line);
  // Declared in this order, the first field goes to uptime and the second to idle.
  auto uptime = text::to_number(fields.next()), idle = text::to_number(fields.next());
  if (!uptime || !idle) throw Error("Error while parsing '/proc/uptime'");
  return {*uptime, *idle};
}

std::vector<NetDevCounters> read_proc_net_dev(const std::string& root) {
  std::string content = read_file(root + "/proc/net/dev");
  std::vector<NetDevCounters> devices;
  auto lines = text::split_lines(content);
  // The first two lines are headings. A shorter file gives no devices.
  for (std::size_t i = 2; i < lines.size(); ++i) {
    text::Fields fields(lines[i], "Error while parsing '/proc/net/dev'");
    NetDevCounters counters{.device = std::string(fields.take("device"))};
    counters.device.pop_back();  // the colon
    counters.receive = fields.number("receive");
    // Seven further receive counters stand between the received and the sent bytes.
    fields.skip(7);
    counters.transmit = fields.number("transmit");
    devices.push_back(std::move(counters));
  }
  return devices;
}

std::array<double, 3> read_proc_loadavg(const std::string& root) {
  std::string content = read_file(root + "/proc/loadavg");
  text::Fields fields(content, "missing field in /proc/loadavg");
  std::array<double, 3> averages;
  // Only the first three fields are read; what follows them in the line is ignored.
  for (double& average : averages) average = text::parse_number(fields.take("average"));
  return averages;
}

}  // namespace sys
