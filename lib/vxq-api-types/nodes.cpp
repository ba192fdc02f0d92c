#include "vxq-api-types/nodes.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kClusterNodeIndexResponse{
    field<&ClusterNodeIndexResponse::cpu>("cpu", "CPU usage as a fraction."),
    field<&ClusterNodeIndexResponse::level>("level", "Support level."),
    field<&ClusterNodeIndexResponse::maxcpu>("maxcpu", "Number of CPUs."),
    field<&ClusterNodeIndexResponse::maxmem>("maxmem", "Memory size in bytes."),
    field<&ClusterNodeIndexResponse::mem>("mem", "Used memory in bytes."),
    field<&ClusterNodeIndexResponse::node>("node", "Name of the node."),
    field<&ClusterNodeIndexResponse::ssl_fingerprint>("ssl_fingerprint", "Fingerprint of the node's certificate."),
    field<&ClusterNodeIndexResponse::status>("status", "Whether the cluster reaches the node."),
    field<&ClusterNodeIndexResponse::uptime>("uptime", "Seconds since the start.")};
constinit const RecordOf<ClusterNodeIndexResponse> ClusterNodeIndexResponse::record{
    "ClusterNodeIndexResponse", "A node of a hypervisor cluster.", kClusterNodeIndexResponse, {.lenient = true}};

static constexpr Fields kNodeStatusBootInfo{
    field<&NodeStatusBootInfo::mode>("mode", "Through which firmware the system got booted."),
    field<&NodeStatusBootInfo::secureboot>("secureboot",
                                           "Whether the system booted in secure mode; only said of efi.")};
constinit const RecordOf<NodeStatusBootInfo> NodeStatusBootInfo::record{
    "NodeStatusBootInfo", "Meta-information about the boot mode.", kNodeStatusBootInfo, {.lenient = true}};

static constexpr Fields kNodeStatusCpuinfo{
    field<&NodeStatusCpuinfo::cores>("cores", "The number of physical cores of the CPU."),
    field<&NodeStatusCpuinfo::cpus>("cpus", "The number of logical threads of the CPU."),
    field<&NodeStatusCpuinfo::model>("model", "The CPU model"),
    field<&NodeStatusCpuinfo::sockets>("sockets", "The number of CPU sockets.")};
constinit const RecordOf<NodeStatusCpuinfo> NodeStatusCpuinfo::record{
    "NodeStatusCpuinfo", "Object.", kNodeStatusCpuinfo, {.lenient = true}};

static constexpr Fields kNodeStatusCurrentKernel{
    field<&NodeStatusCurrentKernel::machine>("machine", "Hardware (architecture) type"),
    field<&NodeStatusCurrentKernel::release>("release", "OS kernel release."),
    field<&NodeStatusCurrentKernel::sysname>("sysname", "OS kernel name."),
    field<&NodeStatusCurrentKernel::version>("version", "OS kernel version with build info")};
constinit const RecordOf<NodeStatusCurrentKernel> NodeStatusCurrentKernel::record{
    "NodeStatusCurrentKernel",
    "Meta-information about the currently booted kernel of this node.",
    kNodeStatusCurrentKernel,
    {.lenient = true}};

static constexpr Fields kNodeStatusMemory{
    field<&NodeStatusMemory::available>("available", "The available memory in bytes."),
    field<&NodeStatusMemory::free>("free", "The free memory in bytes."),
    field<&NodeStatusMemory::total>("total", "The total memory in bytes."),
    field<&NodeStatusMemory::used>("used", "The used memory in bytes.")};
constinit const RecordOf<NodeStatusMemory> NodeStatusMemory::record{
    "NodeStatusMemory", "Object.", kNodeStatusMemory, {.lenient = true}};

static constexpr Fields kNodeStatusRootfs{
    field<&NodeStatusRootfs::avail>("avail", "The available bytes in the root filesystem."),
    field<&NodeStatusRootfs::free>("free", "The free bytes on the root filesystem."),
    field<&NodeStatusRootfs::total>("total", "The total size of the root filesystem in bytes."),
    field<&NodeStatusRootfs::used>("used", "The used bytes in the root filesystem.")};
constinit const RecordOf<NodeStatusRootfs> NodeStatusRootfs::record{
    "NodeStatusRootfs", "Object.", kNodeStatusRootfs, {.lenient = true}};

