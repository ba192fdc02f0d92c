// Counters in shared memory by which all processes of the system notice that a cached file was replaced.
#pragma once
#include <cstdint>
#include <filesystem>
#include <memory>

namespace zek_config {

class ConfigVersionCache {
 public:
  // Opens or creates the file in this directory, which must lie in memory.
  explicit ConfigVersionCache(const std::filesystem::path& directory);
  ConfigVersionCache(const ConfigVersionCache&) = delete;
  ~ConfigVersionCache();

  std::uint64_t remote_mapping_generation() const;
  std::uint64_t increase_remote_mapping_generation() const;  // returns the new value

 private:
  std::uint64_t* page_ = nullptr;
};

// The one of this process, or null where it can't be opened: then everything counts as changed, and the next call tries
// again.
const ConfigVersionCache* open_config_version_cache();

}  // namespace zek_config
