/*
 * Writes the log of a task and finds out from such a log how the task ended. Messages pass through
 * printable(), so that only what write_line() begins starts with a time; read_end_state() relies
 * on this when it goes back from the end to the last line with a time. The mutex guards the file
 * and the count of warnings. write_end() comes last: it closes the file, and messages after it are
 * dropped.
 */
#include "daemon/task_log.hpp"

#include <algorithm>
#include <fcntl.h>
#include <ranges>

#include "sys/time.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace daemons {
namespace {

// The end state is looked for in so many bytes at the end of a log.
constexpr std::size_t kTail = 8192;
// Well below kTail: with 25 bytes of time, ": ", "TASK ERROR: " and the newline, the last line has
// about 4136 bytes, so its start is still found.
constexpr std::size_t kLongestError = 4096;

// A message can neither pass for another line of the log nor make it unreadable.
std::string printable(std::string_view message) {
  std::string clean = text::to_utf8(message), out;
  for (char c : clean) {
    // Where char is signed, the bytes of "é" would be negative without the cast, and be escaped.
    if (static_cast<unsigned char>(c) >= 0x20 || c == '\t') {
      out += c;
    } else if (c == '\n') {
      out += "\n ";
    } else {
      fmt::format_to(std::back_inserter(out), "\\x{:02x}", c);
    }
  }
  return out;
}

// The end state stands in one line, here and in the task lists.
std::string one_line(std::string message) {
  // Must come first, or printable() would make a second line of what follows the newline.
  std::ranges::replace(message, '\n', ' ');
  message = printable(message);
  // Cut only after escaping, which can make four bytes of one. The cut may split a character,
  // hence to_utf8() once more.
  if (message.size() > kLongestError) message = text::to_utf8(std::string_view(message).substr(0, kLongestError));
  return message;
}

}  // namespace

TaskLogFile::TaskLogFile(const std::filesystem::path& path, const sys::CreateOptions& options) {
  sys::TemporaryFile file(path, options);
  int error = 0;
  file_ = file.create(&error);
  if (!file_)
    throw Error("failed to move file at {} into place at {} - {}", text::quoted(file.path().native()),
                text::quoted(path.native()), text::system_error(error));
}

void TaskLogFile::write_line(std::string_view text) {
  std::string line = fmt::format("{}: {}\n", sys::epoch_to_rfc3339(sys::epoch_i64()), printable(text));
  try {
    sys::write_all(file_.get(), line);
  } catch (const std::exception&) {
    // A full disk must not end the task.
  }
}

void TaskLogFile::write(logging::Level level, std::string_view message) {
  std::lock_guard lock(mutex_);
  // Graver levels have smaller values, so errors count here too.
  if (level <= logging::Level::kWarn) ++warnings_;
  switch (level) {
    case logging::Level::kDebug:
      return write_line(fmt::format("DEBUG: {}", message));
    case logging::Level::kTrace:
      return write_line(fmt::format("TRACE: {}", message));
    default:
      write_line(message);
  }
}

TaskState TaskLogFile::end_state(std::int64_t endtime, const std::exception_ptr& error) {
  std::lock_guard lock(mutex_);
  TaskState state{.kind = TaskState::kOk, .endtime = endtime};
  if (error) {
    state.kind = TaskState::kError;
    state.message = one_line(chain(error));
  } else if (warnings_ > 0) {
    state.kind = TaskState::kWarning;
    state.warnings = warnings_;
  }
  return state;
}

TaskState TaskLogFile::write_end(std::int64_t endtime, const std::exception_ptr& error) {
  // Before the lock: end_state() takes the same mutex, which is not recursive.
  TaskState state = end_state(endtime, error);
  std::lock_guard lock(mutex_);
  write_line("TASK " + (error ? "ERROR: " + state.message : state.text()));
  file_.reset();  // what is still logged now would hide the end state
  return state;
}

TaskState read_end_state(const std::filesystem::path& log, std::int64_t starttime) {
  sys::Fd file = sys::open_guarded(log, O_RDONLY | O_CLOEXEC);
  if (!file) throw SystemError();
  auto size = lseek(file.get(), 0, SEEK_END);
  std::string tail(std::min<std::size_t>(size, kTail), '\0');
  auto length = pread(file.get(), tail.data(), tail.size(), size - tail.size());
  if (length < 0) throw SystemError();
  tail.resize(length);
  // Of 10000 bytes the first 1808 are not read, and the tail may begin inside a line. Without a
  // newline npos + 1 is 0, and nothing is erased.
  if (std::size_t(size) > tail.size()) tail.erase(0, tail.find('\n') + 1);  // the end of a longer line

  for (std::string_view line : text::split_lines(tail) | std::views::reverse) {
    if (!text::is_utf8(line)) continue;
    auto colon = line.find(": ");
    std::int64_t time;
    try {
      time = sys::parse_rfc3339(line.substr(0, colon));
    } catch (const std::exception&) {
      continue;
    }
    std::string_view message = colon == line.npos ? "" : line.substr(colon + 2);
    // The last line with a time is an ordinary message, so the task never got to write its end; an
    // earlier "TASK OK" doesn't count.
    if (!message.starts_with("TASK ")) return {.kind = TaskState::kUnknown, .endtime = time};
    try {
      // A text that can't be parsed, such as "WARNINGS: x", leaves the search to the lines before
      // it.
      return parse_task_end_status(time, message.substr(5));
    } catch (const std::exception&) {
    }
  }
  return {.kind = TaskState::kUnknown, .endtime = starttime};
}

}  // namespace daemons
