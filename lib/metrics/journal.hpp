// The journal: every value as a line of text, kept until the files of all series hold it.
#pragma once
#include <filesystem>
#include <functional>
#include <vector>

#include "metrics/database.hpp"
#include "sys/file.hpp"

namespace metrics {

struct JournalLine {
  double time, value;
  DataSourceType type;
  std::string_view path;  // of the series

  // 1700000000:12.5:0:nodes/localhost/cpu-current
  std::string to_string() const;
  static JournalLine parse(std::string_view line);
};

// Of one process at a time.
class Journal {
 public:
  Journal(const std::filesystem::path& directory, const sys::CreateOptions& options);

  // What of a line could be written before the disk was full does not stay.
  void append(std::string_view line);

  // The lines go on in a new file; the old one is renamed after the time. Where that fails, they go on in the old one.
  void rotate(std::int64_t now);
  static std::vector<std::filesystem::path> rotated(const std::filesystem::path& directory);  // the oldest first

  // What was written to the journals of this directory so far survives a power failure.
  static void sync(const std::filesystem::path& directory);

  // Calls `read` for each line of a journal, without its end. One that has no end was cut off and doesn't count.
  static void replay(const std::filesystem::path& journal, const std::function<void(std::string_view line)>& read);

  const std::filesystem::path& path() const { return path_; }

 private:
  std::filesystem::path path_;
  sys::CreateOptions options_;
  sys::Fd file_;
  off_t size_ = 0;
};

}  // namespace metrics
