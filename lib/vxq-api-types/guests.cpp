/*
 * Describes the fields of guest lists, status answers and snapshots, each with an explanation and
 * some with limits or a default. The lists are built in layers: the fields common to all guests
 * come first, the entries of virtual machines and containers start with them, and the status lists
 * start with those entries. Because each layer is a compile-time constant used by the next, their
 * order in the source matters. The structs derive from one another in the same way, so a field
 * moved from one struct to another has to move between the lists too.
 */
#include "vxq-api-types/guests.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

// The default for switches that are false unless the answer says otherwise. It is shared by fields
// of the common entry, the virtual machines and their snapshots.
static constexpr BooleanSchema kOff{.default_value = false};

// Common to virtual machines and containers. It gets no record, since GuestEntry declares none,
// and serves only as the start of the two lists below. is_template is named by hand because
// "template" is a reserved word in C++. The limits of vmid, 100 to 999999999, lie well within its
// 32 bits. The line breaks inside the explanations are part of the text.
static constexpr Fields kGuestEntry{
    field<&GuestEntry::cpu>("Current CPU usage."),
    field<&GuestEntry::cpus>("Maximum usable CPUs."),
    field<&GuestEntry::diskread>("The amount of bytes the guest read from it's block devices since the\nguest was "
                                 "started. (Note: This info is not available for all storage\ntypes.)"),
    field<&GuestEntry::diskwrite>("The amount of bytes the guest wrote from it's block devices since the\nguest was "
                                  "started. (Note: This info is not available for all storage\ntypes.)"),
    field<&GuestEntry::lock>("The current config lock, if any."),
    field<&GuestEntry::maxmem>("Maximum memory in bytes."),
    field<&GuestEntry::netin>(
        "The amount of traffic in bytes that was sent to the guest over the\nnetwork since it was started."),
    field<&GuestEntry::netout>(
        "The amount of traffic in bytes that was sent from the guest over the\nnetwork since it was started."),
    field<&GuestEntry::pressurecpusome>("CPU Some pressure stall average over the last 10 seconds."),
    field<&GuestEntry::pressureiofull>("IO Full pressure stall average over the last 10 seconds."),
    field<&GuestEntry::pressureiosome>("IO Some pressure stall average over the last 10 seconds."),
    field<&GuestEntry::pressurememoryfull>("Memory Full pressure stall average over the last 10 seconds."),
    field<&GuestEntry::pressurememorysome>("Memory Some pressure stall average over the last 10 seconds."),
    field<&GuestEntry::status>("A guest's run state."),
    field<&GuestEntry::is_template>("Determines if the guest is a template.", kOff).named("template"),
    field<&GuestEntry::uptime>("Uptime in seconds."),
    field<&GuestEntry::vmid>("The (unique) ID of the VM.", IntegerSchema{.minimum = 100, .maximum = 999999999})};

// Begins with the common fields, whose pointers to members of GuestEntry also work on a VmEntry.
// The full CPU pressure is listed here and not among the common fields, so containers don't have
// it. With the 17 common fields and 11 of its own, a VmEntry has 28.
static constexpr Fields kVmEntry{
    kGuestEntry,
    field<&VmEntry::maxdisk>("Root disk size in bytes."),
    field<&VmEntry::mem>("Currently used memory in bytes. Does not take into account kernel\nsame-page merging (KSM). "
                         "Uses information from ballooning when\navailable."),
    field<&VmEntry::memhost>(
        "Current memory usage on the host. Does not take into account kernel\nsame-page merging (KSM)."),
    field<&VmEntry::name>("VM (host)name."),
    field<&VmEntry::pid>("PID of the QEMU process, if the VM is running."),
    field<&VmEntry::pressurecpufull>("CPU Full pressure stall average over the last 10 seconds."),
    field<&VmEntry::qmpstatus>("VM run state from the 'query-status' QMP monitor command."),
    field<&VmEntry::running_machine>("The currently running machine type (if running)."),
    field<&VmEntry::running_qemu>("The QEMU version the VM is currently using (if running)."),
    field<&VmEntry::serial>("Guest has serial device configured.", kOff),
    field<&VmEntry::tags>("The current configured tags, if any")};
// The record is fixed at compile time, so it is ready before any code of the program runs.
constinit const RecordOf<VmEntry> VmEntry::record{kVmEntry};

// The third layer: 4 more fields on top of the 28 of a VmEntry make 32. A field added to
// kGuestEntry therefore reaches this list, and the container lists, without any change here.
static constexpr Fields kQemuStatus{
    kVmEntry, field<&QemuStatus::agent>("QEMU Guest Agent is enabled in config.", kOff),
    field<&QemuStatus::clipboard>(
        "Enable a specific clipboard. If not set, depending on the display type the\nSPICE one will be added. Live "
        "migration with a VNC clipboard is not possible\nwith QEMU machine version < 10.1."),
    field<&QemuStatus::ha>("HA manager service status."),
    field<&QemuStatus::spice>("QEMU VGA configuration supports spice.", kOff)};
constinit const RecordOf<QemuStatus> QemuStatus::record{kQemuStatus};

// Builds on the same common fields as kVmEntry, not on kVmEntry itself. Although both have
// maxdisk, mem, name and tags, these are separate members with explanations of their own, so a
// change to one doesn't reach the other. Only disk states a minimum, to go with its unsigned type.
static constexpr Fields kLxcEntry{
    kGuestEntry,
    field<&LxcEntry::disk>("Root disk image space-usage in bytes.", IntegerSchema{.minimum = 0}),
    field<&LxcEntry::maxdisk>("Root disk image size in bytes."),
    field<&LxcEntry::maxswap>("Maximum SWAP memory in bytes."),
    field<&LxcEntry::mem>("Currently used memory in bytes."),
    field<&LxcEntry::name>("Container name."),
    field<&LxcEntry::tags>("The current configured tags, if any.")};
constinit const RecordOf<LxcEntry> LxcEntry::record{kLxcEntry};

// Adds only the state of high availability to the entry; agent, clipboard and spice are for
// virtual machines.
static constexpr Fields kLxcStatus{kLxcEntry, field<&LxcStatus::ha>("HA manager service status.")};
constinit const RecordOf<LxcStatus> LxcStatus::record{kLxcStatus};

// Used for containers and, through kQemuSnapshot, for virtual machines. A list of snapshots can
// contain an entry named "current", so code that counts or deletes snapshots has to leave it out.
static constexpr Fields kLxcSnapshot{
    field<&LxcSnapshot::description>("Snapshot description."),
    field<&LxcSnapshot::name>("Snapshot identifier. Value 'current' identifies the current VM."),
    field<&LxcSnapshot::parent>("Parent snapshot identifier."),
    field<&LxcSnapshot::snaptime>("Snapshot creation time")};
constinit const RecordOf<LxcSnapshot> LxcSnapshot::record{kLxcSnapshot};

// Adds the one field that only virtual machines have, and with kOff as its default a snapshot
// doesn't include RAM unless the answer says so.
static constexpr Fields kQemuSnapshot{kLxcSnapshot, field<&QemuSnapshot::vmstate>("Snapshot includes RAM.", kOff)};
constinit const RecordOf<QemuSnapshot> QemuSnapshot::record{kQemuSnapshot};
