/*
 * Ties the structs about a cluster's nodes to their names in the API: the list of nodes, the
 * state, configuration and subscription of one node, and what is exchanged for package lists and
 * terminals. The parts of a node's state have tables and records of their own, and the struct for
 * the whole state is composed of them. The table for updating a configuration takes in the one for
 * the configuration itself, so an entry added there reaches both records. Tables therefore have to
 * stand above whatever uses them.
 */
#include "vxq-api-types/nodes.hpp"

#include "schema/formats.hpp"

using namespace schema;
using namespace vxq;

// cpu is a fraction, so 0.25 means 25 percent, while mem and maxmem are amounts in bytes: 4 GiB
// used of 16 GiB has to be divided to get the same 0.25. The name of the node is the only entry
// with a format. ssl_fingerprint keeps its underscore through the struct's flag.
static constexpr Fields kClusterNodeIndexResponse{
    field<&ClusterNodeIndexResponse::cpu>("CPU usage as a fraction."),
    field<&ClusterNodeIndexResponse::level>("Support level."),
    field<&ClusterNodeIndexResponse::maxcpu>("Number of CPUs."),
    field<&ClusterNodeIndexResponse::maxmem>("Memory size in bytes."),
    field<&ClusterNodeIndexResponse::mem>("Used memory in bytes."),
    field<&ClusterNodeIndexResponse::node>("Name of the node.", StringSchema{.format = &node_name_pattern}),
    field<&ClusterNodeIndexResponse::ssl_fingerprint>("Fingerprint of the node's certificate."),
    field<&ClusterNodeIndexResponse::status>("Whether the cluster reaches the node."),
    field<&ClusterNodeIndexResponse::uptime>("Seconds since the start.")};
constinit const RecordOf<ClusterNodeIndexResponse> ClusterNodeIndexResponse::record{
    kClusterNodeIndexResponse, {.description = "A node of a hypervisor cluster."}};

// The default in the schema tells what a missing secureboot means, namely false. The member is an
// optional all the same, so code can still tell a missing value from a stated false.
static constexpr Fields kNodeStatusBootInfo{
    field<&NodeStatusBootInfo::mode>("Through which firmware the system got booted."),
    field<&NodeStatusBootInfo::secureboot>("Whether the system booted in secure mode; only said of efi.",
                                           BooleanSchema{.default_value = false})};
constinit const RecordOf<NodeStatusBootInfo> NodeStatusBootInfo::record{
    kNodeStatusBootInfo, {.description = "Meta-information about the boot mode."}};

// cpus counts threads and cores counts physical cores, so the two differ where a core runs more
// than one thread: 8 cores with two threads each give 16 cpus.
static constexpr Fields kNodeStatusCpuinfo{field<&NodeStatusCpuinfo::cores>("The number of physical cores of the CPU."),
                                           field<&NodeStatusCpuinfo::cpus>("The number of logical threads of the CPU."),
                                           field<&NodeStatusCpuinfo::model>("The CPU model"),
                                           field<&NodeStatusCpuinfo::sockets>("The number of CPU sockets.")};
constinit const RecordOf<NodeStatusCpuinfo> NodeStatusCpuinfo::record{kNodeStatusCpuinfo};

static constexpr Fields kNodeStatusCurrentKernel{
    field<&NodeStatusCurrentKernel::machine>("Hardware (architecture) type"),
    field<&NodeStatusCurrentKernel::release>("OS kernel release."),
    field<&NodeStatusCurrentKernel::sysname>("OS kernel name."),
    field<&NodeStatusCurrentKernel::version>("OS kernel version with build info")};
constinit const RecordOf<NodeStatusCurrentKernel> NodeStatusCurrentKernel::record{
    kNodeStatusCurrentKernel, {.description = "Meta-information about the currently booted kernel of this node."}};

static constexpr Fields kNodeStatusMemory{field<&NodeStatusMemory::available>("The available memory in bytes."),
                                          field<&NodeStatusMemory::free>("The free memory in bytes."),
                                          field<&NodeStatusMemory::total>("The total memory in bytes."),
                                          field<&NodeStatusMemory::used>("The used memory in bytes.")};
