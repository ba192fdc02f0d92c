/*
 * Describes the Ceph part of the cluster API to the schema code. For each type a list of member
 * pointers, some with a JSON name or a help text, goes into the type's static record, which stands
 * for the type wherever it is read, written or documented. The records up to CephCmdSafety
 * describe what clusters answer, those from InitCeph on what is sent to them. Nothing runs here:
 * constinit makes the compiler refuse a record that would need code at startup, so static objects
 * elsewhere can use the records in any order.
 */
#include "vxq-api-types/ceph.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

// Line breaks inside the help texts are part of the text. The fields stand in alphabetical order,
// which makes a missing one easy to spot next to the struct.
static constexpr Fields kCephMon{
    field<&CephMon::addr>("Address as advertised by the monitor; Ceph-formatted (typically\n'IP:PORT/NONCE')."),
    field<&CephMon::ceph_version>("Full Ceph version string of the monitor daemon."),
    field<&CephMon::ceph_version_short>("Short Ceph version string of the monitor daemon (e.g. '19.2.0')."),
    field<&CephMon::direxists>("Set when the monitor's data directory exists on this node."),
    field<&CephMon::host>("Host the monitor runs on."),
    field<&CephMon::name>("The name (ID) for the monitor."),
    field<&CephMon::quorum>("Whether the monitor is part of the quorum."),
    field<&CephMon::rank>("Monitor rank."),
    field<&CephMon::service>("Set if a ceph-mon@<id> systemd unit is enabled on the hosting node;\nabsent otherwise."),
    field<&CephMon::state>("Monitor state.")};
constinit const RecordOf<CephMon> CephMon::record{kCephMon};

// The monitor's list without quorum and rank. A stopped or unknown manager is listed too, so an
// entry here does not prove that a daemon runs.
static constexpr Fields kCephMgr{
    field<&CephMgr::addr>("Address as advertised by the manager; Ceph-formatted (typically\n'IP:PORT/NONCE')."),
    field<&CephMgr::ceph_version>("Full Ceph version string of the manager daemon."),
    field<&CephMgr::ceph_version_short>("Short Ceph version string of the manager daemon (e.g. '19.2.0')."),
    field<&CephMgr::direxists>("Set when the manager's data directory exists on this node."),
    field<&CephMgr::host>("Host the manager runs on."),
    field<&CephMgr::name>("The name (ID) for the MGR."),
    field<&CephMgr::service>("Set if a ceph-mgr@<id> systemd unit is enabled on the hosting node;\nabsent otherwise."),
    field<&CephMgr::state>("Manager state: 'active' or 'standby' for daemons visible to the mgr\ncluster, 'stopped' or "
                           "'unknown' for configured daemons not currently\nvisible.")};
constinit const RecordOf<CephMgr> CephMgr::record{kCephMgr};

// A rank can be present and still mean none: a standby reports -1. Code that looks for serving
// daemons should therefore test for a rank of 0 or more, not for the field's presence. Likewise
// fs_name may be either missing or null for a standby.
static constexpr Fields kCephMds{
    field<&CephMds::addr>("Address as advertised by the MDS; Ceph-formatted (typically\n'IP:PORT/NONCE')."),
    field<&CephMds::ceph_version>("Full Ceph version string of the MDS daemon."),
    field<&CephMds::ceph_version_short>("Short Ceph version string of the MDS daemon (e.g. '19.2.0')."),
    field<&CephMds::direxists>("Set when the MDS's data directory exists on this node."),
    field<&CephMds::fs_name>(
        "Name of the CephFS this MDS is bound to; absent or null for standby\nMDSes not currently serving a rank."),
    field<&CephMds::host>("Host the MDS runs on."),
    field<&CephMds::name>("The name (ID) for the MDS."),
    field<&CephMds::rank>("MDS rank within the file system; -1 for standby MDSes not currently\nbound to a rank."),
    field<&CephMds::service>("Set if a ceph-mds@<id> systemd unit is enabled on the hosting node;\nabsent otherwise."),
    field<&CephMds::standby_replay>(
        "If true, the standby MDS is polling the active MDS for faster recovery\n(hot standby)."),
    field<&CephMds::state>("MDS state: Ceph-reported run state (e.g. 'up:active', 'up:standby',\n'up:standby-replay') "
                           "for daemons known to the cluster; 'stopped' or\n'unknown' for configured daemons not "
                           "visible to the cluster.")};
