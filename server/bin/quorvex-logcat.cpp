// Prints entries of the system journal between the cursors of the first and the last one, each on a line of its own:
//   quorvex-logcat [-n COUNT] [-b EPOCH] [-e EPOCH] [-f CURSOR] [-t CURSOR]
// -b and -e from and up to a time, -f and -t after and before the entry with a cursor, -n only the last ones of these,
// or the first ones after a cursor.
#include <memory>
#include <span>
#include <systemd/sd-journal.h>

#include "sys/time.hpp"
#include "text/complain.hpp"
#include "text/number.hpp"
#include "text/system_error.hpp"

namespace {

// The journal counts in microseconds, the options in seconds.
constexpr std::uint64_t kMicroseconds = 1'000'000;

// The times are kept in microseconds and both belong to the range; the entries of the two cursors
// don't. What is unset sets no limit.
struct Options {
  std::optional<std::uint64_t> count, begin, end;
  std::optional<std::string> after, before;
};

Options parse_options(std::span<char*> arguments) {
  Options options;
  for (; !arguments.empty(); arguments = arguments.subspan(2)) {
    const std::string_view name = arguments[0];
    if (arguments.size() < 2) throw Error("'{}' needs a value", name);
    const char* value = arguments[1];
    if (name == "-n") {
      options.count = text::parse_unsigned(value);
    } else if (name == "-b") {
      options.begin = text::parse_unsigned(value, UINT64_MAX / kMicroseconds) * kMicroseconds;
    } else if (name == "-e") {
      // Covers the whole second: 5 becomes 5999999. The limit is one second lower than for -b, so
      // that neither filling up the second nor the 1 added in go_to_last() overflows.
      options.end = text::parse_unsigned(value, UINT64_MAX / kMicroseconds - 1) * kMicroseconds + kMicroseconds - 1;
    } else if (name == "-f") {
      options.after = value;
    } else if (name == "-t") {
      options.before = value;
    } else {
      throw Error("unknown option '{}'", name);
    }
  }
  return options;
}

// The journal's functions return a negative errno on failure. Other results pass through, since
// callers need them to tell whether there was an entry or a match.
int check(int result) {
  if (result < 0) throw SystemError(-result);
  return result;
}

// Owns the journal handle, whose read position all methods share. cursor(), time() and field()
// read the entry at that position, so a step onto an entry must have succeeded first. A copy would
// close the handle twice.
class Journal {
 public:
  Journal() { check(sd_journal_open(&journal_, SD_JOURNAL_LOCAL_ONLY)); }
  Journal(const Journal&) = delete;
  ~Journal() { sd_journal_close(journal_); }

  void print(const Options& options) {
    std::uint64_t left = options.count.value_or(UINT64_MAX);
    // A count alone is taken from the end. After a cursor it is taken forwards, so printing starts
    // at the front and stops when none are left. A count of 0 prints nothing.
    bool found = left > 0 && (options.count && !options.after ? go_to_last(options) : go_to_first(options));
    std::string last;
    for (; found && left > 0 && !is_behind(options); --left, found = check(sd_journal_next(journal_)) > 0) {
      const std::string here = cursor();
      // An empty last marks the first round. A single entry therefore has its cursor both above
      // and below it, and without entries no cursor is printed.
      if (last.empty()) fmt::print("{}\n", here);
      print_entry();
      last = here;
    }
    if (!last.empty()) fmt::print("{}\n", last);
  }

 private:
  bool go_to_first(const Options& options) {
    if (options.after) {
      check(sd_journal_seek_cursor(journal_, options.after->c_str()));
      if (check(sd_journal_next(journal_)) == 0) return false;
      // If the cursor's own entry is gone, the position is already on another one, which must not
      // be skipped. Only an exact match is stepped over.
      return !is_at(*options.after) || check(sd_journal_next(journal_)) > 0;
    }
    check(options.begin ? sd_journal_seek_realtime_usec(journal_, *options.begin) : sd_journal_seek_head(journal_));
    return check(sd_journal_next(journal_)) > 0;
  }

  bool go_to_last(const Options& options) {
    if (options.before) {
      check(sd_journal_seek_cursor(journal_, options.before->c_str()));
    } else {
      check(options.end ? sd_journal_seek_realtime_usec(journal_, *options.end + 1) : sd_journal_seek_tail(journal_));
    }
    // With -t one step more is needed, for the cursor's own entry, which is_behind() then holds
    // back. For entries a b c d, -n 2 and -t d go back over d and c to b, and print b and c. If
    // there are fewer entries than asked for, the position is the earliest one.
    if (check(sd_journal_previous_skip(journal_, *options.count + (options.before ? 1 : 0))) == 0) return false;
    // The count may lead back beyond -b. Then printing starts at the first entry from that time
    // on, which gives fewer entries than the count.
    return !options.begin || time() >= *options.begin || go_to_first(options);
  }

  bool is_at(const std::string& cursor) { return check(sd_journal_test_cursor(journal_, cursor.c_str())) > 0; }

  bool is_behind(const Options& options) {
    return (options.end && time() > *options.end) || (options.before && is_at(*options.before));
  }

  std::string cursor() {
    char* text = nullptr;
    check(sd_journal_get_cursor(journal_, &text));
    // The library allocates the text with malloc; it is freed after the returned string has been
    // built.
    const std::unique_ptr<char, decltype(&free)> owned(text, free);
    return text;
  }

  std::uint64_t time() {
    std::uint64_t microseconds = 0;
    check(sd_journal_get_realtime_usec(journal_, &microseconds));
    return microseconds;
  }

  std::string_view field(const std::string& name) {
    const void* data = nullptr;
    std::size_t size = 0;
    if (sd_journal_get_data(journal_, name.c_str(), &data, &size) < 0) return {};
    // The data has the form NAME=value, so _PID=42 gives 42. The view points into the library's
    // memory and holds only until the next read or step: use it before asking for another field.
    return std::string_view(static_cast<const char*>(data), size).substr(name.size() + 1);
  }

  void print_entry() {
    std::string line = sys::strftime_local("%b %d %H:%M:%S ", static_cast<std::int64_t>(time() / kMicroseconds));
    line.append(field("_HOSTNAME")).append(" ").append(field("SYSLOG_IDENTIFIER"));
    if (const std::string_view pid = field("_PID"); !pid.empty()) line.append("[").append(pid).append("]");
    line.append(": ");
    // Further lines of a message are indented, which sets them apart from the next entry.
    for (const char c : field("MESSAGE")) c == '\n' ? line.append("\n    ") : line.append(1, c);
    fmt::print("{}\n", line);
  }

  sd_journal* journal_ = nullptr;
};

}  // namespace

int main(int argc, char** argv) {
  try {
    Journal().print(parse_options({argv + 1, static_cast<std::size_t>(argc - 1)}));
    return 0;
  } catch (const std::exception& error) {
    text::complain("{}", error.what());
    return 1;
  }
}