constinit const RecordOf<NodeStatusMemory> NodeStatusMemory::record{kNodeStatusMemory};

// avail and free are separate figures, because file systems can hold back blocks for the
// superuser. Don't work out avail as total minus used.
static constexpr Fields kNodeStatusRootfs{
    field<&NodeStatusRootfs::avail>("The available bytes in the root filesystem."),
    field<&NodeStatusRootfs::free>("The free bytes on the root filesystem."),
    field<&NodeStatusRootfs::total>("The total size of the root filesystem in bytes."),
    field<&NodeStatusRootfs::used>("The used bytes in the root filesystem.")};
constinit const RecordOf<NodeStatusRootfs> NodeStatusRootfs::record{kNodeStatusRootfs};

// boot_info and current_kernel are not spelled out, and the struct doesn't keep underscores, so
// their names follow the default rule. others<> names no single member: it hands over
// additional_properties as the place for what the entries above it don't name.
static constexpr Fields kNodeStatus{
    field<&NodeStatus::boot_info>(),
    field<&NodeStatus::cpu>("The current cpu usage."),
    members<&NodeStatus::cpuinfo, &NodeStatus::current_kernel>,
    field<&NodeStatus::loadavg>("An array of load avg for 1, 5 and 15 minutes respectively."),
    field<&NodeStatus::memory>(),
    field<&NodeStatus::vxqversion>("The VXQ version string."),
    field<&NodeStatus::rootfs>(),
    others<&NodeStatus::additional_properties>()};
constinit const RecordOf<NodeStatus> NodeStatus::record{kNodeStatus};

// family<> ties the one member acmedomain to a numbered group of six names. The entries state no
// limits of their own, but the types set an upper bound: ballooning_target can't hold more than
// 255 and startall_onboot_delay no more than 65535.
static constexpr Fields kNodeConfig{
    members<&NodeConfig::acme, &NodeConfig::ballooning_target, &NodeConfig::description, &NodeConfig::digest,
            &NodeConfig::location, &NodeConfig::startall_onboot_delay, &NodeConfig::wakeonlan>,
    family<&NodeConfig::acmedomain>(6)};
constinit const RecordOf<NodeConfig> NodeConfig::record{kNodeConfig};

// UpdateNodeConfig inherits the members that kNodeConfig points to, so that table can be taken in
// unchanged. Only the list of names to delete is added, under a member called remove because
// delete is a C++ keyword.
static constexpr Fields kUpdateNodeConfig{kNodeConfig, field<&UpdateNodeConfig::remove>().named("delete")};
// Hides the record inherited from NodeConfig. Code that names the base type gets the record
// without delete.
constinit const RecordOf<UpdateNodeConfig> UpdateNodeConfig::record{kUpdateNodeConfig};

// Gives names only, taken from the identifiers, so renaming a member here changes the API's name
// too.
constinit const RecordOf<NodeSubscriptionInfo> NodeSubscriptionInfo::record{
    members<&NodeSubscriptionInfo::checktime, &NodeSubscriptionInfo::key, &NodeSubscriptionInfo::level,
            &NodeSubscriptionInfo::message, &NodeSubscriptionInfo::nextduedate, &NodeSubscriptionInfo::productname,
            &NodeSubscriptionInfo::regdate, &NodeSubscriptionInfo::serverid, &NodeSubscriptionInfo::signature,
            &NodeSubscriptionInfo::sockets, &NodeSubscriptionInfo::status, &NodeSubscriptionInfo::url>};

constinit const RecordOf<UpdateNodeAptDatabase> UpdateNodeAptDatabase::record{
    members<&UpdateNodeAptDatabase::notify, &UpdateNodeAptDatabase::quiet>};

// cmd_opts goes by the default rule for names, as the struct doesn't keep underscores.
constinit const RecordOf<OpenNodeTermproxy> OpenNodeTermproxy::record{
    members<&OpenNodeTermproxy::cmd, &OpenNodeTermproxy::cmd_opts>};

constinit const RecordOf<NodeShellTicket> NodeShellTicket::record{
    members<&NodeShellTicket::port, &NodeShellTicket::ticket, &NodeShellTicket::upid, &NodeShellTicket::user>};
