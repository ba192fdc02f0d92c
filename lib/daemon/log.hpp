// The daemon frame's own messages.
#pragma once
#include <fmt/format.h>
#include <syslog.h>
#include <unistd.h>

namespace daemons {

// Prefixes each message with its syslog priority in angle brackets, so LOG_ERR gives `<3>text`,
// and hands the finished line to a single write(), so that it isn't put together from several. A
// write that fails is ignored.
inline void log_line(int priority, std::string_view message) {
  std::string line = fmt::format("<{}>{}\n", priority, message);
  [[maybe_unused]] auto written = write(STDERR_FILENO, line.data(), line.size());
}
template <class... Arguments>
void log_error(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
  log_line(LOG_ERR, fmt::format(format, std::forward<Arguments>(arguments)...));
}
template <class... Arguments>
void log_info(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
  log_line(LOG_INFO, fmt::format(format, std::forward<Arguments>(arguments)...));
}

}  // namespace daemons
