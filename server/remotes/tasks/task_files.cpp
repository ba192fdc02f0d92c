/*
 * Reads and writes tasks as lines of JSON, puts them in order, and finds archives by their file
 * names. TaskReader joins the pieces of a file, cuts them into lines and parses one line for each
 * item, so a long file needn't be in memory as a whole. TaskWriter goes the other way, into a
 * temporary file that takes the real path in replace. Its limit for each remote relies on the
 * order that sort_tasks makes.
 */
#include "server/remotes/tasks/task_files.hpp"

#include <algorithm>

#include "logging/log.hpp"
#include "text/number.hpp"
#include "text/system_error.hpp"

using namespace schema;

namespace fs = std::filesystem;

namespace server::remote_tasks {

static constexpr Fields kTaskCacheItem{field<&TaskCacheItem::upid>(), field<&TaskCacheItem::starttime>(),
                                       field<&TaskCacheItem::status>(), field<&TaskCacheItem::endtime>()};
constinit const RecordOf<TaskCacheItem> TaskCacheItem::record{kTaskCacheItem};

bool is_newer(const TaskCacheItem& a, const TaskCacheItem& b) {
  if (a.starttime != b.starttime) return a.starttime > b.starttime;
  // Ties need a fixed order: if A, B and A of one second counted as equal, the two A could stay
  // apart, and unique in sort_tasks compares neighbours only.
  return a.upid != b.upid && a.upid.to_string() < b.upid.to_string();
}

void sort_tasks(Tasks& tasks) {
  std::ranges::sort(tasks, is_newer);
  const auto same = [](const TaskCacheItem& a, const TaskCacheItem& b) {
    return a.starttime == b.starttime && a.upid == b.upid;
  };
  const auto rest = std::ranges::unique(tasks, same);
  tasks.erase(rest.begin(), rest.end());
}

TaskReader::TaskReader(const fs::path& path, std::string_view complaint) : complaint_(complaint) {
  try {
    file_.emplace(path);
  } catch (const SystemError& error) {
    // Without file_ the reader behaves as at the end of a file, so next gives nothing at once.
    if (error.code != ENOENT) throw with_context(fmt::format("unable to open {}", path.native()));
  }
}

std::optional<TaskCacheItem> TaskReader::next() {
  while (const auto line = next_line()) {
    try {
      return schema::read_json<TaskCacheItem>(*line);
    } catch (const Error& error) {
      logging::error("{}: {}", complaint_, chain(error));
    }
  }
  return std::nullopt;
}

// The view points into buffer_ and holds until the next call, which may erase or move that text.
// So next parses a line before it asks for another.
std::optional<std::string_view> TaskReader::next_line() {
  std::size_t searched = position_;
  while (true) {
    const std::size_t end = buffer_.find('\n', searched);
    if (end != buffer_.npos) {
      const std::string_view line(buffer_.data() + position_, end - position_);
      position_ = end + 1;
      return line;
    }
    // No line end is left, so what was handed out goes and the search resumes behind the rest.
    // With "a\nb" the first call gives "a" and sets position_ to 2; the second keeps "b" and
    // searches from 1.
    buffer_.erase(0, position_);
    position_ = 0;
    searched = buffer_.size();
    std::string_view piece;
    try {
      if (file_) piece = file_->read();
    } catch (const Error& error) {  // it would fail again
      logging::error("{}: {}", complaint_, chain(error));
    }
    if (piece.empty()) {
      // The end and a failed read are handled alike: a last line without its line end gets one and
      // is still handed out. The call after that finds buffer_ empty and stops.
      file_.reset();
      if (buffer_.empty()) return std::nullopt;
      piece = "\n";
    }
    buffer_ += piece;
  }
}

Tasks read_tasks(const fs::path& path, std::string_view complaint) {
  Tasks tasks;
  TaskReader reader(path, complaint);
  while (auto task = reader.next()) tasks.push_back(std::move(*task));
  return tasks;
}

std::string to_line(const TaskCacheItem& task) {
  return schema::write_json(task, json::Writer::Order::declared) + '\n';
}

TaskWriter::TaskWriter(const fs::path& path, const sys::CreateOptions& options)
    : file_(path, options), out_(file_.fd(), path.extension() == ".zst") {}

void TaskWriter::write(const TaskCacheItem& task) {
  constexpr std::size_t kMost = 32 << 20;
  const std::string line = to_line(task);
  std::size_t& size = sizes_[task.upid.remote];
  // Lines that are left out count too, so a remote that is once over the limit stays over it, and
  // a shorter, older task can't slip in. The warning comes once, at the line that crosses
  // 33,554,432 bytes, counted before compression.
  const bool had_room = size <= kMost;
  size += line.size();
  if (size <= kMost)
    out_.write(line);
  else if (had_room)
    logging::warn("remote {} has more tasks than any has: the oldest are forgotten", task.upid.remote);
}

void TaskWriter::replace() {
  // What the writer still holds must be in the temporary file before that takes the place of the
  // old one.
  out_.finish();
  file_.write({}, true);
  file_.replace();
}

fs::path archive_path(const fs::path& directory, std::int64_t starttime, bool compressed) {
  return directory / fmt::format("archive.{}{}", starttime, compressed ? ".zst" : "");
}

std::vector<ArchiveFile> list_archive_files(const fs::path& directory) {
  constexpr std::string_view kPrefix = "archive.", kCompressed = ".zst";
  std::vector<ArchiveFile> files;
  for (const auto& entry : fs::directory_iterator(directory)) {
    const std::string name = entry.path().filename();
    if (!name.starts_with(kPrefix)) continue;
    std::string_view number = std::string_view(name).substr(kPrefix.size());
    if (number.ends_with(kCompressed)) number.remove_suffix(kCompressed.size());
    // Names such as "archive.x" give no number and are passed over.
    if (const auto start = text::to_integer(number)) files.push_back({entry.path(), *start});
  }
  // Both forms of an archive exist when its compression was cut short; the plain one then has everything.
  std::ranges::sort(files, [](const ArchiveFile& a, const ArchiveFile& b) {
    // false sorts before true, so the plain twin comes first, and unique keeps the first of each
    // starttime.
    return a.starttime != b.starttime ? a.starttime > b.starttime : a.compressed() < b.compressed();
  });
  const auto twins = std::ranges::unique(files, {}, &ArchiveFile::starttime);
  files.erase(twins.begin(), twins.end());
  return files;
}

}  // namespace server::remote_tasks
