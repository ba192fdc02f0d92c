/*
 * Describes the kinds of resource that remotes report and answers common questions about them,
 * whatever their kind. The upper half holds the field tables and records. Below, facts() maps each
 * kind to one common form, and resource_local_id() builds on it; forget_status() and
 * datastore_property_words() work on the resource itself. The records can be defined outside the
 * namespace because their class name leads to zek, but the functions have to be inside it: outside
 * they would be new global functions.
 */
#include "zek-api-types/resources.hpp"

#include <fmt/ranges.h>

using namespace schema;
using namespace zek;

// Texts that several kinds have in common, kept in one place so that the same property reads the
// same everywhere.
static constexpr std::string_view kCpu = "Current CPU utilization",
                                  kMaxCpu = "Maximum CPU utilization (Number of CPUs)",
                                  kMemory = "Current memory usage", kMaxMemory = "System memory", kId = "Resource ID",
                                  kNode = "Cluster node name";
// A named constant because kTags refers to it by address.
static constexpr Schema kTag{StringSchema{.description = "A tag"}};
static constexpr ArraySchema kTags{.items = &kTag};

// Used for both virtual machines and containers, so a change here alters both. The fields point to
// members of GuestResource, which the two types share. is_template is named by hand, as "template"
// is a C++ keyword.
static constexpr Fields kGuest{field<&GuestResource::cpu>(kCpu),
                               field<&GuestResource::maxcpu>(kMaxCpu),
                               field<&GuestResource::disk>("Root disk usage"),
                               field<&GuestResource::maxdisk>("Root disk size"),
                               field<&GuestResource::id>(kId),
                               field<&GuestResource::maxmem>(kMaxMemory),
                               field<&GuestResource::mem>(kMemory),
                               field<&GuestResource::name>("Guest name"),
                               field<&GuestResource::node>(kNode),
                               field<&GuestResource::pool>("Pool name"),
                               field<&GuestResource::status>("Current status"),
                               field<&GuestResource::tags>("Tags", kTags).defaulted().unless_empty(),
                               field<&GuestResource::is_template>("Is template").named("template"),
                               field<&GuestResource::uptime>("Guest uptime"),
                               field<&GuestResource::vmid>("VMID")};

// A node of this kind reports its status as a field, in contrast to the DQZ node below.
static constexpr Fields kVxqNode{field<&VxqNodeResource::cgroup_mode>("CGroup Mode"),
                                 field<&VxqNodeResource::cpu>(kCpu),
                                 field<&VxqNodeResource::maxcpu>(kMaxCpu),
                                 field<&VxqNodeResource::id>(kId),
                                 field<&VxqNodeResource::maxmem>(kMaxMemory),
                                 field<&VxqNodeResource::mem>(kMemory),
                                 field<&VxqNodeResource::node>(kNode),
                                 field<&VxqNodeResource::uptime>("Node uptime"),
                                 field<&VxqNodeResource::status>("Node status"),
                                 field<&VxqNodeResource::level>("Subscription level")};

static constexpr Fields kVxqStorage{field<&VxqStorageResource::disk>("Storage usage"),
                                    field<&VxqStorageResource::maxdisk>("Storage size"),
                                    field<&VxqStorageResource::id>(kId),
                                    field<&VxqStorageResource::storage>("Storage name"),
                                    field<&VxqStorageResource::node>(kNode),
                                    field<&VxqStorageResource::status>("Storage status"),
                                    field<&VxqStorageResource::shared>("shared flag")};

// legacy has no description, but it matters: it selects the form of the id in resource_local_id().
static constexpr Fields kZone{field<&NetworkZoneResource::id>(kId),
                              field<&NetworkZoneResource::node>(kNode),
                              field<&NetworkZoneResource::network>("Name of the resource"),
                              field<&NetworkZoneResource::status>("SDN status"),
                              field<&NetworkZoneResource::zone_type>("Zone type"),
                              field<&NetworkZoneResource::legacy>()};

