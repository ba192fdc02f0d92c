/*
 * Decides where a log line goes and writes it to standard error or hands it to the journal.
 * install_logger() reads the level from the environment, opens a sink and raises `most_verbose`,
 * which lets lines through to detail::write(). That one passes a line to the current task's log,
 * to the shared sink or to both, and outside tasks holds each party to its limit. begin_minute()
 * has to be called regularly, as it starts the counts afresh.
 */
#include "logging/log.hpp"

#include <algorithm>
#include <cstdlib>
#include <unistd.h>

#include "logging/line_limit.hpp"
#include "logging/outputs.hpp"
#include "text/complain.hpp"
#include "text/error.hpp"
#include "text/number.hpp"
#include "text/quote.hpp"
#include "text/utf8.hpp"

namespace logging {
namespace {

// In the order of Level, because the level serves as index and a position found here is cast back
// to a Level.
constexpr std::string_view kLevels[] = {"off", "error", "warn", "info", "debug", "trace"};

struct Logger {
  std::unique_ptr<Sink> sink;
  bool hears_tasks;  // also what worker tasks log, not only their errors
  // Mutable because the logger is reached through a pointer to const, yet its counts change.
  mutable LineLimit limit = {};
};
std::atomic<const Logger*> installed = nullptr;

class Console : public Sink {
 public:
  void write(Level level, const std::string&, const std::string& message) override {
    constexpr int kColours[] = {0, 31, 33, 32, 34, 35};
    auto index = static_cast<std::size_t>(level);
    std::string line = coloured_ ? fmt::format("\x1b[{}m{}\x1b[0m: ", kColours[index], kLevels[index])
                                 : fmt::format("{}: ", kLevels[index]);
    // Line breaks within the message are escaped, so that one entry stays one line.
    line += text::on_one_line(message) + '\n';
    // The whole line goes out in one call, which keeps it from being interleaved piece by piece
    // with those of other threads. A failure has nowhere to be reported.
    [[maybe_unused]] ssize_t written = ::write(STDERR_FILENO, line.data(), line.size());
  }

 private:
  static bool wants_colours() {
    const char* refused = std::getenv("NO_COLOR");
    return !refused || !*refused || !text::is_utf8(refused);
  }

  bool coloured_ = wants_colours();
};

Level level_from_env(const char* variable) {
  const char* set = std::getenv(variable);
  if (!set || !text::is_utf8(set)) return Level::kInfo;
  if (!*set) return Level::kError;
  // "4" gives debug. "6" is out of range, matches no name below either, and ends in the complaint
  // and info.
  if (auto number = text::to_unsigned(set); number && *number < std::size(kLevels)) return static_cast<Level>(*number);
  const auto* name =
      std::ranges::find_if(kLevels, [&](std::string_view level) { return text::equals_ignoring_case(level, set); });
  if (name != std::end(kLevels)) return static_cast<Level>(name - kLevels);
  text::complain("env variable {} found, but parsing failed: expected {} or a number from 0 to 5", variable,
                 text::one_of(kLevels));
  return Level::kInfo;
}

std::unique_ptr<Sink> journal_or_console(const char* socket) {
  try {
    return open_journal(socket);
  } catch (const Error& error) {
    text::complain("Unable to open syslog: {}", error.message());
    return open_console();
  }
}

}  // namespace

std::unique_ptr<Sink> open_console() { return std::make_unique<Console>(); }

// "./lib/rest-server/connection.cpp" loses "./", has "lib/" replaced by "quorvex_", and becomes
// "quorvex_rest_server::connection".
std::string module_of(std::string_view source_file) {
  auto drop = [&](std::string_view prefix) {
    bool found = source_file.starts_with(prefix);
    if (found) source_file.remove_prefix(prefix.size());
    return found;
  };
  while (drop("./") || drop("../")) {
  }
  std::string module;
  if (drop("lib/")) module = "quorvex_";
  // The longer prefix is tried first, as "server/" would match those files too:
  // "server/bin/zek-apid.cpp" is to become plain "zek_apid".
  if (!drop("server/bin/") && drop("server/")) module = "server::";
  for (char c : source_file.substr(0, source_file.rfind('.'))) {
    if (c == '/')
      module += "::";
    else
      module += c == '-' ? '_' : c;
  }
  return module;
}

void install_logger(const char* level_variable, Output output, const char* journal_socket) {
  static std::atomic_flag called;
  if (called.test_and_set()) throw Error("a logger is already installed");
  Level level = level_from_env(level_variable);
  bool console = output == Output::kConsole;
  // Never freed: other threads may log until the process has gone.
  installed = new Logger{console ? open_console() : journal_or_console(journal_socket), console};
  // At exit, the counts still open are reported first, and then the sink gets up to a second to
  // deliver what waits.
  std::atexit([] {
    begin_minute();
    installed.load()->sink->finish(std::chrono::seconds(1));
  });
  // Comes last, because write() dereferences `installed`, and until now is_on() has turned the
  // lines away.
  detail::most_verbose = level;
}

void begin_minute() {
  // The limit has released its mutex by now; error() may need it again in admits().
  for (const std::string& line : installed.load()->limit.begin_minute()) error("{}", line);
}

void detail::write(Level level, const std::source_location& place, fmt::string_view format,
                   fmt::format_args arguments) {
  std::string message = fmt::vformat(format, arguments);
  const Logger& logger = *installed;
  // A task's lines skip the party limit. Its errors go on to the sink as well, other levels only
  // if the logger hears tasks.
  if (auto task = current_task_log) {
    task->write(level, message);
    if (level != Level::kError && !logger.hears_tasks) return;
  } else if (current_party && !logger.limit.admits(*current_party)) {
    return;
  }
  logger.sink->write(level, module_of(place.file_name()), message);
}

}  // namespace logging
