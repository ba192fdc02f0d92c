#include "zek-config/remotes.hpp"

#include "config/cached_file.hpp"

namespace zek_config {
namespace {

constexpr auto kRemotes = section_config::section_config<Remote>({{"vxq", "id", "type"}, {"dqz", "id", "type"}});
constexpr auto kShadows = section_config::section_config<RemoteShadow>({{"vxq", "id", "type"}, {"dqz", "id", "type"}});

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
  for (const auto& [_, remote] : *cached_remotes_config())
    if (remote.type == type.value_or(remote.type)) remotes.push_back(remote);
  return remotes;
}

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

void save_remotes_config(const Remotes& remotes, const RemotesFile& file, const ShadowFile& shadow) {
  RemoteShadows secrets = shadow.read().value;
  Remotes open;  // without the secrets
  bool replaces_secret = false;
  for (auto [id, remote] : remotes) {
    if (remote.token != kInShadow) {
      replaces_secret |= secrets.insert(id, {remote.type, id, std::move(remote.token)}).has_value();
      remote.token = kInShadow;
    }
    open.insert(id, std::move(remote));
  }
  sys::TemporaryFile new_remotes = file.prepare(open), new_shadow = shadow.prepare(secrets);
  // A new secret belongs to the new settings beside it, so they change together first.
  if (replaces_secret) file.prepare(remotes).replace();
  // Secrets of removed remotes go last: until remotes.cfg is in place, those remotes still exist.
  new_shadow.replace();
  new_remotes.replace();

  std::vector<std::string> orphans;
  for (const auto& [id, _] : secrets)
    if (!open.find(id)) orphans.push_back(id);
  if (orphans.empty()) return;
  for (const std::string& id : orphans) secrets.remove(id);
  shadow.prepare(secrets).replace();
}

}  // namespace zek_config
