// Software-defined networks of hypervisor clusters. Whoever changes them holds a lock, named by its token.
#pragma once
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

struct UnlockSdnConfig {
  std::optional<bool> force;
  std::optional<std::string> lock_token;

  static const schema::RecordOf<UnlockSdnConfig> record;
};

struct ReloadSdn {
  std::optional<std::string> lock_token;
  std::optional<bool> release_lock;

  static const schema::RecordOf<ReloadSdn> record;
};

}  // namespace vxq
