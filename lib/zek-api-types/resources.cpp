#include "zek-api-types/resources.hpp"

#include <fmt/ranges.h>

using namespace schema;
using namespace zek;

static constexpr std::string_view kCpu = "Current CPU utilization",
                                  kMaxCpu = "Maximum CPU utilization (Number of CPUs)",
                                  kMemory = "Current memory usage", kMaxMemory = "System memory", kId = "Resource ID",
                                  kNode = "Cluster node name";
static constexpr Schema kTag{StringSchema{.description = "A tag"}};
static constexpr ArraySchema kTags{.items = &kTag};

static constexpr Fields kGuest{field<&GuestResource::cpu>("cpu", kCpu),
                               field<&GuestResource::maxcpu>("maxcpu", kMaxCpu),
                               field<&GuestResource::disk>("disk", "Root disk usage"),
                               field<&GuestResource::maxdisk>("maxdisk", "Root disk size"),
                               field<&GuestResource::id>("id", kId),
                               field<&GuestResource::maxmem>("maxmem", kMaxMemory),
                               field<&GuestResource::mem>("mem", kMemory),
                               field<&GuestResource::name>("name", "Guest name"),
                               field<&GuestResource::node>("node", kNode),
                               field<&GuestResource::pool>("pool", "Pool name"),
                               field<&GuestResource::status>("status", "Current status"),
                               field<&GuestResource::tags>("tags", "Tags", kTags).defaulted().unless_empty(),
                               field<&GuestResource::is_template>("template", "Is template"),
                               field<&GuestResource::uptime>("uptime", "Guest uptime"),
                               field<&GuestResource::vmid>("vmid", "VMID")};

static constexpr Fields kVxqNode{field<&VxqNodeResource::cgroup_mode>("cgroup-mode", "CGroup Mode"),
                                 field<&VxqNodeResource::cpu>("cpu", kCpu),
                                 field<&VxqNodeResource::maxcpu>("maxcpu", kMaxCpu),
                                 field<&VxqNodeResource::id>("id", kId),
                                 field<&VxqNodeResource::maxmem>("maxmem", kMaxMemory),
                                 field<&VxqNodeResource::mem>("mem", kMemory),
                                 field<&VxqNodeResource::node>("node", kNode),
                                 field<&VxqNodeResource::uptime>("uptime", "Node uptime"),
                                 field<&VxqNodeResource::status>("status", "Node status"),
                                 field<&VxqNodeResource::level>("level", "Subscription level")};

static constexpr Fields kVxqStorage{field<&VxqStorageResource::disk>("disk", "Storage usage"),
                                    field<&VxqStorageResource::maxdisk>("maxdisk", "Storage size"),
                                    field<&VxqStorageResource::id>("id", kId),
                                    field<&VxqStorageResource::storage>("storage", "Storage name"),
                                    field<&VxqStorageResource::node>("node", kNode),
                                    field<&VxqStorageResource::status>("status", "Storage status"),
                                    field<&VxqStorageResource::shared>("shared", "shared flag")};

static constexpr Fields kZone{field<&NetworkZoneResource::id>("id", kId),
                              field<&NetworkZoneResource::node>("node", kNode),
                              field<&NetworkZoneResource::network>("network", "Name of the resource"),
                              field<&NetworkZoneResource::status>("status", "SDN status"),
                              field<&NetworkZoneResource::zone_type>("zone-type", "Zone type"),
                              field<&NetworkZoneResource::legacy>("legacy", "legacy")};

static constexpr Fields kFabric{field<&NetworkFabricResource::id>("id", kId),
                                field<&NetworkFabricResource::node>("node", kNode),
                                field<&NetworkFabricResource::network>("network", "Name of the resource"),
                                field<&NetworkFabricResource::status>("status", "SDN status"),
                                field<&NetworkFabricResource::protocol>("protocol", "faabric protocol")};

static constexpr Fields kDqzNode{field<&DqzNodeResource::cpu>("cpu", kCpu),
                                 field<&DqzNodeResource::maxcpu>("maxcpu", kMaxCpu),
                                 field<&DqzNodeResource::id>("id", kId),
                                 field<&DqzNodeResource::mem>("mem", kMemory),
                                 field<&DqzNodeResource::maxmem>("maxmem", kMaxMemory),
                                 field<&DqzNodeResource::name>("name", "Node name"),
                                 field<&DqzNodeResource::uptime>("uptime", "Uptime")};

