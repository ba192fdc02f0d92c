// What the system has learned about the nodes of the remotes. All its processes share it through one file.
#pragma once
#include <functional>
#include <set>

#include "zek-config/remotes.hpp"

namespace server {

struct HostInfo {
  std::string hostname;
  std::optional<std::string> node_name;  // what the node behind it calls itself, once that is known
  bool reachable = true;                 // when it was last tried

  bool operator==(const HostInfo&) const = default;
  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<HostInfo> record;
};

// Who a cluster is, by the word of one of its nodes. A node that stands alone has no name for it.
struct ClusterIdentity {
  std::optional<std::string> name;
  std::set<std::string> nodes;

  bool operator==(const ClusterIdentity&) const = default;
  static const schema::RecordOf<ClusterIdentity> record;
};

struct HostAnswer {
  std::string host, node_name;
  ClusterIdentity cluster;
  bool is_quorate = true;
};

struct RemoteMapping {
  zek::RemoteType ty;
  std::map<std::string, HostInfo> hosts;  // by host, as the remote's configuration has it
  std::map<std::string, std::string> node_to_host;
  std::optional<ClusterIdentity> cluster;  // as it was last; unset until a host has answered
  std::set<std::string> astray;            // hosts that lead to another cluster: nobody must take it for this one
  std::set<std::string> ill;               // that answer, but refuse us or have no quorum, while others are well

  void set_node_name(const std::string& host, const std::optional<std::string>& name);

  // Takes in what all hosts have said that answered, in the order of the configuration. Where they belong to several
  // clusters, the one that has most nodes in common with the remote's is the remote's.
  void learn(const std::vector<HostAnswer>& answers);

  bool operator==(const RemoteMapping&) const = default;
  static constexpr bool keeps_underscores = true;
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

  // The hosts of a remote that lead to another cluster.
  std::set<std::string> astray(const std::string& remote) const;

  // Forgets what is no longer configured and takes in what is new. Only the hosts of clusters are kept.
  void follow(const zek_config::Remotes& configured);

  bool operator==(const RemoteMappingCache&) const = default;
  static const schema::RecordOf<RemoteMappingCache> record;
};

// The file is read again only after somebody has changed it.
std::shared_ptr<const RemoteMappingCache> remote_mapping_cache();

// Changes it while nobody else does. This blocks.
void edit_remote_mapping_cache(const std::function<void(RemoteMappingCache&)>& change);

void forget_node_mapping(const std::string& remote);  // this blocks

// For whoever has just tried to reach a host of a cluster; `failure` says why it was in vain. Where that is news, it is
// remembered and logged. This blocks.
void set_reachable(const std::string& remote, const std::string& host, const std::optional<std::string>& failure);

}  // namespace server
