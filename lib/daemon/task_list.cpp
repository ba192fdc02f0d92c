/*
 * Keeps the lists of worker tasks: `active` for running ones, `archive` with its rotated
 * generations for ended ones, and `index`, which is merged into the archive and removed.
 * refresh_task_lists moves what settle() finds ended from the active list to the archive. The
 * iterator refreshes stale lists, then goes through the active one and, if asked, the archive. A
 * lock file guards them, taken shared for reading and exclusively for changes. A line holds a upid
 * alone, or a upid, a hexadecimal end time and a status.
 */
#include "daemon/task_list.hpp"

#include <algorithm>
#include <charconv>
#include <fcntl.h>
#include <sys/stat.h>
#include <tuple>

#include "daemon/command_socket.hpp"
#include "daemon/task_files.hpp"
#include "daemon/task_log.hpp"
#include "daemon/worker_task.hpp"
#include "logging/log.hpp"
#include "sys/process.hpp"
#include "sys/read.hpp"
#include "sys/rotation.hpp"
#include "sys/time.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace daemons {

namespace fs = std::filesystem;

namespace {

// Damaged lines, as a power failure leaves them, are left out.
std::vector<TaskListEntry> parse_list(const fs::path& path, std::string_view content) {
  constexpr std::size_t kShown = 80;
  std::vector<TaskListEntry> entries;
  // Collected so that a badly damaged file gives one warning, not one for every line. The views
  // point into `content`.
  std::vector<std::string_view> damaged;
  for (std::string_view line : text::split_lines(content)) {
    try {
      entries.push_back(parse_task_list_line(line));
    } catch (const std::exception&) {
      damaged.push_back(line);
    }
  }
  if (!damaged.empty())
    logging::warn("unable to parse worker status '{}' - one of {} damaged lines in {}",
                  text::on_one_line(text::to_utf8(damaged[0].substr(0, kShown))), damaged.size(),
                  text::quoted(path.native()));
  return entries;
}

std::vector<TaskListEntry> read_task_list_file(const fs::path& path) {
  try {
    // A list that doesn't exist yet counts as empty.
    return parse_list(path, sys::read_file_if_exists(path).value_or(""));
  } catch (const std::exception& error) {
    throw Error("unable to open task list {} - {}", text::quoted(path.native()), error.what());
  }
}

// What a power failure has cut off must not take the next line with it.
bool ends_within_line(const sys::Fd& file, off_t size) {
  // An empty file, or one whose last byte can't be read, counts as complete, and no newline is put
  // in front of the next entry.
  char last = '\n';
  return size > 0 && pread(file.get(), &last, 1, size - 1) == 1 && last != '\n';
}

std::string format_list(const std::vector<TaskListEntry>& entries) {
  std::string lines;
  for (const auto& entry : entries) lines += format_task_list_line(entry);
  return lines;
}

// Whether the task has ended; its entry then tells how.
bool settle(TaskListEntry& entry) {
  if (entry.state) return true;
  if (is_task_alive(entry.upid)) return false;
  try {
    entry.state = read_task_end_state(entry.upid);
  } catch (const std::exception&) {
    // Without a readable log the task still counts as ended, now and with an unknown result.
    // Otherwise its entry would stay in the active list for good.
    entry.state = {.kind = TaskState::kUnknown, .endtime = sys::epoch_i64()};
  }
  return true;
}

std::int64_t parse_endtime(std::string_view hexadecimal) {
  std::int64_t time;
  auto [end, error] = std::from_chars(hexadecimal.begin(), hexadecimal.end(), time, 16);
  // Refuses digits followed by something else, which from_chars alone would accept up to that
  // point.
  if (error != std::errc() || end != hexadecimal.end()) throw Error("invalid digit found in string");
  return time;
}

sys::LogRotate archive_set(bool compress) { return {.base = task_files().archive(), .compress = compress}; }

}  // namespace

