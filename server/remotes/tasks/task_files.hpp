// The files of the remote task cache: one task a line, as JSON, in most of them the newest first.
#pragma once
#include "schema/record.hpp"
#include "sys/compression.hpp"
#include "zek-api-types/remote_upid.hpp"

namespace server::remote_tasks {

struct TaskCacheItem {
  zek::RemoteUpid upid;
  std::int64_t starttime = 0;
  std::optional<std::string> status;    // how it ended
  std::optional<std::int64_t> endtime;  // none while it runs

  static const schema::RecordOf<TaskCacheItem> record;
};
using Tasks = std::vector<TaskCacheItem>;

// The order in all files but the journal. Tasks that started in the same second are told apart by their names.
bool is_newer(const TaskCacheItem& a, const TaskCacheItem& b);

// Sorts, and keeps one item of every task.
void sort_tasks(Tasks& tasks);

// A missing file is empty. What can't be read is logged, with `complaint` in front, and passed over.
class TaskReader {
 public:
  TaskReader(const std::filesystem::path& path, std::string_view complaint);
  std::optional<TaskCacheItem> next();

 private:
  std::optional<std::string_view> next_line();

  std::string_view complaint_;
  std::optional<sys::PieceReader> file_;
  std::string buffer_;
  std::size_t position_ = 0;
};

Tasks read_tasks(const std::filesystem::path& path, std::string_view complaint);

std::string to_line(const TaskCacheItem& task);

// Writes the new content of a file, which takes the place of the old one at the end. Remotes may invent tasks, so the
// oldest ones of a remote are left out where it has more than 32 MiB: 100,000 tasks, as in a busy week, have half of
// it.
class TaskWriter {
 public:
  TaskWriter(const std::filesystem::path& path, const sys::CreateOptions& options);
  void write(const TaskCacheItem& task);  // the newest first
  void replace();

 private:
  sys::TemporaryFile file_;
  sys::PieceWriter out_;
  std::map<std::string, std::size_t> sizes_;  // by remote
};

// Holds the tasks that started from `starttime` on, up to that of the next archive.
struct ArchiveFile {
  std::filesystem::path path;
  std::int64_t starttime;

  bool compressed() const { return path.extension() == ".zst"; }
};
std::filesystem::path archive_path(const std::filesystem::path& directory, std::int64_t starttime, bool compressed);
std::vector<ArchiveFile> list_archive_files(const std::filesystem::path& directory);  // the newest first

}  // namespace server::remote_tasks
