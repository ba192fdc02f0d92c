// A log file that several processes append to, line by line.
#pragma once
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

}  // namespace sys
