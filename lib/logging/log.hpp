// Log lines: logging::warn("unable to read {}: {}", path, chain(error)). A line outside any worker task goes to the
// output that install_logger() opened, of each party only so many a minute (see line_limit.hpp); inside one it goes to
// that task's log, errors to both.
#pragma once
#include <atomic>
#include <cstdint>
#include <fmt/format.h>
#include <memory>
#include <source_location>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

namespace logging {

enum class Level : std::uint8_t { kOff, kError, kWarn, kInfo, kDebug, kTrace };

// The log of a worker task. It must be safe to call from several threads and must not log itself.
class TaskLog {
 public:
  virtual ~TaskLog() = default;
  virtual void write(Level level, std::string_view message) = 0;
};

// The log of the worker task that this thread works for right now, or null. Coroutines carry it along (see async).
inline thread_local TaskLog* current_task_log = nullptr;

// The party that causes what this thread does right now, or null (see async/party.hpp).
inline thread_local const std::string* current_party = nullptr;

// What this thread logs counts for that party as long as this lives.
class CountFor {
 public:
  explicit CountFor(std::string party) : party_(std::move(party)), outer_(std::exchange(current_party, &party_)) {}
  CountFor(const CountFor&) = delete;
  ~CountFor() { current_party = outer_; }

 private:
  const std::string party_;
  const std::string* const outer_;
};

enum class Output {
  kJournal,  // the system journal, or standard error where there is none
  kConsole,  // standard error, also for what worker tasks log
};

// Called once, first thing in main(); until then nothing is logged. The environment variable holds the most verbose
// level that is let through, as a word or a number from 0 (off) to 5 (trace); without it that is info.
void install_logger(const char* level_variable, Output output,
                    const char* journal_socket = "/run/systemd/journal/socket");

void begin_minute();  // tells how many lines of whom were left out in the last one

namespace detail {

inline std::atomic<Level> most_verbose = Level::kOff;

template <class... Arguments>
struct Format {
  template <class Text>
  consteval Format(const Text& text, std::source_location place = std::source_location::current())
      : text(text), place(place) {}

  fmt::format_string<Arguments...> text;
  std::source_location place;
};

void write(Level level, const std::source_location& place, fmt::string_view format, fmt::format_args arguments);

}  // namespace detail

template <class... Arguments>
using Format = detail::Format<std::type_identity_t<Arguments>...>;

inline bool is_on(Level level) { return level <= detail::most_verbose.load(std::memory_order_relaxed); }

template <class... Arguments>
void log(Level level, const Format<Arguments...>& format, const Arguments&... arguments) {
  if (is_on(level)) detail::write(level, format.place, format.text, fmt::make_format_args(arguments...));
}

template <class... Arguments>
void error(Format<Arguments...> format, const Arguments&... arguments) {
  log<Arguments...>(Level::kError, format, arguments...);
}
template <class... Arguments>
void warn(Format<Arguments...> format, const Arguments&... arguments) {
  log<Arguments...>(Level::kWarn, format, arguments...);
}
template <class... Arguments>
void info(Format<Arguments...> format, const Arguments&... arguments) {
  log<Arguments...>(Level::kInfo, format, arguments...);
}
template <class... Arguments>
void debug(Format<Arguments...> format, const Arguments&... arguments) {
  log<Arguments...>(Level::kDebug, format, arguments...);
}
template <class... Arguments>
void trace(Format<Arguments...> format, const Arguments&... arguments) {
  log<Arguments...>(Level::kTrace, format, arguments...);
}

}  // namespace logging
