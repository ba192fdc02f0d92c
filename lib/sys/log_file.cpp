#include "sys/log_file.hpp"

#include <fcntl.h>

#include "sys/time.hpp"
#include "text/error.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"

namespace sys {

LogFileWriter::LogFileWriter(std::filesystem::path path, CreateOptions options, bool timed)
    : path_(std::move(path)), options_(options), timed_(timed), file_(open_or_create_file(path_, options_)) {}

void LogFileWriter::write_line(std::string_view text) {
  std::string line = text::on_one_line(text);
  if (timed_) line.insert(0, epoch_to_rfc3339(epoch_i64()) + ": ");
  line += '\n';
  try {
    write_all(file_.get(), line);
  } catch (const Error&) {
    // a full disk must not end requests
  }
}

void LogFileWriter::reopen() {
  const Fd fresh = open_or_create_file(path_, options_);
  // Takes the place of the old file in one step, so those who write need no lock.
  if (dup3(fresh.get(), file_.get(), O_CLOEXEC) < 0) throw Error("dup3 failed: {}", text::named_system_error(errno));
}

void SharedLogFile::write_line(const std::string& party, std::string_view text) {
  if (limit_.admits(party)) file_.write_line(text);
}

void SharedLogFile::begin_minute() {
  for (const std::string& line : limit_.begin_minute()) file_.write_line(line);
}

void SharedLogFile::reopen() {
  begin_minute();  // the number belongs to the lines that it stands for
  file_.reopen();
}

}  // namespace sys
