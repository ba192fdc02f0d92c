// Ceph as the nodes of a hypervisor cluster run and report it.
#pragma once
#include "schema/text_members.hpp"
#include "vxq-api-types/enumerations.hpp"
#include "vxq-api-types/tasks.hpp"

namespace vxq {

// What the monitor, manager and metadata server entries have in common. It declares no record of
// its own: each derived type has one, because RecordOf is typed by the struct it describes. Only
// name is required; an unset optional means that the node said nothing, which differs from false
// or an empty text.
struct CephDaemon {
  std::optional<std::string> addr, ceph_version, ceph_version_short;
  std::optional<bool> direxists;
  std::optional<std::string> host;
  std::string name;
  std::optional<bool> service;
  // The derived daemon types inherit this constant, so it also covers two-word members that they
  // add, such as fs_name and standby_replay in CephMds. Dropping it here would affect their keys
  // as well.
  static constexpr bool keeps_underscores = true;
};

// Adds what a monitor reports about the quorum. Its state is optional, while CephMgr and CephMds
// require theirs, so code that handles the three daemon types alike has to check it here.
struct CephMon : CephDaemon {
  std::optional<bool> quorum;
  std::optional<std::int64_t> rank;
  std::optional<std::string> state;

  static const schema::RecordOf<CephMon> record;
};

struct CephMgr : CephDaemon {
  std::string state;

  static const schema::RecordOf<CephMgr> record;
};

// The rank and file system are optional, so a metadata server can be listed without either; the
// state is required and has to be read first to make sense of their absence.
struct CephMds : CephDaemon {
  std::optional<std::string> fs_name;
  std::optional<std::int64_t> rank;
  std::optional<bool> standby_replay;
  std::string state;

  static const schema::RecordOf<CephMds> record;
};

struct CephFs {
  std::string data_pool;  // the first one
  // The ids and the names are separate optional lists, so one can be present without the other.
  // Check both before pairing them by position.
  std::optional<std::vector<std::int64_t>> data_pool_ids;
  std::optional<std::vector<std::string>> data_pools;
  std::string metadata_pool;
  std::optional<std::int64_t> metadata_pool_id;
  std::string name;
  // Holds members that have no field of their own above, so that an entry with further keys does
  // not lose them.
  schema::OtherMembers additional_properties;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CephFs> record;
};

struct CephPool {
  std::optional<JsonValue> application_metadata, autoscale_status;
  std::optional<std::int64_t> bytes_used;
  std::int64_t crush_rule;
  std::optional<std::string> crush_rule_name;
  std::int64_t min_size;
  std::optional<double> percent_used;  // 1.0 when full, whatever the name says
  std::optional<std::string> pg_autoscale_mode;
  // Signed 64 bits wide here, but 16 bits unsigned in UpdateCephPool and CreateCephPool. A count
  // carried over from a listed pool must lie within 0 to 65535 to survive the conversion.
  std::int64_t pg_num;
  std::optional<std::int64_t> pg_num_final, pg_num_min;
  std::int64_t pool;
  std::string pool_name;
  std::int64_t size;
  // A number here, but a text in CephPoolStatus and UpdateCephPool, so it cannot be assigned from
  // one to the other without formatting or parsing.
  std::optional<std::int64_t> target_size;
  std::optional<double> target_size_ratio;
  CephPoolType type;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CephPool> record;
};

// One pool in detail, where CephPool is its entry in the list. The settings that UpdateCephPool
// can change have the same types here, so they can be copied into a change member by member. The
// plain bools and integers have no initializers: value-initialize the struct with {} when filling
// it by hand.
struct CephPoolStatus {
  std::optional<CreateCephPoolApplication> application;
  std::optional<std::vector<std::string>> application_list;
  std::optional<JsonValue> autoscale_status;
  std::optional<std::string> crush_rule;
  bool fast_read, hashpspool;
  std::int64_t id;
  std::optional<std::uint8_t> min_size;
  std::string name;
  bool nodeep_scrub, nodelete, nopgchange, noscrub, nosizechange;
  std::optional<CreateCephPoolPgAutoscaleMode> pg_autoscale_mode;
  std::optional<std::uint16_t> pg_num;
  std::optional<std::int64_t> pg_num_min;
  std::int64_t pgp_num;
  std::optional<std::uint8_t> size;
  std::optional<JsonValue> statistics;
  std::optional<std::string> target_size;
  std::optional<double> target_size_ratio;
  bool use_gmt_hitset, write_fadvise_dontneed;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CephPoolStatus> record;
};

struct CephOsdMetadataDevices {
  std::string dev_node;
  CephOsdMetadataDevicesDevice device;
  std::string physical_device;
  std::int64_t size;
  bool support_discard;
  std::string type;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CephOsdMetadataDevices> record;
};

// Only pid is optional. The identity, the addresses and the memory use are required, so a reader
// can use them without a check.
struct CephOsdMetadataOsd {
  std::string back_addr;
  bool encrypted;
  std::string front_addr, hb_back_addr, hb_front_addr, hostname;
  std::int64_t id, mem_usage;
  std::string osd_data, osd_objectstore;
  std::optional<std::int64_t> pid;
  std::string version;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CephOsdMetadataOsd> record;
};

// Joins the OSD's own data with the list of its devices. Both parts need their complete types
// above, since osd is held by value. Neither key has two words, so keeps_underscores is not needed
// here, though both parts set it.
struct CephOsdMetadata {
  std::vector<CephOsdMetadataDevices> devices;
  CephOsdMetadataOsd osd;

