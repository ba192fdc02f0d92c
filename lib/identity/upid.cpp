#include "identity/upid.hpp"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <charconv>
#include <unistd.h>

#include "sys/host.hpp"
#include "sys/process.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"
#include "text/error.hpp"
#include "text/regex.hpp"
#include "text/utf8.hpp"

namespace identity {

constinit const text::Regex upid_pattern{
    R"(^UPID:[a-zA-Z0-9]([a-zA-Z0-9\-]*[a-zA-Z0-9])?:[0-9A-Fa-f]{8}:[0-9A-Fa-f]{8,9}:[0-9A-Fa-f]{8,16}:)"
    R"([0-9A-Fa-f]{8}:[^:\s]+:[^:\s]*:[^:\s]+:$)"};

namespace {

template <class Number>
Number parse_hex(std::string_view field, std::string_view upid) {
  Number value{};
  if (std::from_chars(field.begin(), field.end(), value, 16).ec != std::errc())
    throw Error("unable to parse UPID '{}'", upid);
  return value;
}

// A host may be called "my_host", which an identifier can't hold.
std::string node_name() {
  std::string name = sys::nodename();
  std::ranges::replace_if(name, [](unsigned char c) { return !std::isalnum(c); }, '-');
  const std::size_t begin = name.find_first_not_of('-');
  return begin == name.npos ? "localhost" : name.substr(begin, name.find_last_not_of('-') + 1 - begin);
}

}  // namespace

std::string escape_worker_id(std::string_view id) {
  std::string out;
  for (unsigned char c : id) {
    if (c == '/') {
      out += '-';
    } else if (std::isalnum(c) || c == '_' || (c == '.' && !out.empty())) {
      out += static_cast<char>(c);
    } else {
      fmt::format_to(std::back_inserter(out), "\\x{:02x}", c);
    }
  }
  return out;
}

std::string unescape_worker_id(std::string_view field) {
  std::string out;
  for (std::size_t i = 0; i < field.size(); ++i) {
    if (field[i] != '\\') {
      out += field[i] == '-' ? '/' : field[i];
      continue;
    }
    if (field.size() - i < 4 || field[i + 1] != 'x') throw Error("error in escape sequence");
    auto byte = text::from_hex(field.substr(i + 2, 2));
    if (!byte) throw Error("got invalid hex digit");
    out += *byte;
    i += 3;
  }
  if (!text::is_utf8(out)) throw Error("invalid UTF-8 in worker id");
  return out;
}

std::uint64_t own_process_start() {
  static const std::uint64_t start = sys::read_proc_pid_stat(getpid()).start_time;
  return start;
}

Upid create_upid(std::string worker_type, std::optional<std::string> worker_id, std::string auth_id) {
  if (worker_type.find_first_of(" /:") != worker_type.npos)
    throw Error("illegal characters in worker type '{}'", worker_type);
  if (auth_id.find_first_of(" /:") != auth_id.npos) throw Error("illegal characters in auth_id '{}'", auth_id);
  static std::atomic<std::uint64_t> next_task = 0;
  return {.node = node_name(),
          .pid = getpid(),
          .pstart = own_process_start(),
          .task_id = next_task++,
          .starttime = sys::epoch_i64(),
          .worker_type = std::move(worker_type),
          .worker_id = std::move(worker_id),
          .auth_id = std::move(auth_id)};
}

std::string Upid::to_string() const {
  return fmt::format("UPID:{}:{:08X}:{:08X}:{:08X}:{:08X}:{}:{}:{}:", node, static_cast<std::uint32_t>(pid), pstart,
                     task_id, static_cast<std::uint64_t>(starttime), worker_type,
                     escape_worker_id(worker_id.value_or("")), auth_id);
}

// Identifiers name log files, so none may hold a slash; those that the system makes never do.
Upid Upid::parse(std::string_view text) {
  if (!upid_pattern.matches(text) || text.contains('/')) throw Error("unable to parse UPID '{}'", text);
  auto fields = text::split(text, ':');
  return {.node = std::string(fields[1]),
          .pid = parse_hex<pid_t>(fields[2], text),
          .pstart = parse_hex<std::uint64_t>(fields[3], text),
          .task_id = parse_hex<std::uint64_t>(fields[4], text),
          .starttime = parse_hex<std::int64_t>(fields[5], text),
          .worker_type = std::string(fields[6]),
          .worker_id = fields[7].empty() ? std::nullopt : std::optional(unescape_worker_id(fields[7])),
          .auth_id = std::string(fields[8])};
}

}  // namespace identity
