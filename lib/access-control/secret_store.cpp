/*
 * Checks secrets against stored hashes, and edits those hashes as part of a caller's change. For a
 * random secret verify() first looks for the digest of an earlier success; otherwise the secret is
 * hashed, and a success is either remembered or, for a password, may lead to a newer hash. The
 * hashes come through cache_, while verified_ is shared between callers under mutex_. The
 * accessors at the end each build their store on first use, with its paths, modes and error text.
 */
#include "access-control/secret_store.hpp"

#include "logging/log.hpp"
#include "schema/record.hpp"
#include "sys/digest.hpp"
#include "sys/password.hpp"
#include "sys/random.hpp"

namespace access_control {
namespace {

using Hashes = SecretStore::Hashes;

Hashes parse(std::string_view path, std::string_view text) {
  // An empty file or a bare JSON null is a store without owners, not a parse error.
  if (text.empty() || text == "null") return {};
  return schema::read_secret_json<Hashes>(path, text);
}

std::string write(std::string_view, const Hashes& hashes) { return schema::write_json(hashes); }
std::string write_indented(std::string_view, const Hashes& hashes) { return json::to_indented_text(hashes); }

// Null for an owner without a secret.
const std::string* find_hash(const Hashes& hashes, const std::string& owner) {
  // A value that is no JSON string gives null too, so verify() treats its owner like one without a
  // secret.
  const auto stored = hashes.find(owner);
  return stored == hashes.end() ? nullptr : stored->second.get_ptr<const std::string*>();
}

// Bound to this process's own random bytes, so that it is of no use elsewhere.
std::string digest_of(std::string_view secret, std::string_view hash) {
  // Made once, at the first digest. The stored hash goes into the digest as well, so a digest made
  // for one hash can't match another.
  static const std::string salt = sys::random_bytes(32);
  return sys::sha256(fmt::format("{}{}\n{}", salt, hash, secret));
}

}  // namespace

// The kind decides the layout on disk, compact for random secrets and indented for passwords;
// parse() reads both.
SecretStore::SecretStore(SecretKind kind, const char* path, const char* lock_path, Preset preset, Preset lock_preset,
                         std::string_view unknown)
    : kind_(kind),
      file_{path, lock_path, {parse, kind == SecretKind::kRandom ? write : write_indented}, preset, lock_preset},
      unknown_(unknown) {}

NewSecret NewSecret::generate() {
  std::string text = sys::random_uuid(), hash = sys::hash_password_yescrypt(text);
  return {std::move(text), std::move(hash)};
}

void SecretStore::set(config::Change& change, const std::string& owner, const std::string& hash) const {
  change.edit(file_).insert_or_assign(owner, hash);
}

void SecretStore::remove(config::Change& change, const std::string& owner) const { change.edit(file_).erase(owner); }

void SecretStore::remove_tokens_of(config::Change& change, const identity::Userid& user) const {
  // The "!" ends the user's name: for "joe@pam" it takes "joe@pam!ci" but leaves "joe@pam2!ci"
  // alone.
  std::erase_if(change.edit(file_), [&](const auto& each) { return each.first.starts_with(user.to_string() + "!"); });
}

void SecretStore::verify(const std::string& owner, std::string_view secret) {
  if (kind_ == SecretKind::kRandom && remembers(owner, secret)) return;
  // Has to live as long as `hash`, which points into this map; the cache may take up a newer file
  // meanwhile.
  const auto known = hashes();
  const std::string* hash = find_hash(*known, owner);
  if (!hash) {
    sys::hash_password_yescrypt(secret);  // takes as long as for those who have one
    throw Error("{}", unknown_);
  }
  // A mismatch has to leave by exception, as the lines below take the secret for verified: they
  // remember it or hash it anew.
  sys::verify_crypt_password(secret, *hash);
  if (kind_ == SecretKind::kRandom)
    remember(secret, *hash);
  else if (!hash->starts_with("$y$"))
    renew_hash(owner, secret, *hash);
}

bool SecretStore::remembers(const std::string& owner, std::string_view secret) {
  const auto known = hashes();
  const std::string* hash = find_hash(*known, owner);
  if (!hash) return false;
  const std::string digest = digest_of(secret, *hash);
  std::lock_guard lock(mutex_);
  // Looked up by the stored hash, not by the owner: once an owner has a new hash, the entry of the
  // old one is no longer found.
  const auto verified = verified_.find(*hash);
  return verified != verified_.end() && sys::equal_secrets(verified->second, digest);
}

void SecretStore::remember(std::string_view secret, const std::string& hash) {
  std::string digest = digest_of(secret, hash);
  std::lock_guard lock(mutex_);
  // Entries of replaced hashes aren't removed one by one, so all go once there are more than
  // 10'000. That costs one full check for each secret that comes again.
  if (verified_.size() > 10'000) verified_.clear();
  verified_.insert_or_assign(hash, std::move(digest));
}

std::shared_ptr<const Hashes> SecretStore::hashes() {
  return cache_.get(file_.path, [&] { return file_.read().value; });
}

// A password that was changed meanwhile stays as it is.
void SecretStore::renew_hash(const std::string& owner, std::string_view secret, const std::string& hash) {
  // The password was already accepted by verify(), so a failure to store the new hash is logged
  // and doesn't spoil the login.
  try {
    std::string fresh = sys::hash_password_yescrypt(secret);
    file_.edit({}, [&](Hashes& hashes) {
      auto stored = hashes.find(owner);
      if (stored != hashes.end() && stored->second == hash) stored->second = std::move(fresh);
    });
  } catch (const std::exception&) {
    logging::warn("could not upgrade a users password! - {}", chain(std::current_exception()));
  }
}

SecretStore& token_secrets() {
  static SecretStore store(SecretKind::kRandom, "/etc/quorvex-fleet-console/access/token.shadow",
                           "/etc/quorvex-fleet-console/access/token.shadow.lock", sys::get_api_create_options,
                           sys::get_api_rw_create_options, "invalid API token");
  return store;
}

SecretStore& passwords() {
  static SecretStore store(SecretKind::kPassword, "/etc/quorvex-fleet-console/access/shadow.json",
                           "/etc/quorvex-fleet-console/access/shadow.json.lock", sys::get_priv_create_options,
                           sys::get_priv_create_options, "no password set");
  return store;
}

SecretStore& answer_token_secrets() {
  static SecretStore store(SecretKind::kRandom, "/etc/quorvex-fleet-console/autoinst/tokens.shadow",
                           "/etc/quorvex-fleet-console/autoinst/.tokens.shadow.lock", sys::get_api_create_options,
                           sys::get_api_rw_create_options, "invalid access secret");
  return store;
}

}  // namespace access_control
