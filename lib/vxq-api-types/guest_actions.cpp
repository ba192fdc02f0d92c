/*
 * Ties the members of the guest action structs to the names under which they travel as parameters.
 * For each struct a list of fields is built at compile time and handed to the static record that
 * the header declares. Members listed through members<> have no name given by hand, while
 * field<>().named() sets one that differs from the C++ name. Where a struct derives from another,
 * its list starts with the list of the base, so the base's list has to be defined first. A new
 * member has to be added both to the struct and to its list here.
 */
#include "vxq-api-types/guest_actions.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

// This struct sets keeps_underscores, so migration_network and migration_type need no name of
// their own. The three parameters written with hyphens are the exception and are named by hand.
static constexpr Fields kStartQemuGuest{field<&StartQemuGuest::force_cpu>().named("force-cpu"),
                                        members<&StartQemuGuest::machine, &StartQemuGuest::migratedfrom,
                                                &StartQemuGuest::migration_network, &StartQemuGuest::migration_type>,
                                        field<&StartQemuGuest::nets_host_mtu>().named("nets-host-mtu"),
                                        members<&StartQemuGuest::skiplock, &StartQemuGuest::stateuri,
                                                &StartQemuGuest::targetstorage, &StartQemuGuest::timeout>,
                                        field<&StartQemuGuest::with_conntrack_state>().named("with-conntrack-state")};
// With constinit the compiler refuses a record that would need code at startup, so initializers in
// other source files can use it whatever order they run in.
constinit const RecordOf<StartQemuGuest> StartQemuGuest::record{kStartQemuGuest};

// keep_active travels in camel case as keepActive, unlike its neighbours, so the name has to be
// spelled out.
static constexpr Fields kStopQemuGuest{field<&StopQemuGuest::keep_active>().named("keepActive"),
                                       members<&StopQemuGuest::migratedfrom, &StopQemuGuest::overrule_shutdown,
                                               &StopQemuGuest::skiplock, &StopQemuGuest::timeout>};
constinit const RecordOf<StopQemuGuest> StopQemuGuest::record{kStopQemuGuest};

static constexpr Fields kShutdownQemuGuest{field<&ShutdownQemuGuest::force_stop>().named("forceStop"),
                                           field<&ShutdownQemuGuest::keep_active>().named("keepActive"),
                                           members<&ShutdownQemuGuest::skiplock, &ShutdownQemuGuest::timeout>};
constinit const RecordOf<ShutdownQemuGuest> ShutdownQemuGuest::record{kShutdownQemuGuest};

// No member is renamed and no other list builds on this one, so the members go straight into the
// record.
constinit const RecordOf<ResumeQemuGuest> ResumeQemuGuest::record{
    members<&ResumeQemuGuest::nocheck, &ResumeQemuGuest::skiplock>};

constinit const RecordOf<StartLxcGuest> StartLxcGuest::record{members<&StartLxcGuest::debug, &StartLxcGuest::skiplock>};

constinit const RecordOf<StopLxcGuest> StopLxcGuest::record{
    members<&StopLxcGuest::overrule_shutdown, &StopLxcGuest::skiplock>};

static constexpr Fields kShutdownLxcGuest{field<&ShutdownLxcGuest::force_stop>().named("forceStop"),
                                          field<&ShutdownLxcGuest::timeout>()};
constinit const RecordOf<ShutdownLxcGuest> ShutdownLxcGuest::record{kShutdownLxcGuest};

// Has a name of its own because the list for QemuResize starts with it.
static constexpr Fields kLxcResize{members<&LxcResize::digest, &LxcResize::disk, &LxcResize::size>};
constinit const RecordOf<LxcResize> LxcResize::record{kLxcResize};

// QemuResize derives from LxcResize, and a pointer to a member of the base also works on the
// derived struct. The inherited digest, disk and size therefore come from the base's list, and
// only skiplock is added.
static constexpr Fields kQemuResize{kLxcResize, field<&QemuResize::skiplock>()};
constinit const RecordOf<QemuResize> QemuResize::record{kQemuResize};

// The parameter is called "delete", a reserved word in C++, so the member is called remove and
// gets its outward name here.
static constexpr Fields kQemuMoveDisk{
    field<&QemuMoveDisk::bwlimit>(), field<&QemuMoveDisk::remove>().named("delete"),
    members<&QemuMoveDisk::digest, &QemuMoveDisk::disk, &QemuMoveDisk::format, &QemuMoveDisk::storage,
            &QemuMoveDisk::target_digest, &QemuMoveDisk::target_disk, &QemuMoveDisk::target_vmid>};
constinit const RecordOf<QemuMoveDisk> QemuMoveDisk::record{kQemuMoveDisk};

// Close to the list for QemuMoveDisk, but it speaks of volumes instead of disks and has no format.
static constexpr Fields kMoveLxcVolume{
    field<&MoveLxcVolume::bwlimit>(), field<&MoveLxcVolume::remove>().named("delete"),
    members<&MoveLxcVolume::digest, &MoveLxcVolume::storage, &MoveLxcVolume::target_digest, &MoveLxcVolume::target_vmid,
            &MoveLxcVolume::target_volume, &MoveLxcVolume::volume>};
constinit const RecordOf<MoveLxcVolume> MoveLxcVolume::record{kMoveLxcVolume};

// Shared by the creation of a snapshot and the later change of its description, so both describe
// the field alike.
static constexpr std::string_view kComment = "A textual description or comment.";

// The name is checked by kSnapshotName, with its limit of 40 characters and its pattern; the
// description gets an explanation but no limit.
static constexpr Fields kCreateLxcSnapshot{field<&CreateLxcSnapshot::description>(kComment),
                                           field<&CreateLxcSnapshot::snapname>(kSnapshotName)};
constinit const RecordOf<CreateLxcSnapshot> CreateLxcSnapshot::record{kCreateLxcSnapshot};

// Takes over description and snapname with their rules and adds the one choice that only virtual
// machines have.
static constexpr Fields kCreateQemuSnapshot{
    kCreateLxcSnapshot, field<&CreateQemuSnapshot::vmstate>(
                            "Include the VM's RAM state, so the snapshot resumes exactly where it left off.")};
constinit const RecordOf<CreateQemuSnapshot> CreateQemuSnapshot::record{kCreateQemuSnapshot};

static constexpr Fields kRollbackGuestSnapshot{
    field<&RollbackGuestSnapshot::start>("Start the guest after a successful rollback.")};
constinit const RecordOf<RollbackGuestSnapshot> RollbackGuestSnapshot::record{kRollbackGuestSnapshot};

// Only the description is listed; the snapshot's name is no field of this struct and has to be
// passed some other way.
static constexpr Fields kUpdateGuestSnapshotConfig{field<&UpdateGuestSnapshotConfig::description>(kComment)};
constinit const RecordOf<UpdateGuestSnapshotConfig> UpdateGuestSnapshotConfig::record{kUpdateGuestSnapshotConfig};
