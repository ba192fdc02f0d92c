/*
 * Binds the members of the migration structs to the names they carry in the hypervisor's API, and
 * for the answers also to descriptions. A struct's entries form a table, from which its static
 * record is built; where nothing has to be renamed or described, the entries go straight into the
 * record. A table has to stand above the record that takes it, while the records can be defined in
 * any order, since the header declares them. Tables are constexpr and records constinit, so the
 * records are ready before any dynamic initialization runs.
 */
#include "vxq-api-types/migration.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

// MigrateQemuGuest doesn't declare keeps_underscores, so the two names that do have an underscore
// in the API are spelled out with named(). with_conntrack_state and with_local_disks go by the
// default rule for names instead. Moving migration_network or migration_type into a members<>
// group would change the name that the API sees.
static constexpr Fields kMigrateQemuGuest{
    members<&MigrateQemuGuest::bwlimit, &MigrateQemuGuest::force>,
    field<&MigrateQemuGuest::migration_network>().named("migration_network"),
    field<&MigrateQemuGuest::migration_type>().named("migration_type"),
    members<&MigrateQemuGuest::online, &MigrateQemuGuest::target, &MigrateQemuGuest::targetstorage,
            &MigrateQemuGuest::with_conntrack_state, &MigrateQemuGuest::with_local_disks>};
constinit const RecordOf<MigrateQemuGuest> MigrateQemuGuest::record{kMigrateQemuGuest};

// members<> takes its names from the identifiers. What is target_storage here is targetstorage in
// MigrateQemuGuest, so the difference reaches the API, and the two can't be brought into line by a
// rename alone.
constinit const RecordOf<MigrateLxcGuest> MigrateLxcGuest::record{
    members<&MigrateLxcGuest::bwlimit, &MigrateLxcGuest::online, &MigrateLxcGuest::restart, &MigrateLxcGuest::target,
            &MigrateLxcGuest::target_storage, &MigrateLxcGuest::timeout>};

// delete is a C++ keyword and can't name a member, so the member is called remove and named()
// restores the API's word. A members<> group has no place for such a name, which is why remove has
// an entry of its own.
static constexpr Fields kRemoteMigrateQemuGuest{
    field<&RemoteMigrateQemuGuest::bwlimit>(), field<&RemoteMigrateQemuGuest::remove>().named("delete"),
    members<&RemoteMigrateQemuGuest::online, &RemoteMigrateQemuGuest::target_bridge,
            &RemoteMigrateQemuGuest::target_endpoint, &RemoteMigrateQemuGuest::target_storage,
            &RemoteMigrateQemuGuest::target_vmid>};
constinit const RecordOf<RemoteMigrateQemuGuest> RemoteMigrateQemuGuest::record{kRemoteMigrateQemuGuest};

// Has restart and timeout beyond what kRemoteMigrateQemuGuest lists. The two tables share no
// entries, so a parameter that both kinds of guest know has to be changed in each.
static constexpr Fields kRemoteMigrateLxcGuest{
    field<&RemoteMigrateLxcGuest::bwlimit>(), field<&RemoteMigrateLxcGuest::remove>().named("delete"),
    members<&RemoteMigrateLxcGuest::online, &RemoteMigrateLxcGuest::restart, &RemoteMigrateLxcGuest::target_bridge,
            &RemoteMigrateLxcGuest::target_endpoint, &RemoteMigrateLxcGuest::target_storage,
            &RemoteMigrateLxcGuest::target_vmid, &RemoteMigrateLxcGuest::timeout>};
constinit const RecordOf<RemoteMigrateLxcGuest> RemoteMigrateLxcGuest::record{kRemoteMigrateLxcGuest};

// is_unused needs no named(), because its struct keeps underscores.
static constexpr Fields kQemuMigratePreconditionsLocalDisks{
    field<&QemuMigratePreconditionsLocalDisks::cdrom>("True if the disk is a cdrom."),
    field<&QemuMigratePreconditionsLocalDisks::is_unused>("True if the disk is unused."),
    field<&QemuMigratePreconditionsLocalDisks::size>("The size of the disk in bytes."),
    field<&QemuMigratePreconditionsLocalDisks::volid>("The volid of the disk.")};
constinit const RecordOf<QemuMigratePreconditionsLocalDisks> QemuMigratePreconditionsLocalDisks::record{
    kQemuMigratePreconditionsLocalDisks};

static constexpr Fields kQemuMigratePreconditionsNotAllowedNodesBlockingHaResources{
    field<&QemuMigratePreconditionsNotAllowedNodesBlockingHaResources::cause>(
        "The reason why the HA resource is blocking the migration."),
    field<&QemuMigratePreconditionsNotAllowedNodesBlockingHaResources::sid>("The blocking HA resource id")};
// The description given here is that of the record as a whole; the texts in the table belong to
// single members.
constinit const RecordOf<QemuMigratePreconditionsNotAllowedNodesBlockingHaResources>
    QemuMigratePreconditionsNotAllowedNodesBlockingHaResources::record{
        kQemuMigratePreconditionsNotAllowedNodesBlockingHaResources, {.description = "A blocking HA resource"}};

// The struct keeps underscores, so unavailable_storages appears as it is written, while
// blocking-ha-resources has hyphens in the API and must be named. Without named() it would be
// looked for as blocking_ha_resources.
static constexpr Fields kQemuMigratePreconditionsNotAllowedNodes{
    field<&QemuMigratePreconditionsNotAllowedNodes::blocking_ha_resources>(
        "HA resources, which are blocking the VM from being migrated to the node.")
        .named("blocking-ha-resources"),
    field<&QemuMigratePreconditionsNotAllowedNodes::unavailable_storages>()};
constinit const RecordOf<QemuMigratePreconditionsNotAllowedNodes> QemuMigratePreconditionsNotAllowedNodes::record{
    kQemuMigratePreconditionsNotAllowedNodes,
    {.description = "List of not allowed nodes with additional information."}};

// The API mixes both spellings in this answer: allowed_nodes and local_disks keep their
// underscores, while dependent-ha-resources and has-dbus-vmstate need named(). Check which
// spelling the API has before adding an entry. not_allowed_nodes has no text here, as the record
// of its own type carries one.
static constexpr Fields kQemuMigratePreconditions{
    field<&QemuMigratePreconditions::allowed_nodes>("List of nodes allowed for migration."),
    field<&QemuMigratePreconditions::dependent_ha_resources>(
        "HA resources, which will be migrated to the same target node as the VM,\nbecause these are in positive "
        "affinity with the VM.")
        .named("dependent-ha-resources"),
    field<&QemuMigratePreconditions::has_dbus_vmstate>(
        "Whether the VM host supports migrating additional VM state, such as\nconntrack entries.")
        .named("has-dbus-vmstate"),
    field<&QemuMigratePreconditions::local_disks>("List local disks including CD-Rom, unused and not referenced disks"),
    field<&QemuMigratePreconditions::local_resources>("List local resources (e.g. pci, usb) that block migration."),
    field<&QemuMigratePreconditions::mapped_resource_info>(
        "Object of mapped resources with additional information such if they're live migratable.")
        .named("mapped-resource-info"),
    field<&QemuMigratePreconditions::mapped_resources>(
        "List of mapped resources e.g. pci, usb. Deprecated, use\n'mapped-resource-info' instead.")
        .named("mapped-resources"),
    field<&QemuMigratePreconditions::not_allowed_nodes>(),
    field<&QemuMigratePreconditions::running>("Determines if the VM is running.")};
constinit const RecordOf<QemuMigratePreconditions> QemuMigratePreconditions::record{kQemuMigratePreconditions};
