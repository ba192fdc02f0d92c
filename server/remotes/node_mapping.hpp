// What the system has learned about the nodes of the remotes. All its processes share it through one file.
#pragma once
#include <functional>

#include "zek-config/remotes.hpp"

namespace server {

struct HostInfo {
  std::string hostname;
  std::optional<std::string> node_name;  // what the node behind it calls itself, once that is known
  bool reachable = true;                 // when it was last tried

  static const schema::RecordOf<HostInfo> record;
};

struct RemoteMapping {
  zek::RemoteType ty;
  std::map<std::string, HostInfo> hosts;  // by host, as the remote's configuration has it
  std::map<std::string, std::string> node_to_host;

  void set_node_name(const std::string& host, const std::optional<std::string>& name);

  static const schema::RecordOf<RemoteMapping> record;
};

struct RemoteMappingCache {
  std::map<std::string, RemoteMapping> remotes;  // by id

  // Both are null where nothing is known.
  const HostInfo* lookup_host(const std::string& remote, const std::string& host) const;
  const HostInfo* lookup_node(const std::string& remote, const std::string& node) const;
  HostInfo* lookup_host(const std::string& remote, const std::string& host) {
    return const_cast<HostInfo*>(std::as_const(*this).lookup_host(remote, host));
  }

  // Forgets what is no longer configured and takes in what is new. Only the hosts of clusters are kept.
  void follow(const zek_config::Remotes& configured);

  static const schema::RecordOf<RemoteMappingCache> record;
};

// The file is read again only after somebody has changed it.
std::shared_ptr<const RemoteMappingCache> remote_mapping_cache();

// Changes it while nobody else does. This blocks.
void edit_remote_mapping_cache(const std::function<void(RemoteMappingCache&)>& change);

}  // namespace server