static constexpr Fields kDatastore{
    field<&DqzDatastoreResource::id>("id", kId),
    field<&DqzDatastoreResource::maxdisk>("maxdisk", "Total space"),
    field<&DqzDatastoreResource::disk>("disk", "Use space"),
    field<&DqzDatastoreResource::name>("name", "Datastore name"),
    field<&DqzDatastoreResource::usage>("usage", "Datastore contents disk usage"),
    field<&DqzDatastoreResource::maintenance>("maintenance", "Datastore maintenance mode"),
    field<&DqzDatastoreResource::backing_device>("backing-device", "Datastore backing device"),
    field<&DqzDatastoreResource::backend_type>("backend-type", "Datastore backend type")};

constinit const RecordOf<VxqQemuResource> VxqQemuResource::record{"VxqQemuResource", "QEMU VM resource on a VXQ remote",
                                                                  kGuest};
constinit const RecordOf<VxqLxcResource> VxqLxcResource::record{"VxqLxcResource",
                                                                "LXC container resource on a VXQ remote", kGuest};
constinit const RecordOf<VxqNodeResource> VxqNodeResource::record{"VxqNodeResource", "Node resource in a VXQ cluster",
                                                                  kVxqNode};
constinit const RecordOf<VxqStorageResource> VxqStorageResource::record{
    "VxqStorageResource", "Storage resource in a VXQ remote", kVxqStorage};
constinit const RecordOf<NetworkZoneResource> NetworkZoneResource::record{"NetworkZoneResource", "SDN Zone", kZone};
constinit const RecordOf<NetworkFabricResource> NetworkFabricResource::record{"NetworkFabricResource", "SDN Fabric",
                                                                              kFabric};
constinit const RecordOf<DqzNodeResource> DqzNodeResource::record{"DqzNodeResource", "DQZ node remote resource",
                                                                  kDqzNode};
constinit const RecordOf<DqzDatastoreResource> DqzDatastoreResource::record{"DqzDatastoreResource",
                                                                            "DQZ datastore resource", kDatastore};

namespace zek {
namespace {

template <class... F>
struct Overloaded : F... {
  using F::operator()...;
};

}  // namespace

ResourceFacts facts(const Resource& resource) {
  return std::visit(
      Overloaded{
          [](const VxqStorageResource& it) {
            return ResourceFacts{ResourceType::storage, it.id, it.storage, it.status};
          },
          [](const VxqQemuResource& it) { return ResourceFacts{ResourceType::qemu, it.id, it.name, it.status, &it}; },
          [](const VxqLxcResource& it) { return ResourceFacts{ResourceType::lxc, it.id, it.name, it.status, &it}; },
          [](const VxqNodeResource& it) { return ResourceFacts{ResourceType::node, it.id, it.node, it.status}; },
          [](const VxqNetworkResource& network) {
            return std::visit(
                [&](const auto& it) {
                  return ResourceFacts{ResourceType::network,      it.id,   it.network,
                                       schema::name_of(it.status), nullptr, network.index() == 0 ? "fabric" : "zone"};
                },
                network);
          },
          [](const DqzNodeResource& it) {
            return ResourceFacts{ResourceType::node, it.id, it.name, it.uptime > 0 ? "online" : "offline"};
          },
          [](const DqzDatastoreResource& it) {
            return ResourceFacts{ResourceType::datastore, it.id, it.name,
                                 it.maintenance ? "under-maintenance" : "online"};
          }},
      resource);
}

std::string resource_local_id(const Resource& resource) {
  ResourceFacts known = facts(resource);
  std::string_view kind = schema::name_of(known.type);
  if (known.guest) return fmt::format("{}/{}", kind, known.guest->vmid);
  if (auto* storage = std::get_if<VxqStorageResource>(&resource))
    return fmt::format("storage/{}/{}", storage->node, storage->storage);
  if (auto* network = std::get_if<VxqNetworkResource>(&resource)) {
    auto* zone = std::get_if<NetworkZoneResource>(network);
    std::string_view node = std::visit([](const auto& it) -> std::string_view { return it.node; }, *network);
    if (zone && zone->legacy) return fmt::format("sdn/{}/{}", node, known.name);
    return fmt::format("network/{}/{}/{}", node, known.network_type, known.name);
  }
  return known.type == ResourceType::datastore ? std::string(known.name) : fmt::format("{}/{}", kind, known.name);
}

std::string datastore_property_words(const Resource& resource) {
  auto* datastore = std::get_if<DqzDatastoreResource>(&resource);
  if (!datastore) return {};
  std::vector<std::string_view> words;
  if (datastore->backend_type) words.push_back(*datastore->backend_type);
  if (datastore->backing_device) words.push_back("removable");
  if (datastore->usage > 0.8) words.push_back("high-usage");
  return fmt::to_string(fmt::join(words, ","));
}

}  // namespace zek
