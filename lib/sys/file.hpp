// Files are written whole and replaced at once, with a mode and owner of their own: readers see the old content or the
// new one, and a crash leaves one of them.
#pragma once
#include <filesystem>
#include <string_view>

#include "sys/fd.hpp"
#include "sys/guarded_path.hpp"
#include "sys/users.hpp"

namespace sys {

void write_all(int fd, std::string_view data);

// Sets the mode always, and the owner where one is given. The path serves messages only.
void apply_create_options(const CreateOptions& options, int fd, const std::filesystem::path& path);

// A new file beside `target`, under a name of its own until replace() or create() puts it there; dropped otherwise.
// Several files that belong together are all written first and then put in place.
class TemporaryFile {
 public:
  TemporaryFile(std::filesystem::path target, const CreateOptions& options);
  TemporaryFile(TemporaryFile&& other) noexcept;
  ~TemporaryFile();

  int fd() const { return fd_.get(); }
  std::filesystem::path path() const { return target_.parent_path() / path_.filename(); }

  void write(std::string_view data, bool sync);
  void replace();         // the target becomes this file
  Fd create(int* error);  // the same, unless the target exists: then there is no Fd but an error number

 private:
  std::filesystem::path target_;
  GuardedPath guarded_;
  std::filesystem::path path_;  // as the guarded one
  Fd fd_;                       // locked for as long as somebody writes the file
};

// Whether a file of this name counts as a temporary one: "default.tmp_a1b2c3".
bool is_temporary_name(const std::filesystem::path& name);

// Removes the temporary files of writers that were killed, here and in the directories below.
void remove_abandoned_files(const std::filesystem::path& directory);

void replace_file_atomically(const std::filesystem::path& path, std::string_view data, const CreateOptions& options,
                             bool sync);
// Configuration of the API daemon: its text is on the disk before it takes the place of the old one.
void write_config_file(const std::filesystem::path& path, std::string_view data);

// Returns 0 or an error number. The source disappears in any case where the file system knows no such rename.
int rename_no_replace(const std::filesystem::path& from, const std::filesystem::path& to);

// Opens for appending. A missing file is created by exactly one of all who try, complete with mode and owner.
Fd open_or_create_file(const std::filesystem::path& path, const CreateOptions& options);

}  // namespace sys
