// A log file that several processes append to, line by line.
#pragma once
#include "logging/line_limit.hpp"
#include "sys/file.hpp"

namespace sys {

class LogFileWriter {
 public:
  // With `timed`, each line begins with the current time.
  LogFileWriter(std::filesystem::path path, CreateOptions options, bool timed);

  // One write for each line, so that lines never mix. Control characters are escaped: a line stays one line.
  void write_line(std::string_view text);

  // After a rotation. On an error the old file stays in use.
  void reopen();

 private:
  const std::filesystem::path path_;
  const CreateOptions options_;
  const bool timed_;
  Fd file_;
};

// One in which nobody drowns out the others.
class SharedLogFile {
 public:
  SharedLogFile(std::filesystem::path path, CreateOptions options, bool timed)
      : file_(std::move(path), options, timed) {}
  ~SharedLogFile() { begin_minute(); }

  void write_line(const std::string& party, std::string_view text);
  void begin_minute();
  void reopen();

 private:
  LogFileWriter file_;
  logging::LineLimit limit_;
};

}  // namespace sys
