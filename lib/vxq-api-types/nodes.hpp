// A hypervisor cluster's nodes.
#pragma once
#include "schema/record.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// Only node and status are not optional, so test the figures before using them. mem and maxmem are
// integers: 4 GiB / 16 GiB yields 0 unless one of them is converted to double first, and a maxmem
// of 0 must not become the divisor.
struct ClusterNodeIndexResponse {
  std::optional<double> cpu;
  std::optional<std::string> level;
  std::optional<std::int64_t> maxcpu, maxmem, mem;
  std::string node;
  std::optional<std::string> ssl_fingerprint;
  ClusterNodeIndexResponseStatus status;
  std::optional<std::int64_t> uptime;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<ClusterNodeIndexResponse> record;
};

struct NodeStatusBootInfo {
  NodeStatusBootInfoMode mode;
  // Empty when the node says nothing about it, which the description allows for firmware other
  // than efi.
  std::optional<bool> secureboot;

  static const schema::RecordOf<NodeStatusBootInfo> record;
};

struct NodeStatusCpuinfo {
  std::int64_t cores, cpus;
  std::string model;
  std::int64_t sockets;

  static const schema::RecordOf<NodeStatusCpuinfo> record;
};

struct NodeStatusCurrentKernel {
  std::string machine, release, sysname, version;

  static const schema::RecordOf<NodeStatusCurrentKernel> record;
};

struct NodeStatusMemory {
  // The only optional one of the four: code that prefers it needs a way to go on without it.
  std::optional<std::int64_t> available;
  std::int64_t free, total, used;

  static const schema::RecordOf<NodeStatusMemory> record;
};

struct NodeStatusRootfs {
  std::int64_t avail, free, total, used;

  static const schema::RecordOf<NodeStatusRootfs> record;
};

// Its parts are held by value, so their structs have to be defined above. cpu and the numbers
// within the parts have no initializers; create objects with {}.
struct NodeStatus {
  NodeStatusBootInfo boot_info;
  double cpu;
  NodeStatusCpuinfo cpuinfo;
  NodeStatusCurrentKernel current_kernel;
  // Texts, and the type doesn't enforce that there are three. Check the size before indexing, and
  // convert before comparing, since "10.0" sorts before "9.0" as text.
  std::vector<std::string> loadavg;
  NodeStatusMemory memory;
  std::string vxqversion;
  NodeStatusRootfs rootfs;
  schema::OtherMembers additional_properties;

  static const schema::RecordOf<NodeStatus> record;
};

struct NodeConfig {
  std::optional<std::string> acme;
  std::optional<std::uint8_t> ballooning_target;
  std::optional<std::string> description, digest, location;
  std::optional<std::uint16_t> startall_onboot_delay;
  std::optional<std::string> wakeonlan;
  // One member for the whole numbered group, where the other settings have one each.
  schema::IndexedTexts acmedomain;

  static const schema::RecordOf<NodeConfig> record;
};

// What the configuration holds, and the names of the members to delete.
struct UpdateNodeConfig : NodeConfig {
  // With a base struct, a designated initializer can name this member but none of NodeConfig's;
  // set those by assignment.
  std::optional<std::vector<std::string>> remove;

  static const schema::RecordOf<UpdateNodeConfig> record;
};

// Its key, server id and signature stay out of every log.
struct NodeSubscriptionInfo {
  std::optional<std::int64_t> checktime;
  std::optional<std::string> key, level, message, nextduedate, productname, regdate, serverid, signature;
  std::optional<std::int64_t> sockets;
  // The only member that isn't optional, so look at it before expecting any of the others.
  NodeSubscriptionInfoStatus status;
  std::optional<std::string> url;

  static const schema::RecordOf<NodeSubscriptionInfo> record;
};

// How a node reads its package lists again.
struct UpdateNodeAptDatabase {
  std::optional<bool> notify, quiet;

  static const schema::RecordOf<UpdateNodeAptDatabase> record;
};

struct OpenNodeTermproxy {
  std::optional<OpenNodeTermproxyCmd> cmd;
  std::optional<std::string> cmd_opts;

  static const schema::RecordOf<OpenNodeTermproxy> record;
};

struct NodeShellTicket {
  // Wider than a network port, and the table states no range: check the value before narrowing it
  // to 16 bits.
  std::int64_t port;
  std::string ticket, upid, user;

  static const schema::RecordOf<NodeShellTicket> record;
};

}  // namespace vxq
