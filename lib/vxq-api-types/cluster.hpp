// What hypervisor clusters tell about themselves.
#pragma once
#include "schema/text_members.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// A node, guest, storage, pool or network of a cluster.
struct ClusterResource {
  std::optional<std::int64_t> cgroup_mode;
  std::optional<schema::ListText<StorageContent>> content;
  std::optional<double> cpu;
  std::optional<std::uint64_t> disk;
  std::optional<std::int64_t> diskread, diskwrite;
  std::optional<std::string> hastate;
  std::optional<ClusterResourceHostArch> host_arch;
  std::string id;
  std::optional<std::string> level, lock;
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
  std::optional<std::string> status, storage, tags;
  std::optional<bool> is_template;
  ClusterResourceType type;
  std::optional<std::int64_t> uptime;
  std::optional<std::uint32_t> vmid;
  std::optional<std::string> zone_type;

  static const schema::RecordOf<ClusterResource> record;
};

struct ClusterNodeIndexResponse {
  std::optional<double> cpu;
  std::optional<std::string> level;
  std::optional<std::int64_t> maxcpu, maxmem, mem;
  std::string node;
  std::optional<std::string> ssl_fingerprint;
  ClusterNodeIndexResponseStatus status;
  std::optional<std::int64_t> uptime;

  static const schema::RecordOf<ClusterNodeIndexResponse> record;
};

struct VersionResponse {
  std::optional<VersionResponseConsole> console;
  std::string release, repoid, version;

  static const schema::RecordOf<VersionResponse> record;
};

}  // namespace vxq
