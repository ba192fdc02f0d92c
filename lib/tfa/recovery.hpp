// Recovery keys: each logs a user in once who has none of his other factors at hand.
#pragma once
#include "schema/record.hpp"

namespace tfa {

struct Recovery {
  std::string secret;                               // that the hashes are keyed with
  std::vector<std::optional<std::string>> entries;  // hashes; a key that was used has none
  std::int64_t created;

  static constexpr auto fields() {
    return schema::Fields{schema::field<&Recovery::secret>(), schema::field<&Recovery::entries>(),
                          schema::field<&Recovery::created>()};
  }

  bool use(std::string_view key);             // whether it was good, which it won't be again
  std::vector<std::uint64_t> unused() const;  // positions
};

struct NewRecovery {
  Recovery stored;
  std::vector<std::string> keys;  // shown once
};
NewRecovery generate_recovery();

}  // namespace tfa
