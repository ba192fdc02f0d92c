/*
 * Reads files to their end, or up to a first line feed, through one loop that doesn't rely on the
 * size a file claims. The public functions differ in how they report errors and in whose files
 * they accept. For files that only root may write, the directory and the file are opened and
 * checked for their owner before the first read.
 */
#include "sys/read.hpp"

#include <fcntl.h>
#include <sys/stat.h>

#include "sys/blocking.hpp"
#include "sys/guarded_path.hpp"
#include "text/quote.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace sys {
namespace {

// Asks the open descriptor and not the path, so the file that is checked is the one that is read.
void require_root_as_owner(const Fd& file, const std::filesystem::path& path) {
  struct stat status;
  if (!file || fstat(file.get(), &status) != 0) throw SystemError();
  if (status.st_uid != 0) throw Error("{} must belong to root", text::quoted(path.native()));
}

Fd open_file_of_root(const std::filesystem::path& path) {
  const GuardedPath parent(path.parent_path());
  const Fd directory(open(parent.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC | parent.no_links()));
  require_root_as_owner(directory, path.parent_path());
  // Opened relative to the checked directory, so that another one moved to its path meanwhile
  // isn't used.
  Fd file(openat(directory.get(), path.filename().c_str(), O_RDONLY | O_CLOEXEC));
  require_root_as_owner(file, path);
  return file;
}

// Returns the text up to and including `last`, or up to the end of the file if `last` is '\0' or
// doesn't occur.
std::string read_until(const std::string& path, char last, Writer writer = Writer::kAnybody) {
  if (!path.starts_with("/proc/")) about_to_block("reading", path);  // the kernel answers from its memory
  Fd file = writer == Writer::kRoot ? open_file_of_root(path) : open_guarded(path, O_RDONLY | O_CLOEXEC);
  if (!file) throw SystemError();

  struct stat known{};
  fstat(file.get(), &known);
  std::string content;
  // The end is found by one more byte of room. Files of the kernel claim to be empty.
  content.reserve(std::max<std::size_t>(static_cast<std::size_t>(known.st_size) + 1, 4096));
  while (true) {
    ssize_t size = 0;
    const std::size_t before = content.size();
    // Fills the capacity first. Once it is full, the text doubles: 4096 bytes get room for 4096
    // more.
    const std::size_t room = content.capacity() > before ? content.capacity() - before : before;
    content.resize_and_overwrite(before + room, [&](char* text, std::size_t) {
      size = read(file.get(), text + before, room);
      // A failed read gives -1, which must not cut off what is there already.
      return before + static_cast<std::size_t>(std::max<ssize_t>(size, 0));
    });
    // After EINTR nothing was added, and the loop reads again.
    if (size < 0 && errno != EINTR) throw SystemError();
    if (size == 0) return content;
    // Earlier pieces were searched in their own rounds.
    const std::size_t end = last ? content.find(last, before) : content.npos;
    if (end != content.npos) return content.substr(0, end + 1);
  }
}

}  // namespace

std::string read_file(const std::string& path, Writer writer) { return read_until(path, '\0', writer); }

std::string read_named_file(const std::string& path) {
  try {
    return read_file(path);
  } catch (const Error& error) {
    throw Error("unable to read {} - {}", text::quoted(path), error.message());
  }
}

std::optional<std::string> read_file_if_exists(const std::string& path, Writer writer) {
  try {
    return read_file(path, writer);
  } catch (const SystemError& error) {
    // Other failures, such as a lack of rights, must not look like a missing file.
    if (error.code == ENOENT) return std::nullopt;
    throw;
  }
}

std::string read_first_line(const std::string& path) {
  std::string line = read_until(path, '\n');
  if (!text::is_utf8(line)) throw Error("stream did not contain valid UTF-8");
  return line;
}

}  // namespace sys
