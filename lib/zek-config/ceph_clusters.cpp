/*
 * Keeps clusters and their members as sections of one file on disk, but as two maps by id in
 * memory. The codec functions parse and write turn one shape into the other, and
 * ceph_clusters_file ties them to the path and its lock. Readers share a snapshot from
 * cached_ceph_clusters(), while edit_ceph_clusters() reads the file itself under the lock, so that
 * a change never starts from a cached state.
 */
#include "zek-config/ceph_clusters.hpp"

#include "config/cached_file.hpp"

using namespace schema;

namespace zek_config {
namespace {

constexpr StringSchema kDisplayName{
    .description = "Operator-visible display name for a Ceph cluster.", .min_length = 1, .max_length = 64};

constexpr Fields kCluster{
    field<&CephCluster::id>(CephCluster::kId),
    field<&CephCluster::display_name>(kDisplayName),
    field<&CephCluster::public_network>("Public network CIDR, sniffed from the cluster's `ceph.conf` at detection."),
    field<&CephCluster::cluster_network>("Cluster network CIDR, sniffed from the cluster's `ceph.conf` at detection."),
    field<&CephCluster::stretch_mode>("Whether stretch mode is currently enabled on the cluster."),
    field<&CephCluster::tiebreaker_mon>("Name of the tiebreaker monitor, when stretch mode is enabled."),
    field<&CephCluster::state>("What the latest detection found."),
    field<&CephCluster::last_seen_missing>("When no remote reported the cluster for the first time."),
    field<&CephCluster::forgotten>("When the operator forgot the cluster; it isn't detected again."),
    others<&CephCluster::others>()};

constexpr Fields kMember{field<&CephMember::id>(CephMember::kId),
                         field<&CephMember::cluster>(CephCluster::kId),
                         field<&CephMember::kind>("Which transport reaches this member."),
                         field<&CephMember::remote>("For `kind = vxq`: the ZEK remote id that backs this member."),
                         field<&CephMember::node>("For `kind = vxq`: the node name within the VXQ remote."),
                         field<&CephMember::address>("For `kind = standalone`: the daemon's host:port address."),
                         field<&CephMember::fingerprint>("For `kind = standalone`: the TLS fingerprint."),
                         field<&CephMember::authid>("Authentication ID"),
                         field<&CephMember::site>("Optional site label (for stretch-aware topology views)."),
                         others<&CephMember::others>()};

using Sections = section_config::SectionConfigData<std::variant<CephCluster, CephMember>>;

}  // namespace

// The header only declares the records, as the field tables they are built from are local to this
// file. With constinit they are ready before any dynamic initialisation runs, so the order in
// which files are initialised doesn't matter.
constinit const RecordOf<CephCluster> CephCluster::record{
    kCluster, {.description = "A Ceph cluster registered with ZEK (auto-detected, not operator-typed)."}};
constinit const RecordOf<CephMember> CephMember::record{
    kMember, {.description = "A member of a Ceph cluster: a node of a VXQ remote, or a daemon with an own address."}};

namespace {

constexpr auto kSections = section_config::section_config<std::variant<CephCluster, CephMember>>(
    {{"ceph-cluster", "id"}, {"ceph-member", "id"}});

CephClustersConfig parse(std::string_view path, std::string_view text) {
  CephClustersConfig config;
  for (const auto& [id, section] : parse_section_config(kSections, path, text)) {
    // The variant has two alternatives, so a section that is no cluster must be a member, and
    // std::get finds it.
    if (const auto* cluster = std::get_if<CephCluster>(&section))
      config.clusters.emplace(id, *cluster);
    else
      config.members.emplace(id, std::get<CephMember>(section));
  }
  return config;
}

std::string write(std::string_view path, const CephClustersConfig& config) {
  // Both maps go into one set of sections, where ids must be unique across the two kinds: a change
  // must not give a member the id of a cluster.
  Sections sections;
  for (const auto& [id, cluster] : config.clusters) sections.insert(id, cluster);
  for (const auto& [id, member] : config.members) sections.insert(id, member);
  return write_section_config(kSections, path, sections);
}

}  // namespace

constinit const CephClustersFile ceph_clusters_file{.path = "/etc/quorvex-fleet-console/ceph-clusters.cfg",
                                                    .lock_path = "/etc/quorvex-fleet-console/.ceph-clusters.lck",
                                                    .codec = {parse, write}};

// Looks through all members, as they are keyed by their own id and not by cluster. The result
// holds copies in the order of member ids; it is empty for an unknown cluster just as for one
// without members.
std::vector<CephMember> CephClustersConfig::members_of_cluster(std::string_view cluster) const {
  std::vector<CephMember> found;
  for (const auto& [_, member] : members)
    if (member.cluster == cluster) found.push_back(member);
  return found;
}

std::shared_ptr<const CephClustersConfig> cached_ceph_clusters() {
  static config::CachedFile<CephClustersConfig> cache;
  return cache.get(ceph_clusters_file.path, [] { return ceph_clusters_file.read().value; });
}

void edit_ceph_clusters(const std::function<void(CephClustersConfig&)>& change, const CephClustersFile& file) {
  // Held from the read until the replacement, so that no other holder of the lock can write in
  // between and have its change overwritten by this older state.
  const auto guard = file.lock();
  const CephClustersConfig before = file.read().value;
  CephClustersConfig after = before;
  // Works on a copy: if the callback throws, nothing is written and the guard goes with the scope.
  change(after);
  // The comparison covers each field, others included. Setting a state to the value it already has
  // therefore writes nothing.
  if (after != before) file.prepare(after).replace();
}

}  // namespace zek_config
