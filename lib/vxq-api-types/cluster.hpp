// What hypervisor clusters tell about themselves.
#pragma once
#include "schema/text_members.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// A node, guest, storage, pool or network of a cluster.
struct ClusterResource {
  // Apart from id and type, each member is optional, because one struct stands for every kind of
  // resource. Look at type first, then check the members that suit it.
  std::optional<std::int64_t> cgroup_mode;
  std::optional<schema::ListText<StorageContent>> content;
  std::optional<double> cpu;
  std::optional<std::uint64_t> disk;
  std::optional<std::int64_t> diskread, diskwrite;
  std::optional<std::string> hastate;
  std::optional<ClusterResourceHostArch> host_arch;
  std::string id;
  std::optional<std::string> level, lock;
  // A double, unlike a plain count, so it can hold a share of a CPU such as 0.5.
  std::optional<double> maxcpu;
  std::optional<std::uint64_t> maxdisk;
  std::optional<std::int64_t> maxmem;
  std::optional<std::uint64_t> mem, memhost;
  std::optional<std::string> name;
  std::optional<std::int64_t> netin, netout;
  std::optional<std::string> network;
  std::optional<ClusterResourceNetworkType> network_type;
  std::optional<std::string> node, plugintype, pool, protocol, sdn;
  std::optional<bool> shared;
  // The tags stay one unsplit text, such as "web;blue" in the benchmark, whereas content above is
  // a typed list.
  std::optional<std::string> status, storage, tags;
  std::optional<bool> is_template;
  ClusterResourceType type;
  std::optional<std::int64_t> uptime;
  // Unset for resources that are not guests, so do not use it as a key for a mixed list; id is
  // there for each entry.
  std::optional<std::uint32_t> vmid;
  std::optional<std::string> zone_type;

  static const schema::RecordOf<ClusterResource> record;
};

struct VersionResponse {
  std::optional<VersionResponseConsole> console;
  std::string release, repoid, version;

  static const schema::RecordOf<VersionResponse> record;
};

// An entry of the cluster status: the cluster itself, or one of its nodes.
struct ClusterNodeStatus {
  // Which of the optional members to expect depends on type: nodes, quorate and version describe
  // the cluster, while ip, level, local, nodeid and online describe a node.
  std::string id;
  std::optional<std::string> ip, level;
  std::optional<bool> local;
  std::string name;
  std::optional<std::int64_t> nodeid, nodes;
  std::optional<bool> online, quorate;
  ClusterNodeStatusType type;
  std::optional<std::int64_t> version;

  static const schema::RecordOf<ClusterNodeStatus> record;
};

// One sample: the value of one metric of one object at one time. An object with three metrics thus
// takes three entries with the same id.
struct ClusterMetricsData {
  std::string id, metric;
  std::int64_t timestamp;
  ClusterMetricsDataType type;
  double value;

  static const schema::RecordOf<ClusterMetricsData> record;
};

struct ClusterMetrics {
  std::vector<ClusterMetricsData> data;

  static const schema::RecordOf<ClusterMetrics> record;
};

struct ClusterJoinInfoNodelist {
  std::string name;
  std::optional<std::uint64_t> nodeid;
  std::string vxq_addr, vxq_fp;
  std::uint64_t quorum_votes;
  std::optional<std::string> ring0_addr;
  // Keeps settings of the node that have no member above, so they are still at hand when the join
  // information is used.
  schema::OtherMembers others;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<ClusterJoinInfoNodelist> record;
};

struct ClusterJoinInfo {
  std::string config_digest;
  std::vector<ClusterJoinInfoNodelist> nodelist;
  std::string preferred_node;
  // Kept as a tree, so its keys can vary without a change to this type; look each one up before
  // use.
  JsonValue totem;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<ClusterJoinInfo> record;
};

}  // namespace vxq
