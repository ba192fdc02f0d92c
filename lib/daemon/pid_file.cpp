/*
 * Stores a process id as one decimal line and reads it back with a check of its range.
 */
#include "daemon/pid_file.hpp"

#include <fcntl.h>
#include <limits>
#include <unistd.h>

#include "sys/blocking.hpp"
#include "sys/file.hpp"
#include "sys/read.hpp"
#include "text/number.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace daemons {

void write_pid_file(const std::string& path, pid_t process) {
  const std::string text = fmt::format("{}\n", process);
  try {
    sys::replace_file_atomically(path, text, {}, false);
  } catch (const Error&) {
    // Opened without O_CREAT, as this is for a file that exists. Where it can't be opened either,
    // the error of the replacement goes on to the caller.
    const sys::Fd old = sys::open_guarded(path, O_WRONLY | O_CLOEXEC);
    if (!old) throw;
    sys::write_all(old.get(), text);
    // Cuts off the rest of a longer old content: `99` and its newline over `12345` would leave
    // `45` as a second line.
    if (ftruncate(old.get(), static_cast<off_t>(text.size())) != 0) throw SystemError();
  }
}

pid_t read_pid_file(const std::string& path) {
  const sys::MayBlock small_file;
  const std::string content = sys::read_named_file(path);
  try {
    auto process = text::parse_integer(text::trim(content));
    // Zero and negative numbers are refused, as kill() takes them for process groups.
    if (process < 1 || process > std::numeric_limits<pid_t>::max()) throw Error("no process has the id {}", process);
    return pid_t(process);
  } catch (const Error& error) {
    throw Error("could not parse pid - {}", error.message());
  }
}

}  // namespace daemons