// Splits at the first two spaces, so that the status may contain more of them. With U for a upid,
// `U 6553F100 OK` is a task that ended at 1700000000 with the status OK, `U` alone has no end
// state, and `U 6553F100` is an error.
TaskListEntry parse_task_list_line(std::string_view line) {
  if (!text::is_utf8(line)) throw Error("invalid UTF-8");
  auto upid_text = line.substr(0, line.find(' '));
  if (upid_text.size() == line.size()) return {identity::Upid::parse(line), std::string(line), {}};
  line.remove_prefix(upid_text.size() + 1);
  auto space = line.find(' ');
  if (space == line.npos) throw Error("wrong number of components");
  return {identity::Upid::parse(upid_text), std::string(upid_text),
          parse_task_end_status(parse_endtime(line.substr(0, space)), line.substr(space + 1))};
}

std::string format_task_list_line(const TaskListEntry& entry) {
  if (!entry.state) return entry.upid_text + '\n';
  return fmt::format("{} {:08X} {}\n", entry.upid_text, std::uint64_t(entry.state->endtime), entry.state->text());
}

// For a visible process the start time is compared as well, since its pid may be in use again.
// True then means just that the process runs, not that the task does, which is why
// query_worker_task_status goes on to ask it. A hidden process can't be looked up and is asked
// over its control socket.
bool is_task_alive(const identity::Upid& upid) {
  if (upid_is_own_process(upid)) return is_running_task(upid);
  if (!sys::is_hidden(upid.pid)) return sys::check_process_running(upid.pid, upid.pstart).has_value();
  try {
    return ask_control_socket(upid.pid, "worker-task-status", {{"upid", upid.to_string()}}) == true;
  } catch (const Error&) {
    return false;  // it is no process of ours, or a later one
  }
}

TaskState read_task_end_state(const identity::Upid& upid) {
  return read_end_state(upid_log_path(upid), upid.starttime);
}

void refresh_task_lists(const identity::Upid* started) {
  const auto& files = task_files();
  // Held from the first read to the last write: two processes that refresh at once would otherwise
  // overwrite each other's entries.
  auto lock = files.lock(sys::LockKind::kExclusive);
  std::vector<TaskListEntry> finished = read_task_list_file(files.index());  // an older file that ends here
  // Noted before ended tasks from the active list join `finished`, as it decides whether the index
  // is removed at the end.
  bool merge_index = !finished.empty();
  std::vector<TaskListEntry> active;
  for (auto& entry : read_task_list_file(files.active())) (settle(entry) ? finished : active).push_back(entry);
  if (started) active.push_back({*started, started->to_string(), {}});
  auto write_active = [&] {
    sys::replace_file_atomically(files.active(), format_list(active), files.list_options(), false);
  };
  if (finished.empty()) return write_active();

  // Entries with an end state come first, by end time, then those without one, by start time: ends
  // at 20 and 10 and a start at 5 without an end give 10, 20, 5. The last group can come from the
  // index alone.
  std::ranges::sort(finished, {}, [](const TaskListEntry& entry) {
    return std::tuple(!entry.state, entry.state ? entry.state->endtime : entry.upid.starttime);
  });
  // Into the archive first: on a full disk a task must not vanish from both.
  auto archive = sys::open_or_create_file(files.archive(), files.list_options());
  // The seek makes the write append, and the old size is what the archive is cut back to on
  // failure.
  auto size = lseek(archive.get(), 0, SEEK_END);
  // If either write fails, the ended tasks are still in the old active list. Left in the archive
  // too, they would be appended a second time by the next refresh.
  try {
    sys::write_all(archive.get(), (ends_within_line(archive, size) ? "\n" : "") + format_list(finished));
    write_active();
  } catch (...) {
    if (ftruncate(archive.get(), size) < 0) logging::warn("unable to cut back the task archive");
    throw;
  }
  // Comes last: until both lists are written, the index is still needed for its entries.
  if (merge_index) unlink(files.index().c_str());
}

