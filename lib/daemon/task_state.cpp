/*
 * Turns the end of a task into text and such text back into a state. The two functions must stay
 * in step: whatever text() gives for an error has to be parsed as an error again.
 */
#include "daemon/task_state.hpp"

#include "text/error.hpp"
#include "text/number.hpp"

namespace daemons {

// An error's message that would read as another state.
static bool is_ambiguous(std::string_view message) {
  return message.empty() || message == "OK" || message == "unknown" || message.starts_with("WARNINGS: ") ||
         message.starts_with("ERROR: ");
}

std::string TaskState::text() const {
  switch (kind) {
    case kOk:
      return "OK";
    case kWarning:
      return fmt::format("WARNINGS: {}", warnings);
    case kError:
      // The message "OK" becomes "ERROR: OK", and an empty one "ERROR: ", as the parser refuses
      // empty text.
      return (is_ambiguous(message) ? "ERROR: " : "") + message;
    case kUnknown:
      return "unknown";
  }
  return {};
}

TaskState parse_task_end_status(std::int64_t endtime, std::string_view text) {
  if (text.empty()) throw Error("unable to parse Task Status '{}'", text);
  if (text == "OK") return {.kind = TaskState::kOk, .endtime = endtime};
  if (text == "unknown") return {.kind = TaskState::kUnknown, .endtime = endtime};
  if (constexpr std::string_view prefix = "WARNINGS: "; text.starts_with(prefix)) {
    // "WARNINGS: 7" gives 7; "WARNINGS: x" throws instead of passing for an error's message.
    auto count = text::to_unsigned(text.substr(prefix.size()));
    if (!count) throw Error("invalid digit found in string");
    return {.kind = TaskState::kWarning, .endtime = endtime, .warnings = *count};
  }
  // Removes one prefix and doesn't look at the rest again, so "ERROR: OK" stays an error with the
  // message "OK".
  if (constexpr std::string_view prefix = "ERROR: "; text.starts_with(prefix)) text.remove_prefix(prefix.size());
  return {.kind = TaskState::kError, .endtime = endtime, .message = std::string(text)};
}

}  // namespace daemons
