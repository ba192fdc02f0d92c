// What the API answers about the resources of the whole fleet.
#pragma once
#include "zek-api-types/resources.hpp"

namespace zek {

struct RemoteResources {
  std::string remote;
  std::optional<std::string> error;
  std::vector<Resource> resources;

  // Declared here and defined in the source file, as for the other types below; a new member also
  // needs an entry in the table there.
  static const schema::RecordOf<RemoteResources> record;
};

// Counts start at zero, so they can be added up without setting them first.
struct NodeCounts {
  std::uint64_t online = 0, offline = 0, unknown = 0;

  static const schema::RecordOf<NodeCounts> record;
};
struct GuestCounts {
  std::uint64_t running = 0, stopped = 0, templates = 0, unknown = 0;

  static const schema::RecordOf<GuestCounts> record;
};
struct StorageCounts {
  std::uint64_t available = 0, unknown = 0;

  static const schema::RecordOf<StorageCounts> record;
};
struct SdnZoneCounts {
  std::uint64_t available = 0, pending = 0, error = 0, unknown = 0;

  static const schema::RecordOf<SdnZoneCounts> record;
};
struct DatastoreCounts {
  std::uint64_t online = 0;
  // Unset is different from zero here: it says that there is no number. Code that counts has to
  // give them a value before adding to it.
  std::optional<std::uint64_t> under_maintenance, high_usage, unknown, removable, s3_backend;

  // Concerns names such as under_maintenance and high_usage, which keep their underscores in the
  // answer.
  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<DatastoreCounts> record;
};
struct CpuStatistics {
  double used = 0, max = 0;
  std::optional<double> allocated;  // to running guests

  static const schema::RecordOf<CpuStatistics> record;
};
struct UsageStatistics {  // bytes
  std::uint64_t total = 0, used = 0, avail = 0;

  static const schema::RecordOf<UsageStatistics> record;
};

struct FailedRemote {
  std::string name, error;
  // Has no initial value, so it must be set before the entry is read.
  RemoteType remote_type;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<FailedRemote> record;
};

enum class RemoteHealth { good, warning, error, unknown };
// The words belong to the enumerators by position: good is Good, unknown is Unknown.
constexpr auto words(RemoteHealth) { return schema::enumeration({{"Good"}, {"Warning"}, {"Error"}, {"Unknown"}}); }
struct RemoteStatusEntry {
  std::string name;
  RemoteType ty;
  std::vector<std::string> messages;
  // Like ty, it has no initial value and must be set by the code that makes the entry.
  RemoteHealth status;

  static const schema::RecordOf<RemoteStatusEntry> record;
};

struct ResourcesStatus {
  std::uint64_t remotes = 0, failed_remotes = 0;
  NodeCounts vxq_nodes;
  GuestCounts qemu, lxc;
  StorageCounts storages;
  SdnZoneCounts sdn_zones;
  NodeCounts dqz_nodes;
  DatastoreCounts dqz_datastores;
  CpuStatistics vxq_cpu_stats, dqz_cpu_stats;
  UsageStatistics vxq_memory_stats, dqz_memory_stats, vxq_storage_stats, dqz_storage_stats;
  std::vector<FailedRemote> failed_remotes_list;
  std::vector<RemoteStatusEntry> remote_list;

  // Applies to this struct's own names; remote_list is the exception and gets a hyphenated name in
  // its table.
  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<ResourcesStatus> record;
};

struct RrdDataSeries {
  std::uint64_t start, resolution;  // seconds
  // NaN compares unequal to everything, itself included, so gaps have to be found with std::isnan.
  // The time of a value follows from its index: with start 600 and resolution 60, data[2] belongs
  // to 720.
  std::vector<double> data;         // not a number where there is no value

  static const schema::RecordOf<RrdDataSeries> record;
};

struct TopEntity {
  std::string remote;
  // A whole copy of the resource, so an entry stays valid without the list it was taken from.
  Resource resource;
  RrdDataSeries rrd_data;

  static const schema::RecordOf<TopEntity> record;
};
struct TopEntities {
  std::vector<TopEntity> guest_cpu, node_cpu, node_memory;

  static const schema::RecordOf<TopEntities> record;
};

}  // namespace zek