constinit const RecordOf<CephMds> CephMds::record{kCephMds};

// data_pool repeats the first entry of data_pools. data_pool_ids is set apart by lenient(false),
// which takes it out of the lenient reading that the other fields keep; this setting would be lost
// if the field were folded into a members list. Keys not named here go to additional_properties,
// so they survive reading and writing.
static constexpr Fields kCephFs{field<&CephFs::data_pool>("Name of the first data pool."),
                                field<&CephFs::data_pool_ids>("Ids of all data pools.").lenient(false),
                                field<&CephFs::data_pools>("Names of all data pools."),
                                field<&CephFs::metadata_pool>("Name of the metadata pool."),
                                field<&CephFs::metadata_pool_id>("Id of the metadata pool."),
                                field<&CephFs::name>("Name of the file system."),
                                others<&CephFs::additional_properties>()};
constinit const RecordOf<CephFs> CephFs::record{kCephFs};

// Missing usage is not zero usage: without statistics bytes_used and percent_used are left out.
// The rule's name can be missing as well while its number is there, so crush_rule is the one to
// compare by. pg_num is what the pool has now, pg_num_final what the autoscaler aims at, and the
// two may differ for long.
static constexpr Fields kCephPool{
    field<&CephPool::application_metadata>(
        "Application tags attached to the pool (mapping of application name to its metadata object)."),
    field<&CephPool::autoscale_status>(
        "Raw pg_autoscaler status object for this pool; shape varies between Ceph releases."),
    field<&CephPool::bytes_used>("Bytes currently used in the pool; absent if no usage statistics are\nreported."),
    field<&CephPool::crush_rule>("Numeric id of the CRUSH rule used by this pool."),
    field<&CephPool::crush_rule_name>("Human-readable name of the CRUSH rule used by this pool; absent if the\nrule id "
                                      "is not in the current CRUSH map."),
    field<&CephPool::min_size>("Minimum number of replicas required to accept writes."),
    field<&CephPool::percent_used>(
        "Percentage of pool capacity currently used; absent if no usage\nstatistics are reported."),
    field<&CephPool::pg_autoscale_mode>("Placement-group autoscaler mode ('on', 'warn' or 'off')."),
    field<&CephPool::pg_num>("Current placement-group count."),
    field<&CephPool::pg_num_final>("Optimal placement-group count computed by pg_autoscaler."),
    field<&CephPool::pg_num_min>("Minimum placement-group count the pg_autoscaler may choose."),
    field<&CephPool::pool>("Numeric pool id assigned by Ceph."),
    field<&CephPool::pool_name>("Operator-visible name of the pool."),
    field<&CephPool::size>("Replication factor (target number of object replicas)."),
    field<&CephPool::target_size>("Operator-supplied target size in bytes; hints the pg_autoscaler."),
    field<&CephPool::target_size_ratio>(
        "Operator-supplied target ratio of total pool capacity; hints the\npg_autoscaler."),
    field<&CephPool::type>("Pool type: 'replicated' for n-way replication, 'erasure' for an\nerasure-coded pool, "
                           "'unknown' for types VXQ does not yet map.")};
constinit const RecordOf<CephPool> CephPool::record{kCephPool};

// members takes the JSON name from the member's name, which can't contain a hyphen. nodeep_scrub
// therefore needs a field of its own with named, and it splits the list in two so that the
// alphabetical order holds.
static constexpr Fields kCephPoolStatus{
    members<&CephPoolStatus::application, &CephPoolStatus::application_list, &CephPoolStatus::autoscale_status,
            &CephPoolStatus::crush_rule, &CephPoolStatus::fast_read, &CephPoolStatus::hashpspool, &CephPoolStatus::id,
            &CephPoolStatus::min_size, &CephPoolStatus::name>,
    field<&CephPoolStatus::nodeep_scrub>().named("nodeep-scrub"),
    members<&CephPoolStatus::nodelete, &CephPoolStatus::nopgchange, &CephPoolStatus::noscrub,
            &CephPoolStatus::nosizechange, &CephPoolStatus::pg_autoscale_mode, &CephPoolStatus::pg_num,
            &CephPoolStatus::pg_num_min, &CephPoolStatus::pgp_num, &CephPoolStatus::size, &CephPoolStatus::statistics,
            &CephPoolStatus::target_size, &CephPoolStatus::target_size_ratio, &CephPoolStatus::use_gmt_hitset,
            &CephPoolStatus::write_fadvise_dontneed>};
