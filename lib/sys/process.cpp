/*
 * Reads /proc/PID/stat into a PidStat and tells from it whether a certain process still runs. The
 * reader fetches the text and checks the id, while the parser works on the text alone. A process
 * is known by id and start time together, as the kernel gives ids out again.
 */
#include "sys/process.hpp"

#include <csignal>
#include <unistd.h>

#include "sys/read.hpp"
#include "text/fields.hpp"
#include "text/utf8.hpp"

namespace sys {

PidStat read_proc_pid_stat(pid_t pid, const std::string& root) {
  PidStat stat = parse_proc_pid_stat(read_file(fmt::format("{}/proc/{}/stat", root, pid)));
  if (stat.pid != pid) throw Error("unexpected pid for process: found pid {} in /proc/{}/stat", stat.pid, pid);
  return stat;
}

PidStat parse_proc_pid_stat(std::string_view text) {
  // The first '(' and the last ')' enclose the command, whatever it holds.
  std::size_t open = text.find('('), close = text.rfind(')');
  if (open == text.npos) throw Error("missing '(' in /proc/PID/stat");
  // Leaves room for at least one digit and the blank before the parenthesis.
  if (open < 2 || text[open - 1] != ' ') throw Error("bad /proc/PID/stat line before the '('");
  PidStat stat;
  try {
    stat.pid = static_cast<pid_t>(text::parse_unsigned(text.substr(0, open - 1), INT32_MAX));
  } catch (const Error& error) {
    throw Error("bad pid in /proc/PID/stat: {}", error.message());
  }
  // The command between the parentheses may hold blanks and parentheses itself.
  if (close == text.npos || close < open) throw Error("missing ')' in /proc/PID/stat");
  text::Fields fields(text.substr(close + 1), "missing '{}' in /proc/PID/stat");

  std::string_view status = fields.take("status");
  if (status.size() != 1) throw Error("invalid 'status' in /proc/PID/stat");
  stat.status = status[0];
  stat.ppid = fields.number("ppid", UINT32_MAX);
  // Fields are taken strictly in the order of the line, so each skip must match the number of
  // fields that nobody wants here.
  fields.skip(9);
  stat.utime = fields.number("utime");
  stat.stime = fields.number("stime");
  fields.skip(4);
  stat.num_threads = fields.number("num_threads");
  fields.skip(1);
  stat.start_time = fields.number("start_time");
  stat.vsize = fields.number("vsize");
  // The kernel counts pages here, and PidStat holds bytes.
  stat.rss = text::parse_integer(fields.take("rss")) * 4096;
  // The value is dropped, but a line that ends before it is refused as cut off.
  fields.number("it_real_value");
  return stat;
}

std::optional<PidStat> check_process_running(pid_t pid, std::uint64_t start_time, const std::string& root) {
  try {
    PidStat stat = read_proc_pid_stat(pid, root);
    if (stat.status != 'Z' && stat.start_time == start_time) return stat;
  } catch (const Error&) {
    // Whatever can't be read doesn't run.
  }
  return std::nullopt;
}

bool is_hidden(pid_t pid) {
  // Signal 0 sends nothing and only asks. EPERM means that the process exists but is another
  // user's, where a missing one gives ESRCH. errno must be looked at last, since access sets it
  // too.
  return access(fmt::format("/proc/{}", pid).c_str(), F_OK) != 0 && kill(pid, 0) != 0 && errno == EPERM;
}

}  // namespace sys
