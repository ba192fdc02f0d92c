/*
 * Holds the field tables for the answers about the whole fleet and defines the record of each
 * answer type from them. Types whose members need no marks list them directly in the record; the
 * others have a table of their own first. The records are constinit, so they exist before any
 * dynamic initialization and may refer to one another regardless of the order of source files.
 * Larger answers contain smaller ones: ResourcesStatus is put together from the counts and
 * statistics defined before it.
 */
#include "zek-api-types/resource_answers.hpp"

using namespace schema;
using namespace zek;

// error is optional and stands beside the resources, so an answer has room for both. Only the list
// is marked defaulted and unless_empty.
static constexpr Fields kRemoteResources{
    field<&RemoteResources::remote>("Remote ID."),
    field<&RemoteResources::error>("Any error that occurred when querying remote resources"),
    field<&RemoteResources::resources>("Array of resources found at this remote.").defaulted().unless_empty()};

constinit const RecordOf<RemoteResources> RemoteResources::record{kRemoteResources,
                                                                  {.description = "Resource API response"}};

// Counts and sums have the names of their members.

constinit const RecordOf<NodeCounts> NodeCounts::record{
    members<&NodeCounts::online, &NodeCounts::offline, &NodeCounts::unknown>};

// The member is called templates because "template" is a C++ keyword; the field has to be named by
// hand. It stands alone since members<> takes no marks for a single member.
static constexpr Fields kGuestCounts{members<&GuestCounts::running, &GuestCounts::stopped>,
                                     field<&GuestCounts::templates>().named("template"),
                                     field<&GuestCounts::unknown>()};
constinit const RecordOf<GuestCounts> GuestCounts::record{kGuestCounts};

constinit const RecordOf<StorageCounts> StorageCounts::record{
    members<&StorageCounts::available, &StorageCounts::unknown>};

constinit const RecordOf<SdnZoneCounts> SdnZoneCounts::record{
    members<&SdnZoneCounts::available, &SdnZoneCounts::pending, &SdnZoneCounts::error, &SdnZoneCounts::unknown>};

// under_maintenance is the only one of the optional counts marked null_when_unset, which is why it
// stands apart from the others. Merging it into members<> would lose the mark.
static constexpr Fields kDatastoreCounts{field<&DatastoreCounts::online>(),
                                         field<&DatastoreCounts::under_maintenance>().null_when_unset(),
                                         members<&DatastoreCounts::high_usage, &DatastoreCounts::unknown,
                                                 &DatastoreCounts::removable, &DatastoreCounts::s3_backend>};
constinit const RecordOf<DatastoreCounts> DatastoreCounts::record{kDatastoreCounts};

// used and max are plain numbers, but allocated may be unset and has the same mark as
// under_maintenance in the datastore counts.
static constexpr Fields kCpuStatistics{members<&CpuStatistics::used, &CpuStatistics::max>,
                                       field<&CpuStatistics::allocated>().null_when_unset()};
constinit const RecordOf<CpuStatistics> CpuStatistics::record{kCpuStatistics};

constinit const RecordOf<UsageStatistics> UsageStatistics::record{
    members<&UsageStatistics::total, &UsageStatistics::used, &UsageStatistics::avail>};

constinit const RecordOf<FailedRemote> FailedRemote::record{
    members<&FailedRemote::name, &FailedRemote::error, &FailedRemote::remote_type>};

// messages carries the two marks that the lists of this file have when they may be left out:
// defaulted and unless_empty belong together here.
static constexpr Fields kRemoteStatusEntry{members<&RemoteStatusEntry::name, &RemoteStatusEntry::ty>,
                                           field<&RemoteStatusEntry::messages>().defaulted().unless_empty(),
                                           field<&RemoteStatusEntry::status>()};
constinit const RecordOf<RemoteStatusEntry> RemoteStatusEntry::record{kRemoteStatusEntry};

// remote_list is named by hand with a hyphen, because the type sets keeps_underscores. Its
// neighbour failed_remotes_list has no such name, so the two lists are spelled differently in the
// answer, and clients depend on both spellings.
static constexpr Fields kResourcesStatus{
    members<&ResourcesStatus::remotes, &ResourcesStatus::failed_remotes, &ResourcesStatus::vxq_nodes,
            &ResourcesStatus::qemu, &ResourcesStatus::lxc, &ResourcesStatus::storages, &ResourcesStatus::sdn_zones,
            &ResourcesStatus::dqz_nodes, &ResourcesStatus::dqz_datastores, &ResourcesStatus::vxq_cpu_stats,
            &ResourcesStatus::dqz_cpu_stats, &ResourcesStatus::vxq_memory_stats, &ResourcesStatus::dqz_memory_stats,
            &ResourcesStatus::vxq_storage_stats, &ResourcesStatus::dqz_storage_stats>,
    field<&ResourcesStatus::failed_remotes_list>().defaulted().unless_empty(),
    field<&ResourcesStatus::remote_list>().named("remote-list").defaulted().unless_empty()};

constinit const RecordOf<ResourcesStatus> ResourcesStatus::record{kResourcesStatus};

// Has static storage because the array schema of the data points refers to it by address.
static constexpr Schema kDataPoint{NumberSchema{.description = "An optional data point."}};
// The minimum of 0 matches the unsigned members: neither a start before the epoch nor a negative
// resolution could be stored.
static constexpr Fields kRrdDataSeries{
    field<&RrdDataSeries::start>("The UNIX epoch of the first data point.", IntegerSchema{.minimum = 0}),
    field<&RrdDataSeries::resolution>("The resolution of the data points.", IntegerSchema{.minimum = 0}),
    field<&RrdDataSeries::data>("The data points.", ArraySchema{.items = &kDataPoint})};
constinit const RecordOf<RrdDataSeries> RrdDataSeries::record{kRrdDataSeries, {.description = "An RRD data series."}};

// rrd_data has no text of its own here; RrdDataSeries describes itself in its record.
static constexpr Fields kTopEntity{field<&TopEntity::remote>("The remote the resource is on"),
                                   field<&TopEntity::resource>("A resource entry."), field<&TopEntity::rrd_data>()};
constinit const RecordOf<TopEntity> TopEntity::record{kTopEntity,
                                                      {.description = "One entry for the list of \"top entities\""}};

static constexpr Fields kTopEntities{field<&TopEntities::guest_cpu>("The top entries for Guest CPU"),
                                     field<&TopEntities::node_cpu>("The top entries for Node CPU"),
                                     field<&TopEntities::node_memory>("The top entries for Node Memory")};
// The three lists have the same type of entry, so only the member tells whether an entry is about
// CPU or memory.
constinit const RecordOf<TopEntities> TopEntities::record{
    kTopEntities, {.description = "Contains a list for \"top entities\" for Guest-CPU, Node-CPU and Node-Memory"}};
