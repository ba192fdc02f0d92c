// Hashes of secrets by the name of their owner, as one JSON file.
#pragma once
#include "config/cached_file.hpp"
#include "config/config_file.hpp"
#include "identity/userid.hpp"

namespace access_control {

class SecretStore {
 public:
  using Hashes = std::map<std::string, std::string>;
  using Preset = sys::CreateOptions (*)();

  SecretStore(const char* path, const char* lock_path, Preset preset, Preset lock_preset, std::string_view unknown);

  void set(const std::string& owner, std::string_view secret);
  void remove(const std::string& owner);

  // Throws what is wrong. A secret that was right for the stored hash is known again without hashing it.
  void verify(const std::string& owner, std::string_view secret);

 private:
  const config::ConfigFile<Hashes> file_;
  const std::string_view unknown_;  // said of an owner without a secret
  config::CachedFile<Hashes> cache_;
  std::mutex mutex_;
  std::map<std::string, std::string> verified_;  // stored hash to a digest of hash and secret
};

// Secrets of API tokens. The API daemon verifies them itself.
SecretStore& token_secrets();

}  // namespace access_control
