// The host's system log: in numbered lines, or by the cursors of its journal.
#include "access-control/privileges.hpp"
#include "async/semaphore.hpp"
#include "http/records.hpp"
#include "json/writer.hpp"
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
                  field<&SyslogFilter::limit>("Max. number of lines, at most 50000.",
                                              IntegerSchema{.default_value = 50, .minimum = 0}),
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

// However long the log is, an answer has at most so many of its lines.
constexpr std::uint64_t kMostLines = 50'000;

// Appends an option where it has a value.
void add(std::vector<std::string>& arguments, const char* option, const auto& value) {
  if (value) arguments.insert(arguments.end(), {option, fmt::to_string(*value)});
}

// A program that prints a log. What it says of a failure stands in our own log; the lines that it found are good all
// the same.
class LogReader {
 public:
  using Take = std::function<void(std::string line)>;

  // Each keeps a processor busy, and may find 10 MB.
  static Async<std::shared_ptr<LogReader>> start(std::vector<std::string> arguments, Take take) {
    static const async::Semaphore places({.permits = 16, .reserve = 3});
    const auto place = co_await places.acquire();
    co_return co_await async::blocking([=] { return std::make_shared<LogReader>(place, arguments, take); });
  }
  LogReader(async::Semaphore::Permit place, std::vector<std::string> arguments, Take take)
      : place_(std::move(place)),
        program_({.arguments = std::move(arguments), .each_line = [take](std::string_view line, bool is_error) {
                    if (is_error) {
                      logging::warn("{}", text::to_utf8(line));
                    } else {
                      take(text::to_utf8(line));
                    }
                  }}) {}

  // Hands over the lines that have arrived, and waits where there are none. False after the last one.
  Async<bool> next() {
    co_await async::readable(program_.news());
    if (program_.goes_on()) co_return true;
    try {
      sys::check_command_output(program_.result());
    } catch (const Error& error) {
      logging::error("journalctl failed with {}", error.message());
    }
    co_return false;
  }

 private:
  const async::Semaphore::Permit place_;
  sys::RunningCommand program_;
};

Async<std::vector<SyslogLine>> read_syslog(SyslogFilter filter, RpcEnvironment env) {
  std::vector<std::string> arguments{"journalctl", "-o", "short", "--no-pager"};
  add(arguments, "--unit", filter.service);
  add(arguments, "--since", filter.since);
  add(arguments, "--until", filter.until);

  struct Page {
    const std::uint64_t start, limit;
    std::vector<SyslogLine> lines = {};
    std::uint64_t total = 0;
  };
  const auto page = std::make_shared<Page>(filter.start.value_or(0), std::min(filter.limit.value_or(50), kMostLines));
  const auto log = co_await LogReader::start(std::move(arguments), [page](std::string line) {
    if (++page->total >= page->start && page->lines.size() < page->limit)
      page->lines.push_back({page->total, std::move(line)});
  });
  while (co_await log->next()) {
  }
  if (page->total == 0) page->lines.push_back({++page->total, "no content"});
  env.set_result_attribute("total", page->total);
  co_return std::move(page->lines);
}

// Sent while it is read, so that nobody's memory holds it.
Async<Written<std::vector<std::string>>> read_journal(JournalFilter filter, RpcEnvironment) {
  std::vector<std::string> arguments{"quorvex-logcat"};
  add(arguments, "-n", std::optional(std::min(filter.lastentries.value_or(kMostLines), kMostLines)));
  add(arguments, "-b", filter.since);
  add(arguments, "-e", filter.until);
  add(arguments, "-f", filter.startcursor);
  add(arguments, "-t", filter.endcursor);
  struct List {
    std::string json;  // that isn't sent yet
    const char* separator = "[";
  };
  const auto list = std::make_shared<List>();
  const auto log = co_await LogReader::start(std::move(arguments), [list](const std::string& line) {
    list->json.append(std::exchange(list->separator, ",")).append(json::quoted(line));
  });
  co_return Written<std::vector<std::string>>{http::produced([log, list](http::Sink sink) -> Async<void> {
    while (co_await log->next())
      if (!list->json.empty()) co_await sink.write(std::exchange(list->json, ""));
    co_await sink.write(list->json + (*list->separator == '[' ? "[]" : "]"));
  })};
}

constexpr Permission kMayAuditLog = privilege("system/log", access_control::kSystemAudit);

constexpr ApiMethod kSyslog =
    api_method<read_syslog>({.description = "Read syslog entries.", .access = &kMayAuditLog, .is_protected = true});
constexpr ApiMethod kJournal = api_method<read_journal>(
    {.description = "Read syslog entries, between the cursors of the first and the last one: at most 50000.",
     .access = &kMayAuditLog,
     .is_protected = true});

}  // namespace

constinit const Router node_syslog{.get = &kSyslog};
constinit const Router node_journal{.get = &kJournal};

}  // namespace api