TaskListIterator::TaskListIterator(bool active_only) {
  const auto& files = task_files();
  auto read = [&] {
    lock_ = files.lock(sys::LockKind::kShared);
    pending_ = read_task_list_file(files.active());
  };
  read();
  bool stale =
      std::ranges::any_of(pending_, [](const auto& entry) { return entry.state || !is_task_alive(entry.upid); });
  if (stale || fs::is_regular_file(files.index())) {
    // Given up because refresh_task_lists() takes the same lock exclusively. Others may change the
    // lists in between, so they are read again afterwards.
    lock_.reset();
    try {
      refresh_task_lists();
    } catch (const Error& error) {  // a full disk keeps nobody from reading
      logging::warn("unable to update the task lists - {}", error.message());
    }
    read();
    // Settles in memory what a failed refresh has left in the file and what has ended since.
    std::ranges::for_each(pending_, settle);
  }
  if (active_only) {
    std::erase_if(pending_, [](const auto& entry) { return entry.state.has_value(); });
    // Everything needed is in memory here. With the archive the shared lock stays until next()
    // runs out, as a rotation meanwhile would rename the files still to be read.
    lock_.reset();
  } else {
    generations_ = sys::rotated_file_names(archive_set(true));
    // next() takes names from the back, so this makes the first one come out first.
    std::ranges::reverse(generations_);
  }
}

std::optional<TaskListEntry> TaskListIterator::next() {
  // A loop, since a generation may hold no readable entry. Entries are taken from the back, so
  // that of those appended to an archive the latest comes first.
  while (pending_.empty()) {
    if (generations_.empty()) {
      lock_.reset();
      return {};
    }
    auto path = std::move(generations_.back());
    generations_.pop_back();
    try {
      pending_ = parse_list(path, sys::read_rotated_file(path));
    } catch (const std::exception& error) {
      logging::error("unable to read task archive {} - {}", text::quoted(path.native()), error.what());
      // Ends the iteration, so that the older generations don't follow after an unnoticed gap.
      generations_.clear();
    }
  }
  auto entry = std::move(pending_.back());
  pending_.pop_back();
  return entry;
}

bool rotate_task_log_archive(std::uint64_t max_size, bool compress, std::optional<std::size_t> max_files,
                             const sys::CreateOptions& options) {
  const auto& files = task_files();
  auto lock = files.lock(sys::LockKind::kExclusive);
  auto set = archive_set(compress);
  set.max_files = max_files;
  set.options = options;
  if (!sys::rotate_log_files(set, max_size)) return false;
  // Without it the older generations would count as missing until the next task has ended.
  sys::open_or_create_file(files.archive(), files.list_options());
  return true;
}

static void remove_logs_before(std::int64_t cutoff, const std::string& name) {
  std::error_code error;
  fs::directory_iterator entries(task_files().directory / name, error);
  // A folder that doesn't exist gives no warning. With any error set, the loop below doesn't
  // start.
  if (error && error != std::errc::no_such_file_or_directory)
    logging::warn("could not check task logs in '{}': {}", name, text::system_error(error.value()));
  for (; !error && entries != fs::directory_iterator(); entries.increment(error)) {
    const fs::path& path = entries->path();
    struct stat status;
    // lstat judges a symbolic link by its own time, not by that of its target.
    if (lstat(path.c_str(), &status) < 0) {
      logging::warn("error getting mtime for '{}': {}", text::quoted(path.native()), text::system_error(errno));
    } else if (status.st_mtime < cutoff && unlink(path.c_str()) < 0 && errno != ENOENT) {
      logging::warn("could not remove file '{}': {}", text::quoted(path.native()), text::system_error(errno));
    }
  }
}

void cleanup_old_task_logs(bool compressed) {
  auto lock = task_files().lock(sys::LockKind::kExclusive);
  // Where the clock was wrong for a while, the task that ended first isn't the first one in the lists.
  const std::int64_t now = sys::epoch_i64();
  // Finds the earliest end in the archive: ends at 500, 300 and 700 give 300, so that a log last
  // written at 299 goes and one from 300 stays. The search starts from `now`, which leaves out end
  // times in the future. A generation that can't be read throws before anything is removed.
  std::optional<std::int64_t> first_end;
  for (const fs::path& generation : sys::rotated_file_names(archive_set(compressed)))
    for (const auto& entry : parse_list(generation, sys::read_rotated_file(generation)))
      if (entry.state && entry.state->endtime <= first_end.value_or(now)) first_end = entry.state->endtime;
  // Without an ended task there is no limit to go by, and the logs stay.
  if (!first_end) return;
  for (int i = 0; i < 256; ++i) remove_logs_before(*first_end, fmt::format("{:02X}", i));
}

}  // namespace daemons
