#include "vxq-api-types/cluster.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kClusterResource{
    field<&ClusterResource::cgroup_mode>("cgroup-mode", "The control group version of the node."),
    field<&ClusterResource::content>("content", "Kinds of content that the storage may hold."),
    field<&ClusterResource::cpu>("cpu", "CPU usage as a fraction."),
    field<&ClusterResource::disk>("disk", "Used disk space in bytes."),
    field<&ClusterResource::diskread>("diskread", "Bytes read from the guest's disks since its start."),
    field<&ClusterResource::diskwrite>("diskwrite", "Bytes written to the guest's disks since its start."),
    field<&ClusterResource::hastate>("hastate", "High availability state of the guest."),
    field<&ClusterResource::host_arch>("host-arch", "Architecture of the node."),
    field<&ClusterResource::id>("id", "Identifies the resource within its cluster."),
    field<&ClusterResource::level>("level", "Support level of the node."),
    field<&ClusterResource::lock>("lock", "What keeps the guest locked."),
    field<&ClusterResource::maxcpu>("maxcpu", "Number of CPUs."),
    field<&ClusterResource::maxdisk>("maxdisk", "Size of the storage or root disk in bytes."),
    field<&ClusterResource::maxmem>("maxmem", "Memory size in bytes."),
    field<&ClusterResource::mem>("mem", "Used memory in bytes."),
    field<&ClusterResource::memhost>("memhost", "Memory that the guest uses on its node, in bytes."),
    field<&ClusterResource::name>("name", "Name of the resource."),
    field<&ClusterResource::netin>("netin", "Bytes received by the guest since its start."),
    field<&ClusterResource::netout>("netout", "Bytes sent by the guest since its start."),
    field<&ClusterResource::network>("network", "Name of the network."),
    field<&ClusterResource::network_type>("network-type", "Kind of the network."),
    field<&ClusterResource::node>("node", "The node that the resource is on."),
    field<&ClusterResource::plugintype>("plugintype", "Kind of the storage."),
    field<&ClusterResource::pool>("pool", "The pool that the guest belongs to."),
    field<&ClusterResource::protocol>("protocol", "Protocol of the network."),
    field<&ClusterResource::sdn>("sdn", "Name of the SDN zone."),
    field<&ClusterResource::shared>("shared", "Whether the storage is shared between nodes."),
    field<&ClusterResource::status>("status", "Current state."),
    field<&ClusterResource::storage>("storage", "Name of the storage."),
    field<&ClusterResource::tags>("tags", "Tags of the guest."),
    field<&ClusterResource::is_template>("template", "Whether the guest is a template."),
    field<&ClusterResource::type>("type", "Kind of the resource."),
    field<&ClusterResource::uptime>("uptime", "Seconds since the start."),
    field<&ClusterResource::vmid>("vmid", "Number of the guest."),
    field<&ClusterResource::zone_type>("zone-type", "Kind of the SDN zone.")};
constinit const RecordOf<ClusterResource> ClusterResource::record{
    "ClusterResource", "A resource of a hypervisor cluster.", kClusterResource, {.lenient = true, .additional = true}};

static constexpr Fields kVersionResponse{
    field<&VersionResponse::console>("console", "The console that the web interface opens by default."),
    field<&VersionResponse::release>("release", "Release of the cluster's software."),
    field<&VersionResponse::repoid>("repoid", "Names the state of the source code that it was built from."),
    field<&VersionResponse::version>("version", "Version of the cluster's software.")};
constinit const RecordOf<VersionResponse> VersionResponse::record{
    "VersionResponse", "The version of a remote.", kVersionResponse, {.lenient = true}};

static constexpr Fields kClusterNodeStatus{
    field<&ClusterNodeStatus::id>("id"),
    field<&ClusterNodeStatus::ip>("ip", "IP address of the resolved node name."),
    field<&ClusterNodeStatus::level>("level", "Subscription level of the node."),
    field<&ClusterNodeStatus::local>("local", "Whether this is the node that answered."),
    field<&ClusterNodeStatus::name>("name"),
    field<&ClusterNodeStatus::nodeid>("nodeid", "Number of the node in the corosync configuration."),
    field<&ClusterNodeStatus::nodes>("nodes", "Count of nodes, offline nodes included."),
    field<&ClusterNodeStatus::online>("online", "Whether the node is online."),
    field<&ClusterNodeStatus::quorate>("quorate", "Whether a majority of nodes is online to make decisions."),
    field<&ClusterNodeStatus::type>("type", "Which kind of entry this is."),
    field<&ClusterNodeStatus::version>("version", "Current version of the corosync configuration file.")};
constinit const RecordOf<ClusterNodeStatus> ClusterNodeStatus::record{
    "ClusterNodeStatus", "Object.", kClusterNodeStatus, {.lenient = true}};

static constexpr Fields kClusterMetricsData{
    field<&ClusterMetricsData::id>("id"), field<&ClusterMetricsData::metric>("metric"),
    field<&ClusterMetricsData::timestamp>("timestamp"), field<&ClusterMetricsData::type>("type"),
    field<&ClusterMetricsData::value>("value")};
constinit const RecordOf<ClusterMetricsData> ClusterMetricsData::record{
    "ClusterMetricsData", "Object.", kClusterMetricsData, {.lenient = true}};

static constexpr Fields kClusterMetrics{field<&ClusterMetrics::data>("data")};
constinit const RecordOf<ClusterMetrics> ClusterMetrics::record{
    "ClusterMetrics", "Object.", kClusterMetrics, {.lenient = true}};

static constexpr Fields kClusterJoinInfoNodelist{field<&ClusterJoinInfoNodelist::name>("name"),
                                                 field<&ClusterJoinInfoNodelist::nodeid>("nodeid"),
                                                 field<&ClusterJoinInfoNodelist::vxq_addr>("vxq_addr"),
                                                 field<&ClusterJoinInfoNodelist::vxq_fp>("vxq_fp"),
                                                 field<&ClusterJoinInfoNodelist::quorum_votes>("quorum_votes"),
                                                 field<&ClusterJoinInfoNodelist::ring0_addr>("ring0_addr"),
                                                 others<&ClusterJoinInfoNodelist::others>()};
constinit const RecordOf<ClusterJoinInfoNodelist> ClusterJoinInfoNodelist::record{
    "ClusterJoinInfoNodelist", "Object.", kClusterJoinInfoNodelist, {.lenient = true}};

static constexpr Fields kClusterJoinInfo{
    field<&ClusterJoinInfo::config_digest>("config_digest"), field<&ClusterJoinInfo::nodelist>("nodelist"),
    field<&ClusterJoinInfo::preferred_node>("preferred_node"), field<&ClusterJoinInfo::totem>("totem")};
constinit const RecordOf<ClusterJoinInfo> ClusterJoinInfo::record{
    "ClusterJoinInfo", "Object.", kClusterJoinInfo, {.lenient = true}};
