/*
 * Adds up the resources of all remotes into one status. For each entry count_resources makes a
 * Counter: its constructor books the remote as reached or failed, std::visit hands each resource
 * to the overload for its kind, and finish gives away the line about the remote with its health
 * and messages. The counters write into the same status, while messages and the set of storages
 * already seen belong to one remote. The free space is worked out at the end, when the sums are
 * complete.
 */
#include "server/remotes/resources/count.hpp"

#include <cmath>
#include <set>

using namespace zek;

namespace server {
namespace {

// Sums stay numbers, whatever one remote claims.
void add(double& sum, double value) {
  // A value that would make the sum infinite or not a number is left out, and the sum stays as it
  // was.
  if (std::isfinite(sum + value)) sum += value;
}
// Stops at the largest number instead of wrapping round: with 5 left up to UINT64_MAX, a value of
// 10 adds 5.
void add(std::uint64_t& sum, std::uint64_t value) { sum += std::min(value, UINT64_MAX - sum); }
// The cpu of a node is the used share of its processors: 0.5 of 4 adds 2 to what is used and 4 to
// the maximum.
void add(CpuStatistics& statistics, const auto& node) {
  add(statistics.used, node.cpu * node.maxcpu);
  add(statistics.max, node.maxcpu);
}
void add(UsageStatistics& statistics, std::uint64_t total, std::uint64_t used) {
  add(statistics.total, total);
  add(statistics.used, used);
}
// The counter stays empty until the first hit, so a kind that doesn't occur has no number rather
// than 0.
void count(std::optional<std::uint64_t>& counter) { counter = counter.value_or(0) + 1; }

// Counts the resources of one remote.
class Counter {
 public:
  Counter(ResourcesStatus& status, const RemoteResourcesEntry& entry)
      : status_(status), remote_{entry.config.id, entry.config.type, {}, RemoteHealth::good} {
    if (!entry.error) {
      ++status.remotes;
      return;
    }
    ++status.failed_remotes;
    status.failed_remotes_list.push_back({remote_.name, *entry.error, remote_.ty});
    remote_.messages.push_back(*entry.error);
    remote_.status = RemoteHealth::error;
  }

  // Empties remote_, so it must be the last call on a counter.
  RemoteStatusEntry finish() { return std::move(remote_); }

  void operator()(const VxqQemuResource& guest) { add_guest(status_.qemu, guest); }
  void operator()(const VxqLxcResource& guest) { add_guest(status_.lxc, guest); }

  void operator()(const VxqNodeResource& node) {
    if (node.status == "offline") warn("Node '{}' is offline", node.node);
    // A status other than the two known ones, an empty one included, counts as unknown. The node's
    // processors and memory are added below whatever its status is.
    ++(node.status == "online"    ? status_.vxq_nodes.online
       : node.status == "offline" ? status_.vxq_nodes.offline
                                  : status_.vxq_nodes.unknown);
    add(status_.vxq_cpu_stats, node);
    add(status_.vxq_memory_stats, node.maxmem, node.mem);
  }

  // All nodes report a shared storage; its space counts once. One that is off knows no size.
  void operator()(const VxqStorageResource& storage) {
    ++(storage.status == "available" ? status_.storages.available : status_.storages.unknown);
    // The size is checked before the name is inserted, so a report without a size doesn't use up
    // the name: if n1 reports 0 and n2 reports 100 for the same shared storage, 100 is added once.
    // A storage that isn't shared is added for each node.
    if (!storage.shared || (storage.maxdisk > 0 && storages_.insert(storage.storage).second))
      add(status_.vxq_storage_stats, storage.maxdisk, storage.disk);
  }

  void operator()(const VxqNetworkResource& network) {
    auto* zone = std::get_if<NetworkZoneResource>(&network);
    // Only zones are counted; a fabric leaves the status untouched.
    if (!zone) return;
    using enum NetworkResourceStatus;
    if (zone->status == error) warn("SDN zone '{}' has an error", zone->network);
    SdnZoneCounts& zones = status_.sdn_zones;
    ++(zone->status == available ? zones.available
       : zone->status == pending ? zones.pending
       : zone->status == error   ? zones.error
                                 : zones.unknown);
  }

  void operator()(const DqzNodeResource& node) {
    // There is no status to look at: such a resource is made from the answer of the node itself.
    ++status_.dqz_nodes.online;
    add(status_.dqz_cpu_stats, node);
    add(status_.dqz_memory_stats, node.maxmem, node.mem);
  }

  void operator()(const DqzDatastoreResource& store) {
    DatastoreCounts& stores = status_.dqz_datastores;
    // Maintenance comes before the error: a datastore under maintenance gives no warning even if
    // it also reports an error.
    if (store.maintenance) {
      count(stores.under_maintenance);
    } else if (store.error) {
      warn("Datastore '{}': {}", store.name, *store.error);
    } else {
      ++stores.online;
    }
    // From here on the counts don't exclude one another or those above. The limit itself isn't
    // high yet: 0.8 is not counted, 0.9 is.
    if (store.usage > 0.8) count(stores.high_usage);
    if (store.backing_device) count(stores.removable);
    if (store.backend_type == "s3") count(stores.s3_backend);
    if (store.backend_type == "unknown") count(stores.unknown);
    add(status_.dqz_storage_stats, store.maxdisk, store.disk);
  }

 private:
  // A template counts as such whatever its status, and only running guests add their processors to
  // the allocated ones.
  void add_guest(GuestCounts& guests, const GuestResource& guest) {
    if (guest.is_template) {
      ++guests.templates;
    } else if (guest.status == "running") {
      ++guests.running;
      add(*status_.vxq_cpu_stats.allocated, guest.maxcpu);
    } else {
      ++(guest.status == "stopped" ? guests.stopped : guests.unknown);
    }
  }

  template <class... Texts>
  void warn(fmt::format_string<const Texts&...> message, const Texts&... texts) {
    remote_.messages.push_back(fmt::format(message, texts...));
    // Raises good to warning but leaves error alone, so a warning can't hide a failure.
    if (remote_.status == RemoteHealth::good) remote_.status = RemoteHealth::warning;
  }

  ResourcesStatus& status_;
  RemoteStatusEntry remote_;
  // Views of names inside the entry's resources, which therefore have to outlive the counter.
  std::set<std::string_view> storages_;
};

}  // namespace

ResourcesStatus count_resources(const std::vector<RemoteResourcesEntry>& entries) {
  ResourcesStatus status;
  // add_guest dereferences this optional, so it needs a value before the first guest is counted.
  status.vxq_cpu_stats.allocated = 0;
  for (const auto& entry : entries) {
    Counter counter(status, entry);
    if (!entry.error)  // else they are old
      for (const Resource& resource : entry.resources) std::visit(counter, resource);
    // A failed remote gets its line too, with the error as its message.
    status.remote_list.push_back(counter.finish());
  }
  // A remote may claim to use more than it has. Cutting the used part to the total keeps the
  // subtraction from wrapping: 12 used of 10 leaves 0.
  for (UsageStatistics* usage :
       {&status.vxq_memory_stats, &status.dqz_memory_stats, &status.vxq_storage_stats, &status.dqz_storage_stats})
    usage->avail = usage->total - std::min(usage->total, usage->used);
  return status;
}

}  // namespace server
