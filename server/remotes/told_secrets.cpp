#include "server/remotes/told_secrets.hpp"

#include "config/cached_file.hpp"
#include "config/config_file.hpp"
#include "logging/log.hpp"

namespace server {
namespace {

using client::ToldSecret, client::ToldSecrets;
using ByCluster = std::map<std::string, ToldSecrets>;

constexpr config::ConfigFile<ByCluster> kFile{
    "/var/lib/quorvex-fleet-console/told-secrets.json",
    "/var/lib/quorvex-fleet-console/.told-secrets.lck",
    {[](std::string_view path, std::string_view text) {
       return text.empty() ? ByCluster() : schema::read_secret_json<ByCluster>(path, text);
     },
     [](std::string_view, const ByCluster& told) { return schema::write_json(told); }}};

// Without the file, the answers of clusters are still good.
std::map<std::string, std::shared_ptr<const ToldSecrets>> read() {
  std::map<std::string, std::shared_ptr<const ToldSecrets>> all;
  try {
    for (auto& [cluster, secrets] : kFile.read().value)
      all.emplace(cluster, std::make_shared<const ToldSecrets>(std::move(secrets)));
  } catch (const Error& error) {
    logging::error("which secrets clusters were told can't be read: {}", chain(error));
  }
  return all;
}

}  // namespace

void remember_told_secret(const std::string& cluster, std::string_view secret) {
  const auto is_same = [&](const ToldSecret& known) { return known.is(secret); };
  const auto known = secrets_told_to(cluster);
  if (known && std::ranges::any_of(*known, is_same)) return;
  kFile.edit({}, [&](ByCluster& told) { told[cluster].push_back(ToldSecret::of(secret)); });
}

std::shared_ptr<const ToldSecrets> secrets_told_to(const std::string& cluster) {
  static config::CachedFile<std::map<std::string, std::shared_ptr<const ToldSecrets>>> cache;
  const auto all = cache.get(kFile.path, read);
  const auto found = all->find(cluster);
  return found == all->end() ? nullptr : found->second;
}

}  // namespace server