constinit const RecordOf<CephPoolStatus> CephPoolStatus::record{kCephPoolStatus};

constinit const RecordOf<CephOsdMetadataDevices> CephOsdMetadataDevices::record{
    members<&CephOsdMetadataDevices::dev_node, &CephOsdMetadataDevices::device,
            &CephOsdMetadataDevices::physical_device, &CephOsdMetadataDevices::size,
            &CephOsdMetadataDevices::support_discard, &CephOsdMetadataDevices::type>};

// In Ceph the front addresses face the clients and the back ones carry traffic between OSDs; the
// hb_ pair serves the heartbeats on the same two networks. They can all differ, so one can't stand
// in for another.
constinit const RecordOf<CephOsdMetadataOsd> CephOsdMetadataOsd::record{
    members<&CephOsdMetadataOsd::back_addr, &CephOsdMetadataOsd::encrypted, &CephOsdMetadataOsd::front_addr,
            &CephOsdMetadataOsd::hb_back_addr, &CephOsdMetadataOsd::hb_front_addr, &CephOsdMetadataOsd::hostname,
            &CephOsdMetadataOsd::id, &CephOsdMetadataOsd::mem_usage, &CephOsdMetadataOsd::osd_data,
            &CephOsdMetadataOsd::osd_objectstore, &CephOsdMetadataOsd::pid, &CephOsdMetadataOsd::version>};

// This level has just two keys, devices and osd. Their contents have records of their own above,
// and a new metadata key belongs in one of those.
constinit const RecordOf<CephOsdMetadata> CephOsdMetadata::record{
    members<&CephOsdMetadata::devices, &CephOsdMetadata::osd>};

// LVM keeps lv_name unique only within a volume group, so a volume is identified by vg_name and
// lv_name together, or by lv_uuid alone.
constinit const RecordOf<CephOsdLvInfo> CephOsdLvInfo::record{
    members<&CephOsdLvInfo::creation_time, &CephOsdLvInfo::lv_name, &CephOsdLvInfo::lv_path, &CephOsdLvInfo::lv_size,
            &CephOsdLvInfo::lv_uuid, &CephOsdLvInfo::vg_name>};

// In Ceph's configuration database an option may be set several times, for instance for all OSDs
// and again for one of them. The name alone is thus no key: section and mask belong to it. Keys
// not listed are kept in additional_properties.
static constexpr Fields kCephConfigDbEntry{
    members<&CephConfigDbEntry::can_update_at_runtime, &CephConfigDbEntry::level, &CephConfigDbEntry::mask,
            &CephConfigDbEntry::name, &CephConfigDbEntry::section, &CephConfigDbEntry::value>,
    others<&CephConfigDbEntry::additional_properties>()};
constinit const RecordOf<CephConfigDbEntry> CephConfigDbEntry::record{kCephConfigDbEntry};

// value is given its schema by hand because the member's type alone can't state the default of
// false.
static constexpr Fields kCephFlagInfo{field<&CephFlagInfo::description>("Flag description."),
                                      field<&CephFlagInfo::name>("Flag name."),
                                      field<&CephFlagInfo::value>("Flag value.", BooleanSchema{.default_value = false}),
                                      others<&CephFlagInfo::additional_properties>()};
constinit const RecordOf<CephFlagInfo> CephFlagInfo::record{kCephFlagInfo};

constinit const RecordOf<CephCmdSafety> CephCmdSafety::record{members<&CephCmdSafety::safe, &CephCmdSafety::status>};

// cluster-network is the one key here with a hyphen, hence its own field; the others go by their
// member names.
static constexpr Fields kInitCeph{
    field<&InitCeph::cluster_network>().named("cluster-network"),
    members<&InitCeph::disable_cephx, &InitCeph::min_size, &InitCeph::network, &InitCeph::pg_bits, &InitCeph::size>};
