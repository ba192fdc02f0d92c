#include "sys/read.hpp"

#include <fcntl.h>

#include "sys/fd.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

std::string read_until(const std::string& path, char last) {
  Fd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw SystemError();

  std::string content;
  char buffer[8192];
  while (true) {
    ssize_t size = read(file.get(), buffer, sizeof(buffer));
    if (size < 0 && errno == EINTR) continue;
    if (size < 0) throw SystemError();
    if (size == 0) return content;
    std::string_view piece(buffer, size);
    std::size_t end = last ? piece.find(last) : piece.npos;
    content += piece.substr(0, end == piece.npos ? end : end + 1);
    if (end != piece.npos) return content;
  }
}

}  // namespace

std::string read_file(const std::string& path) { return read_until(path, '\0'); }

std::string read_first_line(const std::string& path) {
  std::string line = read_until(path, '\n');
  if (!text::is_utf8(line)) throw Error("stream did not contain valid UTF-8");
  return line;
}

}  // namespace sys