static constexpr Fields kNodeStatus{
    field<&NodeStatus::boot_info>("boot-info"),
    field<&NodeStatus::cpu>("cpu", "The current cpu usage."),
    field<&NodeStatus::cpuinfo>("cpuinfo"),
    field<&NodeStatus::current_kernel>("current-kernel"),
    field<&NodeStatus::loadavg>("loadavg", "An array of load avg for 1, 5 and 15 minutes respectively."),
    field<&NodeStatus::memory>("memory"),
    field<&NodeStatus::vxqversion>("vxqversion", "The VXQ version string."),
    field<&NodeStatus::rootfs>("rootfs"),
    others<&NodeStatus::additional_properties>()};
constinit const RecordOf<NodeStatus> NodeStatus::record{"NodeStatus", "Object.", kNodeStatus, {.lenient = true}};

static constexpr Fields kNodeConfig{field<&NodeConfig::acme>("acme"),
                                    field<&NodeConfig::ballooning_target>("ballooning-target"),
                                    field<&NodeConfig::description>("description"),
                                    field<&NodeConfig::digest>("digest"),
                                    field<&NodeConfig::location>("location"),
                                    field<&NodeConfig::startall_onboot_delay>("startall-onboot-delay"),
                                    field<&NodeConfig::wakeonlan>("wakeonlan"),
                                    family<&NodeConfig::acmedomain>("acmedomain", 6, "")};
constinit const RecordOf<NodeConfig> NodeConfig::record{"NodeConfig", "Object.", kNodeConfig, {.lenient = true}};

static constexpr Fields kUpdateNodeConfig{kNodeConfig, field<&UpdateNodeConfig::remove>("delete")};
constinit const RecordOf<UpdateNodeConfig> UpdateNodeConfig::record{"UpdateNodeConfig", "", kUpdateNodeConfig};

static constexpr Fields kNodeSubscriptionInfo{field<&NodeSubscriptionInfo::checktime>("checktime"),
                                              field<&NodeSubscriptionInfo::key>("key"),
                                              field<&NodeSubscriptionInfo::level>("level"),
                                              field<&NodeSubscriptionInfo::message>("message"),
                                              field<&NodeSubscriptionInfo::nextduedate>("nextduedate"),
                                              field<&NodeSubscriptionInfo::productname>("productname"),
                                              field<&NodeSubscriptionInfo::regdate>("regdate"),
                                              field<&NodeSubscriptionInfo::serverid>("serverid"),
                                              field<&NodeSubscriptionInfo::signature>("signature"),
                                              field<&NodeSubscriptionInfo::sockets>("sockets"),
                                              field<&NodeSubscriptionInfo::status>("status"),
                                              field<&NodeSubscriptionInfo::url>("url")};
constinit const RecordOf<NodeSubscriptionInfo> NodeSubscriptionInfo::record{
    "NodeSubscriptionInfo", "Object.", kNodeSubscriptionInfo, {.lenient = true}};

static constexpr Fields kUpdateNodeAptDatabase{field<&UpdateNodeAptDatabase::notify>("notify"),
                                               field<&UpdateNodeAptDatabase::quiet>("quiet")};
constinit const RecordOf<UpdateNodeAptDatabase> UpdateNodeAptDatabase::record{"UpdateNodeAptDatabase", "",
                                                                              kUpdateNodeAptDatabase};

static constexpr Fields kOpenNodeTermproxy{field<&OpenNodeTermproxy::cmd>("cmd"),
                                           field<&OpenNodeTermproxy::cmd_opts>("cmd-opts")};
constinit const RecordOf<OpenNodeTermproxy> OpenNodeTermproxy::record{"OpenNodeTermproxy", "", kOpenNodeTermproxy};

static constexpr Fields kNodeShellTicket{field<&NodeShellTicket::port>("port"),
                                         field<&NodeShellTicket::ticket>("ticket"),
                                         field<&NodeShellTicket::upid>("upid"), field<&NodeShellTicket::user>("user")};
constinit const RecordOf<NodeShellTicket> NodeShellTicket::record{
    "NodeShellTicket", "Object.", kNodeShellTicket, {.lenient = true}};
