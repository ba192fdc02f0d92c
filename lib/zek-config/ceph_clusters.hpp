// The Ceph clusters that were found behind the hypervisor clusters, and through whom each of them can be reached. The
// console keeps this file itself; what administrators add to it by hand stays.
#pragma once
#include <functional>

#include "config/config_file.hpp"
#include "identity/userid.hpp"
#include "schema/enumeration.hpp"
#include "schema/record.hpp"

namespace zek_config {

enum class CephClusterState : std::uint8_t { detected, unreachable, gone, tombstoned };
constexpr auto words(CephClusterState) {
  return schema::enumeration(
      {{"detected", "The cluster was probed successfully in the most recent sweep cycle."},
       {"unreachable", "Every probe of the most recent cycle failed; the cluster may still be healthy."},
       {"gone", "Every probe succeeded, but no member reports the cluster any more."},
       {"tombstoned", "The operator forgot the cluster."}});
}

enum class CephMemberKind : std::uint8_t { vxq, standalone };
constexpr auto words(CephMemberKind) {
  return schema::enumeration({{"vxq", "A member backed by a VXQ remote + node."},
                              {"standalone", "A member backed by a standalone `quorvex-ceph-node-api` daemon."}});
}

struct CephCluster {
  std::string id;
  std::optional<std::string> display_name, public_network, cluster_network;
  std::optional<bool> stretch_mode;
  std::optional<std::string> tiebreaker_mon;
  std::optional<CephClusterState> state;
  std::optional<std::int64_t> last_seen_missing;  // when it first was gone
  std::optional<std::int64_t> forgotten;          // when; since then nothing changes it
  schema::OtherMembers others;

  static constexpr schema::StringSchema kId{.description = "Ceph cluster identifier (fsid).",
                                            .min_length = 8,
                                            .max_length = 64,
                                            .format = &schema::identifier_pattern};

  bool operator==(const CephCluster&) const = default;

  static const schema::RecordOf<CephCluster> record;
};

struct CephMember {
  std::string id, cluster;
  CephMemberKind kind;
  std::optional<std::string> remote, node;          // of those backed by a remote
  std::optional<std::string> address, fingerprint;  // of those that stand alone
  std::optional<identity::Authid> authid;
  std::optional<std::string> site;
  schema::OtherMembers others;

  // Room for a cluster's id and the longest name of a node.
  static constexpr schema::StringSchema kId{.description = "Ceph cluster member identifier.",
                                            .min_length = 8,
                                            .max_length = 128,
                                            .format = &schema::identifier_pattern};

  // Whether the cluster can be asked through a remote.
  bool has_remote() const { return kind == CephMemberKind::vxq && remote; }

  bool operator==(const CephMember&) const = default;

  static const schema::RecordOf<CephMember> record;
};

struct CephClustersConfig {
  std::map<std::string, CephCluster> clusters;  // by id
  std::map<std::string, CephMember> members;    // by id; the file has room for one section of each id

  std::vector<CephMember> members_of_cluster(std::string_view cluster) const;

  bool operator==(const CephClustersConfig&) const = default;
};

using CephClustersFile = config::ConfigFile<CephClustersConfig>;
extern const CephClustersFile ceph_clusters_file;

std::shared_ptr<const CephClustersConfig> cached_ceph_clusters();

// Changes them while nobody else does. A change that makes no difference doesn't touch the file. This blocks.
void edit_ceph_clusters(const std::function<void(CephClustersConfig&)>& change,
                        const CephClustersFile& file = ceph_clusters_file);

}  // namespace zek_config
