#include "server/remotes/told_secrets.hpp"

#include "config/cached_file.hpp"
#include "config/config_file.hpp"
#include "logging/log.hpp"

namespace server {
namespace {

using client::ToldSecret, client::ToldSecrets;
using ByName = std::map<std::string, ToldSecrets>;  // also by address

constexpr config::ConfigFile<ByName> kFile{
    "/var/lib/quorvex-fleet-console/told-secrets.json",
    "/var/lib/quorvex-fleet-console/.told-secrets.lck",
    {[](std::string_view path, std::string_view text) {
       return text.empty() ? ByName() : schema::read_secret_json<ByName>(path, text);
     },
     [](std::string_view, const ByName& told) { return schema::write_json(told); }}};

// Without the file, the answers of clusters are still good.
ByName read() {
  try {
    return kFile.read().value;
  } catch (const Error& error) {
    logging::error("which secrets clusters were told can't be read: {}", chain(error));
    return {};
  }
}

std::vector<std::string> names_of(const zek_config::Remote& cluster) {
  std::vector<std::string> names{cluster.id};
  for (const auto& node : cluster.nodes) names.push_back(node.hostname);
  return names;
}

}  // namespace

void remember_told_secret(const zek_config::Remote& cluster, std::string_view secret) {
  const auto is_same = [&](const ToldSecret& known) { return known.is(secret); };
  kFile.edit({}, [&](ByName& told) {
    const ToldSecret entry = ToldSecret::of(secret);
    for (const std::string& name : names_of(cluster))
      if (ToldSecrets& known = told[name]; std::ranges::none_of(known, is_same)) known.push_back(entry);
  });
}

client::ApiClient::Told secrets_told_to(const zek_config::Remote& cluster) {
  return [names = names_of(cluster)]() -> std::shared_ptr<const ToldSecrets> {
    static config::CachedFile<ByName> cache;
    const auto all = cache.get(kFile.path, read);
    ToldSecrets told;
    for (const std::string& name : names)
      if (const auto found = all->find(name); found != all->end())
        std::ranges::copy(found->second, std::back_inserter(told));
    return told.empty() ? nullptr : std::make_shared<const ToldSecrets>(std::move(told));
  };
}

}  // namespace server