static constexpr Fields kFabric{field<&NetworkFabricResource::id>(kId), field<&NetworkFabricResource::node>(kNode),
                                field<&NetworkFabricResource::network>("Name of the resource"),
                                field<&NetworkFabricResource::status>("SDN status"),
                                field<&NetworkFabricResource::protocol>("faabric protocol")};

// There is no status among these fields. facts() derives one from uptime, and forget_status() has
// nothing to reset.
static constexpr Fields kDqzNode{field<&DqzNodeResource::cpu>(kCpu),
                                 field<&DqzNodeResource::maxcpu>(kMaxCpu),
                                 field<&DqzNodeResource::id>(kId),
                                 field<&DqzNodeResource::mem>(kMemory),
                                 field<&DqzNodeResource::maxmem>(kMaxMemory),
                                 field<&DqzNodeResource::name>("Node name"),
                                 field<&DqzNodeResource::uptime>("Uptime")};

// There is no status field here either; facts() derives one from maintenance. usage is a share of
// the whole, where 0.8 means 80 percent, and is what datastore_property_words() looks at.
static constexpr Fields kDatastore{field<&DqzDatastoreResource::id>(kId),
                                   field<&DqzDatastoreResource::maxdisk>("Total space"),
                                   field<&DqzDatastoreResource::disk>("Use space"),
                                   field<&DqzDatastoreResource::name>("Datastore name"),
                                   field<&DqzDatastoreResource::usage>("Datastore contents disk usage"),
                                   field<&DqzDatastoreResource::maintenance>("Datastore maintenance mode"),
                                   field<&DqzDatastoreResource::backing_device>("Datastore backing device"),
                                   field<&DqzDatastoreResource::backend_type>("Datastore backend type"),
                                   field<&DqzDatastoreResource::error>("Why the datastore can't be used")};

// The two guest types differ only in their description and their C++ type; the type is what lets
// std::visit tell them apart.
constinit const RecordOf<VxqQemuResource> VxqQemuResource::record{kGuest,
                                                                  {.description = "QEMU VM resource on a VXQ remote"}};
constinit const RecordOf<VxqLxcResource> VxqLxcResource::record{
    kGuest, {.description = "LXC container resource on a VXQ remote"}};
constinit const RecordOf<VxqNodeResource> VxqNodeResource::record{kVxqNode,
                                                                  {.description = "Node resource in a VXQ cluster"}};
constinit const RecordOf<VxqStorageResource> VxqStorageResource::record{
    kVxqStorage, {.description = "Storage resource in a VXQ remote"}};
constinit const RecordOf<NetworkZoneResource> NetworkZoneResource::record{kZone, {.description = "SDN Zone"}};
constinit const RecordOf<NetworkFabricResource> NetworkFabricResource::record{kFabric, {.description = "SDN Fabric"}};
constinit const RecordOf<DqzNodeResource> DqzNodeResource::record{kDqzNode,
                                                                  {.description = "DQZ node remote resource"}};
constinit const RecordOf<DqzDatastoreResource> DqzDatastoreResource::record{kDatastore,
                                                                            {.description = "DQZ datastore resource"}};

namespace zek {
namespace {

// Joins several lambdas into one object for std::visit. The using declaration brings all their
// call operators into one scope; without it a call would be ambiguous between the base classes.
template <class... F>
struct Overloaded : F... {
  using F::operator()...;
};

}  // namespace

// Brings each kind of resource to the same form: type, id, name, status and, where there is one,
// the guest or the kind of network. The guest pointer points into the resource, so the result must
// not outlive it. There is no catch-all lambda: a new kind of resource doesn't compile until it is
// handled here.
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
            // A network resource is itself a variant, hence the second visit. One generic lambda
            // is enough, because zones and fabrics have the same member names for all that is read
            // here.
            return std::visit(
                [&](const auto& it) {
                  // The nullptr fills the place of the guest so that the kind of network can
                  // follow it. The index relies on the fabric being the first alternative of the
                  // variant; in another order the two words would be swapped.
                  return ResourceFacts{ResourceType::network,      it.id,   it.network,
                                       schema::name_of(it.status), nullptr, network.index() == 0 ? "fabric" : "zone"};
                },
                network);
          },
          [](const DqzNodeResource& it) {
            // An uptime of 0 counts as offline, any positive one as online.
            return ResourceFacts{ResourceType::node, it.id, it.name, it.uptime > 0 ? "online" : "offline"};
          },
          [](const DqzDatastoreResource& it) {
            // Any maintenance mode that is set gives the same word, whatever the mode is.
            return ResourceFacts{ResourceType::datastore, it.id, it.name,
                                 it.maintenance ? "under-maintenance" : "online"};
          }},
      resource);
}

