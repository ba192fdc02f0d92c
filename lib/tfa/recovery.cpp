/*
 * Makes recovery keys and checks them. The stored part has only HMACs under a random secret; use()
 * hashes the given key the same way and empties the entry that matches, so the positions of the
 * others stay.
 */
#include "tfa/recovery.hpp"

#include "keys/key.hpp"
#include "sys/password.hpp"
#include "sys/random.hpp"
#include "sys/time.hpp"
#include "text/base64.hpp"

namespace tfa {

static std::string hash_key(std::string_view secret, std::string_view key) {
  return text::to_hex(keys::Key::hmac(secret).sign(key));
}

bool Recovery::use(std::string_view key) {
  const std::string hash = hash_key(secret, key);
  for (auto& entry : entries) {
    if (!entry || !sys::equal_secrets(*entry, hash)) continue;
    entry.reset();
    return true;
  }
  return false;
}

std::vector<std::uint64_t> Recovery::unused() const {
  std::vector<std::uint64_t> positions;
  for (std::size_t i = 0; i < entries.size(); ++i)
    if (entries[i]) positions.push_back(i);
  return positions;
}

NewRecovery generate_recovery() {
  NewRecovery made{{.secret = text::to_hex(sys::random_bytes(8)), .created = sys::epoch_i64()}, {}};
  for (int i = 0; i < 10; ++i) {
    std::string key = text::to_hex(sys::random_bytes(8));
    // From the back, so that the earlier positions still hold: 16 hex digits become four groups of
    // four. The dashes are hashed too, so a key must be given with them.
    for (std::size_t dash : {12, 8, 4}) key.insert(dash, "-");
    made.stored.entries.push_back(hash_key(made.stored.secret, key));
    made.keys.push_back(std::move(key));
  }
  return made;
}

}  // namespace tfa