  static const schema::RecordOf<CephOsdMetadata> record;
};

struct CephOsdLvInfo {
  std::string creation_time, lv_name, lv_path;
  std::int64_t lv_size;
  std::string lv_uuid, vg_name;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CephOsdLvInfo> record;
};

// The value is held as text whatever the option's own type is, so a number or switch has to be
// parsed by whoever uses it. Unnamed further members go to additional_properties.
struct CephConfigDbEntry {
  bool can_update_at_runtime;
  CephConfigDbEntryLevel level;
  std::string mask, name, section, value;
  schema::OtherMembers additional_properties;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CephConfigDbEntry> record;
};

struct CephFlagInfo {
  std::string description;
  CephFlagInfoName name;
  bool value;
  schema::OtherMembers additional_properties;

  static const schema::RecordOf<CephFlagInfo> record;
};

// The verdict is required and the explanation optional, so decide on safe and treat status as text
// to show.
struct CephCmdSafety {
  bool safe;
  std::optional<std::string> status;

  static const schema::RecordOf<CephCmdSafety> record;
};

using CephLogLine = TaskLogLine;

// What goes with changes.

struct InitCeph {
  std::optional<std::string> cluster_network;
  std::optional<bool> disable_cephx;
  // Eight bits wide, like size and pg_bits below, so each holds 0 to 255; a wider value would wrap
  // if narrowed by a cast.
  std::optional<std::uint8_t> min_size;
  std::optional<std::string> network;
  std::optional<std::uint8_t> pg_bits, size;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<InitCeph> record;
};

// Each member is optional, so a change carries just the settings that are set: with size at 3 and
// the rest unset, nothing is said about min_size. A new member should be optional too, or every
// change would have to state it. CreateCephPool inherits whatever is added here.
struct UpdateCephPool {
  std::optional<CreateCephPoolApplication> application;
  std::optional<std::string> crush_rule;
  std::optional<std::uint8_t> min_size;
  std::optional<CreateCephPoolPgAutoscaleMode> pg_autoscale_mode;
  std::optional<std::uint16_t> pg_num;
  std::optional<std::int64_t> pg_num_min;
  std::optional<std::uint8_t> size;
  std::optional<std::string> target_size;
  std::optional<double> target_size_ratio;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<UpdateCephPool> record;
};

// A new pool takes the same settings as a change, plus a required name. It inherits
// keeps_underscores, which add_storages and erasure_coding rely on, but needs its own record to
// include the added members.
struct CreateCephPool : UpdateCephPool {
  std::optional<bool> add_storages;
  std::optional<std::string> erasure_coding;
  std::string name;

  static const schema::RecordOf<CreateCephPool> record;
};

// Only dev is required. The sizes are doubles, so fractions can be given, and they are separate
// from the devices: nothing in the type ties db_dev_size to db_dev or wal_dev_size to wal_dev.
struct CreateCephOsd {
  std::optional<std::string> crush_device_class, db_dev;
  std::optional<double> db_dev_size;
  std::string dev;
  std::optional<bool> encrypted;
  std::optional<std::uint64_t> osds_per_device;
  std::optional<std::string> wal_dev;
  std::optional<double> wal_dev_size;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CreateCephOsd> record;
};

struct ScrubCephOsd {
  std::optional<bool> deep;

  static const schema::RecordOf<ScrubCephOsd> record;
};

struct CreateCephMon {
  std::optional<std::vector<std::string>> mon_address;

  static const schema::RecordOf<CreateCephMon> record;
};

struct CreateCephMds {
  std::optional<bool> hotstandby;

  static const schema::RecordOf<CreateCephMds> record;
};

// Carries no name for the file system, so a caller has to pass that apart from this record.
struct CreateCephFs {
  std::optional<bool> add_storage;
  std::optional<std::uint16_t> pg_num;

  static constexpr bool keeps_underscores = true;
  static const schema::RecordOf<CreateCephFs> record;
};

struct SetCephFlag {
  bool value;

  static const schema::RecordOf<SetCephFlag> record;
};

// Changes several flags at once. Each has three states: true, false, or unset for a flag that the
// change does not mention. SetCephFlag, which handles a single flag, therefore has a plain bool.
// Unlike CephPoolStatus, this type does not mark nodeep_scrub to keep its underscore.
struct SetCephFlags {
  std::optional<bool> nobackfill, nodeep_scrub, nodown, noin, noout, norebalance, norecover, noscrub, notieragent, noup,
      pause;

  static const schema::RecordOf<SetCephFlags> record;
};

struct CephServiceParams {
  std::optional<std::string> service;  // all of them unless one is named

  static const schema::RecordOf<CephServiceParams> record;
};

}  // namespace vxq
