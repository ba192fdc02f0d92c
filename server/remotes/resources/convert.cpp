/*
 * Turns what a remote reports into the system's resources. convert_cluster_resource picks a helper
 * by the type text of the entry and gives nothing for a type that has no helper; the two dqz
 * functions build their resource straight from a node status or a datastore's usage. Texts are
 * moved out of the entry, so an id that needs one of them is built before that text is taken. Ids
 * begin with "remote/" and the remote's name, which keeps equal ids of two remotes apart.
 */
#include "server/remotes/resources/convert.hpp"

#include <cmath>

#include "logging/log.hpp"

using namespace zek;

namespace server {
namespace {

// The text of an id, and of what remotes leave out.
template <class... Parts>
std::string id_of(std::string_view remote, Parts&&... parts) {
  std::string id("remote/");
  // Puts a "/" before each part: the remote "r1" with "guest" and "100" gives
  // "remote/r1/guest/100".
  id.append(remote);
  ((id.append("/"), id.append(parts)), ...);
  return id;
}
// Moves the text out but leaves the optional engaged, so a member can be taken only once and must
// not be read afterwards.
std::string take(std::optional<std::string>& text) { return text ? std::move(*text) : std::string(); }

// A number that is none would be stored as null and never be read again.
double finite(std::optional<double> number) { return number && std::isfinite(*number) ? *number : 0; }

// The cast would turn a negative number into a huge one, so it is raised to 0 first: -1 gives 0,
// not 2^64 - 1.
std::uint64_t count(std::optional<std::int64_t> number) {
  return static_cast<std::uint64_t>(std::max<std::int64_t>(number.value_or(0), 0));
}

// Cuts at each ";", "," or space and drops empty pieces: "a;b, c;;" gives "a", "b" and "c", and
// ";;" gives no tags.
std::vector<std::string> split_tags(std::string_view text) {
  std::vector<std::string> tags;
  while (!text.empty()) {
    std::size_t end = std::min(text.find_first_of(";, "), text.size());
    if (end > 0) tags.emplace_back(text.substr(0, end));
    // Behind the last tag there may be no separator. Then end is the size of the text, and
    // removing end + 1 characters would be undefined behaviour.
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return tags;
}

// Builds the part that both kinds of guests share. The id comes from the vmid and not from the
// entry's own id, so "qemu/100" becomes "remote/r1/guest/100"; without a vmid it ends in
// "guest/0".
GuestResource guest(std::string_view remote, vxq::ClusterResource& entry) {
  std::uint32_t vmid = entry.vmid.value_or(0);
  return {.cpu = finite(entry.cpu),
          .maxcpu = finite(entry.maxcpu),
          .disk = entry.disk.value_or(0),
          .maxdisk = entry.maxdisk.value_or(0),
          .id = id_of(remote, "guest", std::to_string(vmid)),
          .maxmem = count(entry.maxmem),
          .mem = entry.mem.value_or(0),
          .name = take(entry.name),
          .node = take(entry.node),
          .pool = take(entry.pool),
          .status = take(entry.status),
          .tags = split_tags(entry.tags.value_or("")),
          .is_template = entry.is_template.value_or(false),
          .uptime = count(entry.uptime),
          .vmid = vmid};
}

// The members are initialized in the order written here, so the id still finds the node's name,
// which is moved out further down.
VxqNodeResource node(std::string_view remote, vxq::ClusterResource& entry) {
  return {.cgroup_mode = entry.cgroup_mode.value_or(0),
          .cpu = finite(entry.cpu),
          .maxcpu = finite(entry.maxcpu),
          .id = id_of(remote, "node", entry.node.value_or("")),
          .maxmem = count(entry.maxmem),
          .mem = entry.mem.value_or(0),
          .node = take(entry.node),
          .uptime = count(entry.uptime),
          .status = take(entry.status),
          .level = take(entry.level)};
}

// Keeps the entry's own id whole: "storage/n1/local" becomes "remote/r1/storage/n1/local".
VxqStorageResource storage(std::string_view remote, vxq::ClusterResource& entry) {
  return {.disk = entry.disk.value_or(0),
          .maxdisk = entry.maxdisk.value_or(0),
          .id = id_of(remote, entry.id),
          .storage = take(entry.storage),
          .node = take(entry.node),
          .status = take(entry.status),
          .shared = entry.shared.value_or(false)};
}

// Older clusters report their zones as a type of its own, under another member.
std::optional<Resource> network(std::string_view remote, vxq::ClusterResource& entry) {
  bool legacy = entry.type == "sdn";
  // A missing status and one that the enumeration doesn't know, such as "deleted", both become
  // unknown instead of failing the entry.
  auto status =
      schema::from_name<NetworkResourceStatus>(entry.status.value_or("")).value_or(NetworkResourceStatus::unknown);
  // The id gets an extra "sdn" before the entry's own: "sdn/n1/zone1" becomes
  // "remote/r1/sdn/sdn/n1/zone1". The name of the zone is read from the member sdn, not from
  // network.
  if (legacy)
    return NetworkZoneResource{
        id_of(remote, "sdn", entry.id), take(entry.node), take(entry.sdn), status, take(entry.zone_type), true};
  if (!entry.network_type) return std::nullopt;
  std::string id = id_of(remote, entry.id);
  if (*entry.network_type == "zone")
    return NetworkZoneResource{std::move(id), take(entry.node),      take(entry.network),
                               status,        take(entry.zone_type), false};
  if (*entry.network_type == "fabric")
    return NetworkFabricResource{std::move(id), take(entry.node), take(entry.network), status, take(entry.protocol)};
  // A kind other than zone and fabric costs only its own entry; the rest of the list is still
  // converted.
  logging::debug("ignoring unknown network type variant {}", entry.network_type->view());
  return std::nullopt;
}

}  // namespace

// Takes the entry by value, since the helpers empty its texts.
std::optional<Resource> convert_cluster_resource(std::string_view remote, vxq::ClusterResource entry) {
  if (entry.type == "qemu") return VxqQemuResource{guest(remote, entry)};
  if (entry.type == "lxc") return VxqLxcResource{guest(remote, entry)};
  if (entry.type == "node") return node(remote, entry);
  if (entry.type == "storage") return storage(remote, entry);
  if (entry.type == "sdn" || entry.type == "network") return network(remote, entry);
  return std::nullopt;
}

// A server reports only itself here, so name and id end are fixed to "localhost" and the remote's
// name alone tells two such nodes apart.
DqzNodeResource dqz_node_resource(std::string_view remote, const dqz::NodeStatus& status) {
  return {.cpu = finite(status.cpu),
          .maxcpu = static_cast<double>(status.cpuinfo.cpus),
          .id = id_of(remote, "node", "localhost"),
          .mem = status.memory.used,
          .maxmem = status.memory.total,
          .name = "localhost",
          .uptime = status.uptime};
}

DqzDatastoreResource dqz_datastore_resource(std::string_view remote, dqz::DataStoreStatusListItem usage,
                                            const dqz::DataStoreConfig* config) {
  std::uint64_t total = usage.total.value_or(0), used = usage.used.value_or(0);
  // The id must come first, because the name moves usage.store away. The usage is a fraction of
  // the total, 80 of 100 being 0.8, and 0 where the total is 0 or missing, which avoids a division
  // by zero.
  DqzDatastoreResource store{.id = id_of(remote, "datastore", usage.store),
                             .maxdisk = total,
                             .disk = used,
                             .name = std::move(usage.store),
                             .usage = total > 0 ? static_cast<double>(used) / static_cast<double>(total) : 0,
                             .error = std::move(usage.error)};
  // Without a configuration, maintenance, backing device and backend type keep their defaults.
  if (!config) return store;
  store.maintenance = config->maintenance_mode;
  store.backing_device = config->backing_device;
  if (config->backend) {
    // A backend text that can't be parsed marks this one datastore as "unknown" instead of ending
    // the conversion. A type other than "s3" leaves the default in place.
    try {
      if (dqz::parse_datastore_backend_config(*config->backend).type == "s3") store.backend_type = "s3";
    } catch (const Error&) {
      store.backend_type = "unknown";
    }
  }
  return store;
}

}  // namespace server
