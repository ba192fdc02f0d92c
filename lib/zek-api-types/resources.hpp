// What exists on the remotes: guests, nodes, storages, networks and datastores.
#pragma once
#include "schema/text_members.hpp"
#include "zek-api-types/enumerations.hpp"

namespace zek {

struct GuestResource {
  double cpu = 0, maxcpu = 0;
  std::uint64_t disk = 0, maxdisk = 0;
  std::string id;
  std::uint64_t maxmem = 0, mem = 0;
  std::string name, node, pool, status;
  std::vector<std::string> tags;
  bool is_template = false;
  std::uint64_t uptime = 0;
  std::uint32_t vmid = 0;
};
struct VxqQemuResource : GuestResource {
  static const schema::RecordOf<VxqQemuResource> record;
};
struct VxqLxcResource : GuestResource {
  static const schema::RecordOf<VxqLxcResource> record;
};

struct VxqNodeResource {
  std::int64_t cgroup_mode = 0;
  double cpu = 0, maxcpu = 0;
  std::string id;
  std::uint64_t maxmem = 0, mem = 0;
  std::string node;
  std::uint64_t uptime = 0;
  std::string status, level;

  static const schema::RecordOf<VxqNodeResource> record;
};

struct VxqStorageResource {
  std::uint64_t disk = 0, maxdisk = 0;
  std::string id, storage, node, status;
  bool shared = false;

  static const schema::RecordOf<VxqStorageResource> record;
};

enum class NetworkResourceStatus { available, error, pending, unknown };
constexpr auto words(NetworkResourceStatus) {
  return schema::enumeration({{"available"}, {.name = "ok", .alias = true}, {"error"}, {"pending"}, {"unknown"}});
}
constexpr NetworkResourceStatus otherwise(NetworkResourceStatus) { return NetworkResourceStatus::unknown; }

struct NetworkZoneResource {
  std::string id, node, network;
  NetworkResourceStatus status = NetworkResourceStatus::unknown;
  std::string zone_type;
  bool legacy = false;  // reported the way older clusters do

  static const schema::RecordOf<NetworkZoneResource> record;
};

struct NetworkFabricResource {
  std::string id, node, network;
  NetworkResourceStatus status = NetworkResourceStatus::unknown;
  std::string protocol;

  static const schema::RecordOf<NetworkFabricResource> record;
};

using VxqNetworkResource = std::variant<NetworkFabricResource, NetworkZoneResource>;

struct DqzNodeResource {
  double cpu = 0, maxcpu = 0;
  std::string id;
  std::uint64_t mem = 0, maxmem = 0;
  std::string name;
  std::uint64_t uptime = 0;

  static const schema::RecordOf<DqzNodeResource> record;
};

struct DqzDatastoreResource {
  std::string id;
  std::uint64_t maxdisk = 0, disk = 0;
  std::string name;
  double usage = 0;
  std::optional<std::string> maintenance, backing_device, backend_type, error;

  static const schema::RecordOf<DqzDatastoreResource> record;
};

using Resource = std::variant<VxqStorageResource, VxqQemuResource, VxqLxcResource, VxqNodeResource, VxqNetworkResource,
                              DqzNodeResource, DqzDatastoreResource>;
// Where nothing but the resources of one cluster occurs, they are tagged with shorter words.
using VxqResource =
    std::variant<VxqStorageResource, VxqQemuResource, VxqLxcResource, VxqNodeResource, VxqNetworkResource>;

// The same questions asked of every kind of resource. The texts belong to the resource.
struct ResourceFacts {
  ResourceType type;
  std::string_view id, name, status;
  const GuestResource* guest = nullptr;  // only guests have a pool, tags and templates
  std::string_view network_type = {};
};
ResourceFacts facts(const Resource& resource);

// Its status becomes "unknown", where it has one.
void forget_status(Resource& resource);

// How searches name a resource: "qemu/100", "storage/node1/local".
std::string resource_local_id(const Resource& resource);

// Words that searches find datastores by: "s3,removable,high-usage". Empty for everything else.
std::string datastore_property_words(const Resource& resource);

}  // namespace zek

template <>
struct schema::describe<zek::VxqNetworkResource> {
  static constexpr Union tagged{
      "NetworkResource", "network_type",
      std::array{EnumValueEntry{"fabric", "An SDN fabric."}, EnumValueEntry{"zone", "An SDN zone."}}, "",
      "VXQ Network resource type"};
};
template <>
struct schema::describe<zek::Resource> {
  static constexpr Union tagged{
      "Resource", "type",
      std::array{EnumValueEntry{"vxq-storage", "Storage resource in VXQ."},
                 EnumValueEntry{"vxq-qemu", "QEMU guest resource in VXQ."},
                 EnumValueEntry{"vxq-lxc", "LXC guest resource in VXQ."}, EnumValueEntry{"vxq-node", "A VXQ node."},
                 EnumValueEntry{"vxq-network", "Network in VXQ."}, EnumValueEntry{"dqz-node", "A DQZ node."},
                 EnumValueEntry{"dqz-datastore", "Datastore on a DQZ node."}},
      "A resource entry.", "Type of the object."};
};
template <>
struct schema::describe<zek::VxqResource> {
  static constexpr Union tagged{
      "VxqResource", "type",
      std::array{EnumValueEntry{"storage", "Storage resource in VXQ."},
                 EnumValueEntry{"qemu", "QEMU guest resource in VXQ."},
                 EnumValueEntry{"lxc", "LXC guest resource in VXQ."}, EnumValueEntry{"node", "A VXQ node."},
                 EnumValueEntry{"network", "Network in VXQ."}},
      "A VXQ resource entry.", "Type of the object."};
};
