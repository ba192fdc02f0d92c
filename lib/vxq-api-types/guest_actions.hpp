// What goes with the actions on guests.
#pragma once
#include "schema/formats.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// All members are optional, so a default-constructed value asks for a plain start with nothing
// set.
struct StartQemuGuest {
  std::optional<std::string> force_cpu, machine, migratedfrom, migration_network;
  std::optional<StartQemuMigrationType> migration_type;
  std::optional<std::string> nets_host_mtu;
  std::optional<bool> skiplock;
  std::optional<std::string> stateuri;
  // Tells an unset list from one that is set but empty.
  std::optional<std::vector<std::string>> targetstorage;
  std::optional<std::uint64_t> timeout;
  std::optional<bool> with_conntrack_state;

  // Read by the record machinery through the type, so it must stay a static member with this name.
  static constexpr bool keeps_underscores = true;
  // Only declared here, because the struct is still incomplete at this point; the definition
  // follows in the source file.
  static const schema::RecordOf<StartQemuGuest> record;
};

// Both keep_active and migratedfrom exist only for virtual machines; StopLxcGuest has neither.
struct StopQemuGuest {
  std::optional<bool> keep_active;
  std::optional<std::string> migratedfrom;
  std::optional<bool> overrule_shutdown, skiplock;
  std::optional<std::uint64_t> timeout;

  static const schema::RecordOf<StopQemuGuest> record;
};

// A bool is optional too, so "false" and "not given" remain different answers.
struct ShutdownQemuGuest {
  std::optional<bool> force_stop, keep_active, skiplock;
  std::optional<std::uint64_t> timeout;

  static const schema::RecordOf<ShutdownQemuGuest> record;
};

struct ResumeQemuGuest {
  std::optional<bool> nocheck, skiplock;

  static const schema::RecordOf<ResumeQemuGuest> record;
};

struct StartLxcGuest {
  std::optional<bool> debug, skiplock;

  static const schema::RecordOf<StartLxcGuest> record;
};

struct StopLxcGuest {
  std::optional<bool> overrule_shutdown, skiplock;

  static const schema::RecordOf<StopLxcGuest> record;
};

// Smaller than the struct for virtual machines: there is neither keep_active nor skiplock.
struct ShutdownLxcGuest {
  std::optional<bool> force_stop;
  std::optional<std::uint64_t> timeout;

  static const schema::RecordOf<ShutdownLxcGuest> record;
};

// Disks and volumes are named as in the guest's configuration: scsi0, mp3, rootfs.
struct LxcResize {
  std::optional<std::string> digest;
  // Not optional, so a default-constructed value holds two empty texts, and the caller has to fill
  // in both.
  std::string disk, size;

  static const schema::RecordOf<LxcResize> record;
};

// Inherits disk, size and digest, so code that fills an LxcResize can fill this one as well.
struct QemuResize : LxcResize {
  std::optional<bool> skiplock;

  static const schema::RecordOf<QemuResize> record;
};

// Only disk is required. The optional members starting with target_ describe the other end of the
// move.
struct QemuMoveDisk {
  std::optional<std::uint64_t> bwlimit;
  std::optional<bool> remove;
  std::optional<std::string> digest;
  std::string disk;
  std::optional<QemuMoveDiskFormat> format;
  std::optional<std::string> storage, target_digest, target_disk;
  std::optional<std::uint32_t> target_vmid;

  static const schema::RecordOf<QemuMoveDisk> record;
};

struct MoveLxcVolume {
  // A double here but a whole number in QemuMoveDisk: 0.5 is kept here and would become 0 there.
  std::optional<double> bwlimit;
  std::optional<bool> remove;
  std::optional<std::string> digest, storage, target_digest;
  std::optional<std::uint32_t> target_vmid;
  std::optional<std::string> target_volume;
  std::string volume;

  static const schema::RecordOf<MoveLxcVolume> record;
};

// Being inline, it is one object for all source files that include this header. The format is held
// as a pointer to the pattern, so the pattern has to live as long as this schema.
inline constexpr schema::StringSchema kSnapshotName{
    .description = "The name of the snapshot", .max_length = 40, .format = &schema::identifier_pattern};

struct CreateLxcSnapshot {
  std::optional<std::string> description;
  std::string snapname;

  static const schema::RecordOf<CreateLxcSnapshot> record;
};

// An addition to the container's struct; snapname stays required and keeps its limit of 40
// characters.
struct CreateQemuSnapshot : CreateLxcSnapshot {
  std::optional<bool> vmstate;

  static const schema::RecordOf<CreateQemuSnapshot> record;
};

struct RollbackGuestSnapshot {
  std::optional<bool> start;

  static const schema::RecordOf<RollbackGuestSnapshot> record;
};

// The description is optional, so one that was never set can be told from one set to an empty
// text.
struct UpdateGuestSnapshotConfig {
  std::optional<std::string> description;

  static const schema::RecordOf<UpdateGuestSnapshotConfig> record;
};

}  // namespace vxq