// Replaces the last known status with unknown and leaves all other members alone. Nodes and
// datastores of DQZ remotes stay as they are: facts() goes on deriving their status from uptime
// and maintenance.
void forget_status(Resource& resource) {
  // The lambdas with a named type win over the generic one at the end. The two empty ones are
  // needed, since the generic lambda would not compile for a type without a status.
  std::visit(Overloaded{[](DqzNodeResource&) {}, [](DqzDatastoreResource&) {},
                        [](VxqNetworkResource& network) {
                          std::visit([](auto& it) { it.status = NetworkResourceStatus::unknown; }, network);
                        },
                        [](auto& it) { it.status = "unknown"; }},
             resource);
}

// Builds an id from the kind and the names, without the remote, so ids of different remotes may be
// equal. The checks go from special to general: guests by number, then storages and networks with
// their node, then the rest.
std::string resource_local_id(const Resource& resource) {
  ResourceFacts known = facts(resource);
  std::string_view kind = schema::name_of(known.type);
  // The number is used and not the name, so renaming a guest keeps its id. A guest with vmid 100
  // gets its kind followed by /100.
  if (known.guest) return fmt::format("{}/{}", kind, known.guest->vmid);
  // The node is part of the id, so a storage called local on node1 and on node2 gives
  // storage/node1/local and storage/node2/local.
  if (auto* storage = std::get_if<VxqStorageResource>(&resource))
    return fmt::format("storage/{}/{}", storage->node, storage->storage);
  if (auto* network = std::get_if<VxqNetworkResource>(&resource)) {
    // Null for a fabric, which is why zone is tested before legacy is read.
    auto* zone = std::get_if<NetworkZoneResource>(network);
    // The return type is written out so that the view refers to the member itself. Without it the
    // lambda would return a copy, and the view would be left pointing to a destroyed string.
    std::string_view node = std::visit([](const auto& it) -> std::string_view { return it.node; }, *network);
    // A legacy zone z1 on node1 becomes sdn/node1/z1; any other becomes network/node1/zone/z1,
    // where the extra part keeps a zone and a fabric of the same name apart.
    if (zone && zone->legacy) return fmt::format("sdn/{}/{}", node, known.name);
    return fmt::format("network/{}/{}/{}", node, known.network_type, known.name);
  }
  // Only nodes and datastores get this far. A datastore is known by its bare name, a node by its
  // kind and name.
  return known.type == ResourceType::datastore ? std::string(known.name) : fmt::format("{}/{}", kind, known.name);
}

// Lists the notable properties of a datastore, separated by commas and in a fixed order. The
// result is empty for other kinds of resource and also for a datastore to which nothing applies.
std::string datastore_property_words(const Resource& resource) {
  auto* datastore = std::get_if<DqzDatastoreResource>(&resource);
  if (!datastore) return {};
  std::vector<std::string_view> words;
  if (datastore->backend_type) words.push_back(*datastore->backend_type);
  if (datastore->backing_device) words.push_back("removable");
  // Exactly 0.8 is not yet high. With a backend type s3, a backing device and a usage of 0.85, the
  // result is s3,removable,high-usage.
  if (datastore->usage > 0.8) words.push_back("high-usage");
  return fmt::to_string(fmt::join(words, ","));
}

}  // namespace zek