constinit const RecordOf<InitCeph> InitCeph::record{kInitCeph};

// A constant of its own because kCreateCephPool below builds on it: a field added or renamed here
// changes the request that creates a pool as well as the one that updates it.
static constexpr Fields kUpdateCephPool{
    members<&UpdateCephPool::application, &UpdateCephPool::crush_rule, &UpdateCephPool::min_size,
            &UpdateCephPool::pg_autoscale_mode, &UpdateCephPool::pg_num, &UpdateCephPool::pg_num_min,
            &UpdateCephPool::size, &UpdateCephPool::target_size, &UpdateCephPool::target_size_ratio>};
constinit const RecordOf<UpdateCephPool> UpdateCephPool::record{kUpdateCephPool};

// Takes over the nine fields of an update and adds three, twelve in all. The nine are pointers to
// members of UpdateCephPool, so they fit only as long as CreateCephPool derives from it. The name
// is a field just here; an update doesn't carry it in this record.
static constexpr Fields kCreateCephPool{kUpdateCephPool, field<&CreateCephPool::add_storages>(),
                                        field<&CreateCephPool::erasure_coding>().named("erasure-coding"),
                                        field<&CreateCephPool::name>()};
constinit const RecordOf<CreateCephPool> CreateCephPool::record{kCreateCephPool};

// The API mixes hyphens and underscores within this one request: crush-device-class stands next to
// db_dev_size. Each key has to be spelled as the API has it, so don't make them uniform. In Ceph
// the write-ahead log goes with the database if only a database device is given.
static constexpr Fields kCreateCephOsd{
    field<&CreateCephOsd::crush_device_class>().named("crush-device-class"),
    members<&CreateCephOsd::db_dev, &CreateCephOsd::db_dev_size, &CreateCephOsd::dev, &CreateCephOsd::encrypted>,
    field<&CreateCephOsd::osds_per_device>().named("osds-per-device"),
    members<&CreateCephOsd::wal_dev, &CreateCephOsd::wal_dev_size>};
constinit const RecordOf<CreateCephOsd> CreateCephOsd::record{kCreateCephOsd};

// In Ceph a plain scrub compares object sizes and metadata, while a deep one also reads the data
// and checks it, which costs far more disk traffic.
constinit const RecordOf<ScrubCephOsd> ScrubCephOsd::record{members<&ScrubCephOsd::deep>};

static constexpr Fields kCreateCephMon{field<&CreateCephMon::mon_address>()};
constinit const RecordOf<CreateCephMon> CreateCephMon::record{kCreateCephMon};

// Asks for the mode that CephMds reports as standby_replay, in which a standby follows the active
// MDS to take over faster.
constinit const RecordOf<CreateCephMds> CreateCephMds::record{members<&CreateCephMds::hotstandby>};

// The key is add-storage here, singular and with a hyphen, but add_storages for a pool. The two
// are easily confused, and neither works in place of the other.
static constexpr Fields kCreateCephFs{field<&CreateCephFs::add_storage>().named("add-storage"),
                                      field<&CreateCephFs::pg_num>()};
constinit const RecordOf<CreateCephFs> CreateCephFs::record{kCreateCephFs};

// Carries just the new value. Which flag it is for isn't part of this record, so the caller must
// name it elsewhere in the request; SetCephFlags is the form that names several flags at once.
constinit const RecordOf<SetCephFlag> SetCephFlag::record{members<&SetCephFlag::value>};

// pause differs in weight from the rest: in Ceph it stops client reads and writes, while the
// others hold back the cluster's own work, such as recovery, scrubbing or marking OSDs down and
// out.
constinit const RecordOf<SetCephFlags> SetCephFlags::record{
    members<&SetCephFlags::nobackfill, &SetCephFlags::nodeep_scrub, &SetCephFlags::nodown, &SetCephFlags::noin,
            &SetCephFlags::noout, &SetCephFlags::norebalance, &SetCephFlags::norecover, &SetCephFlags::noscrub,
            &SetCephFlags::notieragent, &SetCephFlags::noup, &SetCephFlags::pause>};

constinit const RecordOf<CephServiceParams> CephServiceParams::record{members<&CephServiceParams::service>};
