/*
 * Keeps a file that maps the names of a cluster, its id and the hostnames of its nodes, to the
 * remotes whose secrets it was told. remember_told_secret adds to it, and the function from
 * secrets_told_to reads it whenever it is called. The file holds names of remotes and no secrets;
 * these are looked up in the configuration at the time of the call.
 */
#include "server/remotes/told_secrets.hpp"

#include "config/cached_file.hpp"
#include "config/config_file.hpp"
#include "logging/log.hpp"
#include "server/remotes/connections.hpp"

namespace server {
namespace {

using ByName = std::map<std::string, std::vector<std::string>>;  // a cluster's name or address to remotes

constexpr config::ConfigFile<ByName> kFile{
    "/var/lib/quorvex-fleet-console/told-remotes.json",
    "/var/lib/quorvex-fleet-console/.told-secrets.lck",
    {[](std::string_view, std::string_view text) { return text.empty() ? ByName() : schema::read_json<ByName>(text); },
     [](std::string_view, const ByName& told) { return schema::write_json(told); }}};

// Without the files, the answers of clusters are still good.
ByName read() try { return kFile.read().value; } catch (const Error& error) {
  logging::error("which secrets clusters were told can't be read: {}", chain(error));
  return {};
}

// A remote that can't be looked up, perhaps since it was removed, gives an empty string, so that
// it doesn't cost the caller the other secrets.
std::string secret_of(const std::string& remote) try {
  return zek_config::remote_token(server::configured_remote(remote, zek_config::RemoteType::vxq));
} catch (const Error&) {
  return {};
}

std::vector<std::string> names_of(const zek_config::Remote& cluster) {
  std::vector<std::string> names{cluster.id};
  for (const auto& node : cluster.nodes) names.push_back(node.hostname);
  return names;
}

}  // namespace

void remember_told_secret(const zek_config::Remote& cluster, const std::string& target) {
  // A target is added once under each name, so repeated moves don't make the file grow.
  kFile.edit({}, [&](ByName& told) {
    for (const std::string& name : names_of(cluster))
      if (auto& known = told[name]; std::ranges::find(known, target) == known.end()) known.push_back(target);
  });
}

client::ApiClient::Told secrets_told_to(const zek_config::Remote& cluster) {
  // The names are copied, as the function may outlive `cluster`. The cache is static and thus
  // shared by the functions of all clusters.
  return [names = names_of(cluster)] {
    static config::CachedFile<ByName> cache;
    const auto all = cache.get(kFile.path, read);
    // One remote is usually found under several names of the cluster; the set holds its secret
    // once.
    std::set<std::string> secrets;
    for (const std::string& name : names)
      if (const auto found = all->find(name); found != all->end())
        for (const std::string& remote : found->second) secrets.insert(secret_of(remote));
    return secrets;
  };
}

}  // namespace server
