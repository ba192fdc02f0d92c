/*
 * Manages the remotes and their secrets in two files. An edit goes to remotes.cfg first, with any
 * new token in plain place, and move_secrets() then carries the token to the shadow file and
 * leaves the marker behind. remote_token() understands both states, so it finds the secret before
 * and after the move.
 */
#include "zek-config/remotes.hpp"

#include "config/cached_file.hpp"
#include "config/change.hpp"
#include "logging/log.hpp"

namespace zek_config {
namespace {

constexpr auto kRemotes = section_config::section_config<Remote>({{"vxq", "id", "type"}, {"dqz", "id", "type"}});
constexpr auto kShadows = section_config::section_config<RemoteShadow>({{"vxq", "id", "type"}, {"dqz", "id", "type"}});

// Both files share one lock, so whoever holds it keeps out editors of either.
constexpr const char* kLock = "/etc/quorvex-fleet-console/.remotes.lock";
constexpr std::string_view kInShadow = "-";

}  // namespace

constinit const RemotesFile remotes_file{
    .path = "/etc/quorvex-fleet-console/remotes.cfg", .lock_path = kLock, .codec = config::sections<kRemotes>};
constinit const ShadowFile shadow_file{
    .path = "/etc/quorvex-fleet-console/remotes.shadow", .lock_path = kLock, .codec = config::sections<kShadows>};

std::shared_ptr<const Remotes> cached_remotes_config() {
  static config::CachedFile<Remotes> cache;
  return cache.get(remotes_file.path, [] { return remotes_config().value; });
}

std::vector<Remote> configured_remotes(std::optional<RemoteType> type) {
  std::vector<Remote> remotes;
  // Without a type, each remote is compared with its own type and so passes.
  for (const auto& [_, remote] : *cached_remotes_config())
    if (remote.type == type.value_or(remote.type)) remotes.push_back(remote);
  return remotes;
}

// Host names are compared as text, port included; fingerprints don't count. Nodes a, b and then b,
// c are the same remote through b, but a, b and c, d are not, even if the change came in steps.
bool is_same_remote(const Remote& one, const Remote& other) {
  const auto stays = [&](const NodeUrl& node) {
    return std::ranges::any_of(other.nodes, [&](const NodeUrl& same) { return same.hostname == node.hostname; });
  };
  return one.type == other.type && one.id == other.id && std::ranges::any_of(one.nodes, stays);
}

bool is_still_configured(const Remote& remote) {
  const auto configured = cached_remotes_config();
  const Remote* latest = configured->find(remote.id);
  return latest && is_same_remote(remote, *latest);
}

std::string remote_token(const Remote& remote, const ShadowFile& shadow) {
  if (remote.token != kInShadow) return remote.token;
  static config::CachedFile<RemoteShadows> cache;
  const auto secrets = cache.get(shadow.path, [&] { return shadow.read().value; });
  const RemoteShadow* found = secrets->find(remote.id);
  if (!found) throw Error("No shadow entry found for remote {}", remote.id);
  return found->token;
}

// Secrets of remotes that are gone go along.
static void move_secrets(const RemotesFile& file, const ShadowFile& shadow) {
  config::Change change;
  Remotes& remotes = change.edit(file);
  RemoteShadows& secrets = change.edit(shadow);
  RemoteShadows kept;
  for (const auto& [id, _] : remotes) {
    // Looked up again to get a remote that can be changed; the loop's own view is read-only.
    Remote& remote = *remotes.find(id);
    // A token still in place is the newer one and wins over a stored secret. With the marker, the
    // stored entry is carried over; if there is none, none is made, and remote_token() throws for
    // that remote.
    if (remote.token != kInShadow)
      kept.insert(id, {remote.type, id, std::exchange(remote.token, std::string(kInShadow))});
    else if (const RemoteShadow* stored = secrets.find(id))
      kept.insert(id, *stored);
  }
  secrets = std::move(kept);
  change.commit();
}

void edit_remotes_config(const std::optional<std::string>& digest, const std::function<void(Remotes&)>& edit,
                         const RemotesFile& file, const ShadowFile& shadow) {
  // A failure here reaches the caller and nothing is moved. A failure of the move is only logged,
  // as the edit is already in effect, and the next edit tries the move again.
  file.edit(digest, edit);
  try {
    move_secrets(file, shadow);
  } catch (const std::exception& error) {
    logging::warn("secrets of remotes stay in '{}' for now: {}", file.path, error.what());
  }
}

}  // namespace zek_config
