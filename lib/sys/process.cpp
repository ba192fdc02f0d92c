#include "sys/process.hpp"

#include <csignal>
#include <unistd.h>

#include "sys/read.hpp"
#include "text/fields.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

MountEntry parse_mountinfo_line(std::string_view line) {
  text::Fields fields(line, "incomplete mountinfo line");
  auto text = [&] { return std::string(fields.take("")); };
  auto split = [](std::string_view field) {
    std::size_t colon = field.find(':');
    std::optional<std::string> value;
    if (colon != field.npos) value = field.substr(colon + 1);
    return std::pair(std::string(field.substr(0, colon)), value);
  };

  MountEntry entry{.id = fields.number(""), .parent = fields.number("")};
  auto [major, minor] = split(fields.take(""));
  if (!minor) throw Error("expected 'major:minor' format");
  entry.device = {text::parse_unsigned(major, UINT32_MAX), text::parse_unsigned(*minor, UINT32_MAX)};
  entry.root = text();
  entry.mount_point = text();
  entry.mount_options = text();
  for (std::string_view field; (field = fields.take("")) != "-";) entry.tagged_fields.push_back(split(field));
  entry.fs_type = text();
  if (!text::is_utf8(entry.fs_type)) throw Error("invalid utf-8 in file system type");
  entry.mount_source = text();
  if (entry.mount_source == "none") entry.mount_source.reset();
  entry.super_options = text();
  if (fields.next()) throw Error("excess data in mountinfo line");
  return entry;
}

}  // namespace

PidStat read_proc_pid_stat(pid_t pid, const std::string& root) {
  PidStat stat = parse_proc_pid_stat(read_file(fmt::format("{}/proc/{}/stat", root, pid)));
  if (stat.pid != pid) throw Error("unexpected pid for process: found pid {} in /proc/{}/stat", stat.pid, pid);
  return stat;
}

PidStat parse_proc_pid_stat(std::string_view text) {
  std::size_t open = text.find('('), close = text.rfind(')');
  if (open == text.npos) throw Error("missing '(' in /proc/PID/stat");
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
  fields.skip(9);
  stat.utime = fields.number("utime");
  stat.stime = fields.number("stime");
  fields.skip(4);
  stat.num_threads = fields.number("num_threads");
  fields.skip(1);
  stat.start_time = fields.number("start_time");
  stat.vsize = fields.number("vsize");
  stat.rss = text::parse_integer(fields.take("rss")) * 4096;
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
  return access(fmt::format("/proc/{}", pid).c_str(), F_OK) != 0 && kill(pid, 0) != 0 && errno == EPERM;
}

MountInfo read_mountinfo(const std::string& root) { return parse_mountinfo(read_file(root + "/proc/self/mountinfo")); }

MountInfo parse_mountinfo(std::string_view text) {
  MountInfo mounts;
  for (std::string_view line : text::split(text, '\n')) {
    if (line.empty()) continue;
    try {
      MountEntry entry = parse_mountinfo_line(line);
      mounts.insert_or_assign(entry.id, std::move(entry));
    } catch (const Error& error) {
      std::vector<int> bytes;
      for (unsigned char byte : line) bytes.push_back(byte);
      throw Error("failed to parse mount info line: [{}]\n    error: {}", fmt::join(bytes, ", "), error.message());
    }
  }
  return mounts;
}

}  // namespace sys
