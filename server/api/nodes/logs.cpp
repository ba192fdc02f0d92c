// The host's system log: in numbered lines, or by the cursors of its journal.
#include <sys/wait.h>

#include "access-control/privileges.hpp"
#include "logging/log.hpp"
#include "schema/formats.hpp"
#include "server/api/nodes/host.hpp"
#include "sys/command.hpp"
#include "text/utf8.hpp"

using namespace router;
using namespace schema;

namespace api {
namespace {

constexpr IntegerSchema kCount{.minimum = 0};
constexpr StringSchema kDate{.format = &date_time_pattern};

struct SyslogFilter : AtHost {
  std::optional<std::uint64_t> start, limit;
  std::optional<std::string> since, until, service;

  static constexpr RecordOptions options{.description = "Syslog API filtering options."};
  static constexpr auto fields() {
    return Fields{AtHost::fields(),
                  field<&SyslogFilter::start>("Start line number.", kCount),
                  field<&SyslogFilter::limit>("Max. number of lines.", kCount),
                  field<&SyslogFilter::since>("Display all log since this date-time string.", kDate),
                  field<&SyslogFilter::until>("Display all log until this date-time string.", kDate),
                  field<&SyslogFilter::service>("Service ID.", StringSchema{.max_length = 128})};
  }
};

struct SyslogLine {
  std::uint64_t n = 0;
  std::string t;

  static constexpr RecordOptions options{.description = "Syslog line with line number."};
  static constexpr auto fields() {
    return Fields{field<&SyslogLine::n>("Line number."), field<&SyslogLine::t>("Line text.")};
  }
};

struct JournalFilter : AtHost {
  std::optional<std::uint64_t> since, until, lastentries;
  std::optional<std::string> startcursor, endcursor;

  static constexpr RecordOptions options{.description = "Journal API filtering options."};
  static constexpr auto fields() {
    return Fields{
        AtHost::fields(),
        field<&JournalFilter::since>("Display all log since this UNIX epoch. Conflicts with 'startcursor'.", kCount),
        field<&JournalFilter::until>("Display all log until this UNIX epoch. Conflicts with 'endcursor'.", kCount),
        field<&JournalFilter::lastentries>("Limit to the last X lines. Conflicts with a range.", kCount),
        field<&JournalFilter::startcursor>("Start after the given Cursor. Conflicts with 'since'."),
        field<&JournalFilter::endcursor>("End before the given Cursor. Conflicts with 'until'")};
  }
};

// Appends an option where it has a value.
void add(std::vector<std::string>& arguments, const char* option, const auto& value) {
  if (value) arguments.insert(arguments.end(), {option, fmt::to_string(*value)});
}

// What the program says of a failure stands in our own log; the lines that it found are good all the same.
void read_lines(std::vector<std::string> arguments, const std::function<void(std::string)>& take) {
  const sys::CommandOutput output =
      sys::execute({.arguments = std::move(arguments), .each_line = [&](std::string_view line, bool is_error) {
                      if (is_error) {
                        logging::warn("{}", text::to_utf8(line));
                      } else {
                        take(text::to_utf8(line));
                      }
                    }});
  try {
    sys::check_command_output(output);
  } catch (const Error& error) {
    logging::error("journalctl failed with {}", error.message());
  }
}

std::vector<SyslogLine> read_syslog(SyslogFilter filter, RpcEnvironment env) {
  std::vector<std::string> arguments{"journalctl", "-o", "short", "--no-pager"};
  add(arguments, "--unit", filter.service);
  add(arguments, "--since", filter.since);
  add(arguments, "--until", filter.until);

  const std::uint64_t start = filter.start.value_or(0), limit = filter.limit.value_or(50);
  std::vector<SyslogLine> lines;
  std::uint64_t total = 0;
  read_lines(std::move(arguments), [&](std::string line) {
    if (++total >= start && lines.size() < limit) lines.push_back({total, std::move(line)});
  });
  if (total == 0) lines.push_back({++total, "no content"});
  env.set_result_attribute("total", total);
  return lines;
}

std::vector<std::string> read_journal(JournalFilter filter, RpcEnvironment) {
  std::vector<std::string> arguments{"quorvex-logcat"};
  add(arguments, "-n", filter.lastentries);
  add(arguments, "-b", filter.since);
  add(arguments, "-e", filter.until);
  add(arguments, "-f", filter.startcursor);
  add(arguments, "-t", filter.endcursor);
  std::vector<std::string> lines;
  read_lines(std::move(arguments), [&](std::string line) { lines.push_back(std::move(line)); });
  return lines;
}

constexpr Permission kMayAuditLog = privilege("system/log", access_control::kSystemAudit);

constexpr ApiMethod kSyslog =
    api_method<read_syslog>({.description = "Read syslog entries.", .access = &kMayAuditLog, .is_protected = true});
constexpr ApiMethod kJournal =
    api_method<read_journal>({.description = "Read syslog entries.", .access = &kMayAuditLog, .is_protected = true});

}  // namespace

constinit const Router node_syslog{.get = &kSyslog};
constinit const Router node_journal{.get = &kJournal};

}  // namespace api
