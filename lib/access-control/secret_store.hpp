// Hashes of secrets by the name of their owner, as one JSON file.
#pragma once
#include "config/cached_file.hpp"
#include "config/change.hpp"
#include "identity/userid.hpp"

namespace access_control {

enum class SecretKind {
  kRandom,    // can't be guessed, so that the right one may be known again without hashing it
  kPassword,  // somebody's own: hashed each time, and hashed anew where the stored hash is of an older kind
};

// For the owner of a new token, who sees it once, and for the store.
struct NewSecret {
  std::string text, hash;
  static NewSecret generate();  // takes as long as a check, so it comes before anything is locked
};

class SecretStore {
 public:
  using Hashes = std::map<std::string, JsonValue>;  // whatever is no text is no hash
  using Preset = sys::CreateOptions (*)();

  SecretStore(SecretKind kind, const char* path, const char* lock_path, Preset preset, Preset lock_preset,
              std::string_view unknown);

  // A secret comes and goes together with its owner.
  void set(config::Change& change, const std::string& owner, const std::string& hash) const;
  void remove(config::Change& change, const std::string& owner) const;
  void remove_tokens_of(config::Change& change, const identity::Userid& user) const;

  // Throws what is wrong.
  void verify(const std::string& owner, std::string_view secret);

  // Whether this random secret was verified before and is still the stored one. That needs no hashing.
  bool remembers(const std::string& owner, std::string_view secret);

 private:
  std::shared_ptr<const Hashes> hashes();
  void remember(std::string_view secret, const std::string& hash);
  void renew_hash(const std::string& owner, std::string_view secret, const std::string& hash);

  const SecretKind kind_;
  const config::ConfigFile<Hashes> file_;
  const std::string_view unknown_;  // said of an owner without a secret
  config::CachedFile<Hashes> cache_;
  std::mutex mutex_;
  std::map<std::string, std::string> verified_;  // stored hash to a digest of hash and secret
};

// Secrets of API tokens. The API daemon verifies them itself.
SecretStore& token_secrets();

// Passwords of the users whom only this system knows, by their names without the realm.
SecretStore& passwords();

// Secrets of the tokens that installers present to get an answer.
SecretStore& answer_token_secrets();

}  // namespace access_control
