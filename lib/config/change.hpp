// What lies in several files, such as a secret beside its settings, changes in all of them or in none:
//
//   config::Change change;
//   change.edit(user_config, digest).insert(id, token);
//   change.edit(secrets)[id] = hash;
//   change.commit();
//
// All this blocks.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "config/config_file.hpp"

namespace config {

class Change {
 public:
  // The value of the file, to be changed; the same one each time. The file stays locked from here on. Throws if it has
  // another digest than its editor saw.
  template <class T>
  T& edit(const ConfigFile<T>& file, const std::optional<std::string>& digest = {}) {
    for (const File& known : files_)
      if (std::string_view(known.path) == file.path) return *static_cast<T*>(known.value.get());
    if (!locks_.contains(file.lock_path)) locks_.emplace(file.lock_path, file.lock());
    std::string before = file.read_text();
    check_digest(digest, sys::sha256_hex(before));
    const auto value = std::make_shared<T>(file.codec.parse(file.path, before));
    const auto write = [=](const std::string& old) -> std::optional<sys::TemporaryFile> {
      if (file.codec.write(file.path, *value) == old) return std::nullopt;
      return file.prepare(*value);
    };
    files_.push_back({file.path, file.preset(), std::move(before), value, write});
    return *value;
  }

  // Throws what commit() would. To be asked before something is done elsewhere that can't be undone.
  void check() const { write(); }

  // Writes all new texts beside the old ones before the first takes its place. That of the file that was edited first
  // comes last: it decides, whenever this process dies.
  void commit();

 private:
  struct File {
    const char* path;
    sys::CreateOptions options;
    std::string before;
    std::shared_ptr<void> value;
    // Nothing where it stays as it is.
    std::function<std::optional<sys::TemporaryFile>(const std::string& before)> write;

    void restore() const;
  };
  using Written = std::vector<std::pair<const File*, sys::TemporaryFile>>;
  Written write() const;

  std::map<std::string_view, sys::FileLockGuard> locks_;
  std::vector<File> files_;
};

}  // namespace config
