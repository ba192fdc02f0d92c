// A backup server's state and settings.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/text_members.hpp"

namespace dqz {

struct NodeMemoryCounters {
  std::uint64_t total, used, free;

  static const schema::RecordOf<NodeMemoryCounters> record;
};

// Kept apart from NodeMemoryCounters, although the members are the same, because each struct has
// one record with its own descriptions.
struct NodeSwapCounters {
  std::uint64_t total, used, free;

  static const schema::RecordOf<NodeSwapCounters> record;
};

struct StorageStatus {
  std::uint64_t total, used, avail;

  static const schema::RecordOf<StorageStatus> record;
};

struct KernelVersionInformation {
  std::string sysname, release, version, machine;

  static const schema::RecordOf<KernelVersionInformation> record;
};

struct NodeCpuInformation {
  std::string model;
  std::uint64_t sockets, cpus;

  static const schema::RecordOf<NodeCpuInformation> record;
};

struct NodeInformation {
  std::string fingerprint;

  static const schema::RecordOf<NodeInformation> record;
};

using BootMode = schema::OpenEnum<"BootMode", "efi", "legacy-bios">;

struct BootModeInformation {
  // Compare with the listed words with care: `EFI` is kept as sent and does not become `efi`.
  BootMode mode;
  bool secureboot;

  static const schema::RecordOf<BootModeInformation> record;
};

struct NodeStatus {
  NodeMemoryCounters memory;
  StorageStatus root;
  NodeSwapCounters swap;
  std::uint64_t uptime;
  // Averages over 1, 5 and 15 minutes, in that order; the array fixes their number at three.
  std::array<double, 3> loadavg;
  KernelVersionInformation current_kernel;
  // Text form of the kernel version, sent beside the structured current_kernel.
  std::string kversion;
  double cpu, wait;
  NodeCpuInformation cpuinfo;
  NodeInformation info;
  BootModeInformation boot_info;

  static const schema::RecordOf<NodeStatus> record;
};

// How the server reads its package lists again.
struct UpdateAptDatabase {
  std::optional<bool> notify, quiet;

  static const schema::RecordOf<UpdateAptDatabase> record;
};

struct NodeLocation {
  std::optional<std::string> name;
  // Neither is optional: a location may lack a name but not a coordinate.
  double latitude, longitude;

  static const schema::RecordOf<NodeLocation> record;
};

struct NodeConfig {
  std::optional<std::string> acme, acmedomain0, acmedomain1, acmedomain2, acmedomain3, acmedomain4;
  std::optional<std::string> http_proxy, email_from, ciphers_tls_1_3, ciphers_tls_1_2, default_lang, description;
  std::optional<std::uint64_t> task_log_max_days;
  std::optional<std::string> consent_text;
  // Parsed and checked during reading, unlike the nested texts of DataStoreConfig. A bad location
  // therefore refuses the whole configuration, and a good one gives direct access to its members.
  std::optional<schema::PropertyString<NodeLocation>> location;

  static const schema::RecordOf<NodeConfig> record;
};

}  // namespace dqz
