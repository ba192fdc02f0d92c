/*
 * Gives each cluster type its record, the table through which the schema code reads and writes it
 * as JSON. A field ties one member to a key and may add a description, a members run lists several
 * without descriptions, and others names the member that collects the rest. Records that mix
 * these, or need single fields, go through a Fields table first; a lone run is handed over
 * directly. Everything is constant-initialized, so code that runs before main can use the records
 * whatever the order of the source files. A member added to a struct in the header has to be
 * listed here as well.
 */
#include "vxq-api-types/cluster.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

// One table covers nodes, guests, storages, pools and networks, so most descriptions apply to some
// kinds only. The entries follow the order of the keys, not of the member names: is_template
// stands between tags and type because its key is "template". That word is reserved in C++, so the
// member needs another name and the key is set with named.
static constexpr Fields kClusterResource{
    field<&ClusterResource::cgroup_mode>("The control group version of the node."),
    field<&ClusterResource::content>("Kinds of content that the storage may hold."),
    field<&ClusterResource::cpu>("CPU usage as a fraction."),
    field<&ClusterResource::disk>("Used disk space in bytes."),
    field<&ClusterResource::diskread>("Bytes read from the guest's disks since its start."),
    field<&ClusterResource::diskwrite>("Bytes written to the guest's disks since its start."),
    field<&ClusterResource::hastate>("High availability state of the guest."),
    field<&ClusterResource::host_arch>("Architecture of the node."),
    field<&ClusterResource::id>("Identifies the resource within its cluster."),
    field<&ClusterResource::level>("Support level of the node."),
    field<&ClusterResource::lock>("What keeps the guest locked."),
    field<&ClusterResource::maxcpu>("Number of CPUs."),
    field<&ClusterResource::maxdisk>("Size of the storage or root disk in bytes."),
    field<&ClusterResource::maxmem>("Memory size in bytes."),
    field<&ClusterResource::mem>("Used memory in bytes."),
    field<&ClusterResource::memhost>("Memory that the guest uses on its node, in bytes."),
    field<&ClusterResource::name>("Name of the resource."),
    field<&ClusterResource::netin>("Bytes received by the guest since its start."),
    field<&ClusterResource::netout>("Bytes sent by the guest since its start."),
    field<&ClusterResource::network>("Name of the network."),
    field<&ClusterResource::network_type>("Kind of the network."),
    field<&ClusterResource::node>("The node that the resource is on."),
    field<&ClusterResource::plugintype>("Kind of the storage."),
    field<&ClusterResource::pool>("The pool that the guest belongs to."),
    field<&ClusterResource::protocol>("Protocol of the network."),
    field<&ClusterResource::sdn>("Name of the SDN zone."),
    field<&ClusterResource::shared>("Whether the storage is shared between nodes."),
    field<&ClusterResource::status>("Current state."),
    field<&ClusterResource::storage>("Name of the storage."),
    field<&ClusterResource::tags>("Tags of the guest."),
    field<&ClusterResource::is_template>("Whether the guest is a template.").named("template"),
    field<&ClusterResource::type>("Kind of the resource."),
    field<&ClusterResource::uptime>("Seconds since the start."),
    field<&ClusterResource::vmid>("Number of the guest."),
    field<&ClusterResource::zone_type>("Kind of the SDN zone.")};
// Further members are declared as allowed, but the struct has no OtherMembers to hold them. To get
// at a new key, add a member and a field for it.
constinit const RecordOf<ClusterResource> ClusterResource::record{
    kClusterResource, {.description = "A resource of a hypervisor cluster.", .additional = true}};

// The descriptions are part of the record and not just notes for the reader, so changing a text
// here changes what the record says about itself.
static constexpr Fields kVersionResponse{
    field<&VersionResponse::console>("The console that the web interface opens by default."),
    field<&VersionResponse::release>("Release of the cluster's software."),
    field<&VersionResponse::repoid>("Names the state of the source code that it was built from."),
    field<&VersionResponse::version>("Version of the cluster's software.")};
constinit const RecordOf<VersionResponse> VersionResponse::record{kVersionResponse,
                                                                  {.description = "The version of a remote."}};

// Serves both kinds of entry in the cluster status, so fields that suit just the cluster, such as
// quorate, stand beside those that suit just a node, such as ip. The id and name are in both and
// have no description.
static constexpr Fields kClusterNodeStatus{
    field<&ClusterNodeStatus::id>(),
    field<&ClusterNodeStatus::ip>("IP address of the resolved node name."),
    field<&ClusterNodeStatus::level>("Subscription level of the node."),
    field<&ClusterNodeStatus::local>("Whether this is the node that answered."),
    field<&ClusterNodeStatus::name>(),
    field<&ClusterNodeStatus::nodeid>("Number of the node in the corosync configuration."),
    field<&ClusterNodeStatus::nodes>("Count of nodes, offline nodes included."),
    field<&ClusterNodeStatus::online>("Whether the node is online."),
    field<&ClusterNodeStatus::quorate>("Whether a majority of nodes is online to make decisions."),
    field<&ClusterNodeStatus::type>("Which kind of entry this is."),
    field<&ClusterNodeStatus::version>("Current version of the corosync configuration file.")};
constinit const RecordOf<ClusterNodeStatus> ClusterNodeStatus::record{kClusterNodeStatus};

// A single run of members needs no Fields table. Each key comes from the member's name, so
// renaming a member in the header also changes the JSON.
constinit const RecordOf<ClusterMetricsData> ClusterMetricsData::record{
    members<&ClusterMetricsData::id, &ClusterMetricsData::metric, &ClusterMetricsData::timestamp,
            &ClusterMetricsData::type, &ClusterMetricsData::value>};

// A lone field goes through a table of its own. The elements of data are described by the
// ClusterMetricsData record above.
static constexpr Fields kClusterMetrics{field<&ClusterMetrics::data>()};
constinit const RecordOf<ClusterMetrics> ClusterMetrics::record{kClusterMetrics};

// The run names the known keys, and others takes what none of them claims. A key that gets its own
// member here therefore no longer turns up among the others, which matters to code that looks for
// it there.
static constexpr Fields kClusterJoinInfoNodelist{
    members<&ClusterJoinInfoNodelist::name, &ClusterJoinInfoNodelist::nodeid, &ClusterJoinInfoNodelist::vxq_addr,
            &ClusterJoinInfoNodelist::vxq_fp, &ClusterJoinInfoNodelist::quorum_votes,
            &ClusterJoinInfoNodelist::ring0_addr>,
    others<&ClusterJoinInfoNodelist::others>()};
constinit const RecordOf<ClusterJoinInfoNodelist> ClusterJoinInfoNodelist::record{kClusterJoinInfoNodelist};

// Nodes in the list use the record above, while totem stays a JSON tree, so its contents are not
// checked against any fields here.
constinit const RecordOf<ClusterJoinInfo> ClusterJoinInfo::record{
    members<&ClusterJoinInfo::config_digest, &ClusterJoinInfo::nodelist, &ClusterJoinInfo::preferred_node,
            &ClusterJoinInfo::totem>};
