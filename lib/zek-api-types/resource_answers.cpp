#include "zek-api-types/resource_answers.hpp"

using namespace schema;
using namespace zek;

static constexpr Fields kRemoteResources{
    field<&RemoteResources::remote>("remote", "Remote ID."),
    field<&RemoteResources::error>("error", "Any error that occurred when querying remote resources"),
    field<&RemoteResources::resources>("resources", "Array of resources found at this remote.").unless_empty()};

constinit const RecordOf<RemoteResources> RemoteResources::record{"RemoteResources", "Resource API response",
                                                                  kRemoteResources};

// Counts and sums have the names of their members.
static constexpr Fields kNodeCounts{field<&NodeCounts::online>("online"), field<&NodeCounts::offline>("offline"),
                                    field<&NodeCounts::unknown>("unknown")};
constinit const RecordOf<NodeCounts> NodeCounts::record{"NodeCounts", "", kNodeCounts};

static constexpr Fields kGuestCounts{field<&GuestCounts::running>("running"), field<&GuestCounts::stopped>("stopped"),
                                     field<&GuestCounts::templates>("template"),
                                     field<&GuestCounts::unknown>("unknown")};
constinit const RecordOf<GuestCounts> GuestCounts::record{"GuestCounts", "", kGuestCounts};

static constexpr Fields kStorageCounts{field<&StorageCounts::available>("available"),
                                       field<&StorageCounts::unknown>("unknown")};
constinit const RecordOf<StorageCounts> StorageCounts::record{"StorageCounts", "", kStorageCounts};

static constexpr Fields kSdnZoneCounts{field<&SdnZoneCounts::available>("available"),
                                       field<&SdnZoneCounts::pending>("pending"), field<&SdnZoneCounts::error>("error"),
                                       field<&SdnZoneCounts::unknown>("unknown")};
constinit const RecordOf<SdnZoneCounts> SdnZoneCounts::record{"SdnZoneCounts", "", kSdnZoneCounts};

static constexpr Fields kDatastoreCounts{
    field<&DatastoreCounts::online>("online"),
    field<&DatastoreCounts::under_maintenance>("under_maintenance").null_when_unset(),
    field<&DatastoreCounts::high_usage>("high_usage"),
    field<&DatastoreCounts::unknown>("unknown"),
    field<&DatastoreCounts::removable>("removable"),
    field<&DatastoreCounts::s3_backend>("s3_backend")};
constinit const RecordOf<DatastoreCounts> DatastoreCounts::record{"DatastoreCounts", "", kDatastoreCounts};

static constexpr Fields kCpuStatistics{field<&CpuStatistics::used>("used"), field<&CpuStatistics::max>("max"),
                                       field<&CpuStatistics::allocated>("allocated").null_when_unset()};
constinit const RecordOf<CpuStatistics> CpuStatistics::record{"CpuStatistics", "", kCpuStatistics};

static constexpr Fields kUsageStatistics{field<&UsageStatistics::total>("total"), field<&UsageStatistics::used>("used"),
                                         field<&UsageStatistics::avail>("avail")};
constinit const RecordOf<UsageStatistics> UsageStatistics::record{"UsageStatistics", "", kUsageStatistics};

static constexpr Fields kFailedRemote{field<&FailedRemote::name>("name"), field<&FailedRemote::error>("error"),
                                      field<&FailedRemote::remote_type>("remote_type")};
constinit const RecordOf<FailedRemote> FailedRemote::record{"FailedRemote", "", kFailedRemote};

static constexpr Fields kRemoteStatusEntry{field<&RemoteStatusEntry::name>("name"), field<&RemoteStatusEntry::ty>("ty"),
                                           field<&RemoteStatusEntry::messages>("messages").unless_empty(),
                                           field<&RemoteStatusEntry::status>("status")};
constinit const RecordOf<RemoteStatusEntry> RemoteStatusEntry::record{"RemoteStatusEntry", "", kRemoteStatusEntry};

static constexpr Fields kResourcesStatus{
    field<&ResourcesStatus::remotes>("remotes"),
    field<&ResourcesStatus::failed_remotes>("failed_remotes"),
    field<&ResourcesStatus::vxq_nodes>("vxq_nodes"),
    field<&ResourcesStatus::qemu>("qemu"),
    field<&ResourcesStatus::lxc>("lxc"),
    field<&ResourcesStatus::storages>("storages"),
    field<&ResourcesStatus::sdn_zones>("sdn_zones"),
    field<&ResourcesStatus::dqz_nodes>("dqz_nodes"),
    field<&ResourcesStatus::dqz_datastores>("dqz_datastores"),
    field<&ResourcesStatus::vxq_cpu_stats>("vxq_cpu_stats"),
    field<&ResourcesStatus::dqz_cpu_stats>("dqz_cpu_stats"),
    field<&ResourcesStatus::vxq_memory_stats>("vxq_memory_stats"),
    field<&ResourcesStatus::dqz_memory_stats>("dqz_memory_stats"),
    field<&ResourcesStatus::vxq_storage_stats>("vxq_storage_stats"),
    field<&ResourcesStatus::dqz_storage_stats>("dqz_storage_stats"),
    field<&ResourcesStatus::failed_remotes_list>("failed_remotes_list").unless_empty(),
    field<&ResourcesStatus::remote_list>("remote-list").unless_empty()};

constinit const RecordOf<ResourcesStatus> ResourcesStatus::record{"ResourcesStatus", "", kResourcesStatus};
