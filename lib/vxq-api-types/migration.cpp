#include "vxq-api-types/migration.hpp"

#include "schema/record.hpp"

using namespace schema;
using namespace vxq;

static constexpr Fields kMigrateQemuGuest{field<&MigrateQemuGuest::bwlimit>("bwlimit"),
                                          field<&MigrateQemuGuest::force>("force"),
                                          field<&MigrateQemuGuest::migration_network>("migration_network"),
                                          field<&MigrateQemuGuest::migration_type>("migration_type"),
                                          field<&MigrateQemuGuest::online>("online"),
                                          field<&MigrateQemuGuest::target>("target"),
                                          field<&MigrateQemuGuest::targetstorage>("targetstorage"),
                                          field<&MigrateQemuGuest::with_conntrack_state>("with-conntrack-state"),
                                          field<&MigrateQemuGuest::with_local_disks>("with-local-disks")};
constinit const RecordOf<MigrateQemuGuest> MigrateQemuGuest::record{"MigrateQemuGuest", "", kMigrateQemuGuest};

static constexpr Fields kMigrateLxcGuest{field<&MigrateLxcGuest::bwlimit>("bwlimit"),
                                         field<&MigrateLxcGuest::online>("online"),
                                         field<&MigrateLxcGuest::restart>("restart"),
                                         field<&MigrateLxcGuest::target>("target"),
                                         field<&MigrateLxcGuest::target_storage>("target-storage"),
                                         field<&MigrateLxcGuest::timeout>("timeout")};
constinit const RecordOf<MigrateLxcGuest> MigrateLxcGuest::record{"MigrateLxcGuest", "", kMigrateLxcGuest};

static constexpr Fields kRemoteMigrateQemuGuest{field<&RemoteMigrateQemuGuest::bwlimit>("bwlimit"),
                                                field<&RemoteMigrateQemuGuest::remove>("delete"),
                                                field<&RemoteMigrateQemuGuest::online>("online"),
                                                field<&RemoteMigrateQemuGuest::target_bridge>("target-bridge"),
                                                field<&RemoteMigrateQemuGuest::target_endpoint>("target-endpoint"),
                                                field<&RemoteMigrateQemuGuest::target_storage>("target-storage"),
                                                field<&RemoteMigrateQemuGuest::target_vmid>("target-vmid")};
constinit const RecordOf<RemoteMigrateQemuGuest> RemoteMigrateQemuGuest::record{"RemoteMigrateQemuGuest", "",
                                                                                kRemoteMigrateQemuGuest};

static constexpr Fields kRemoteMigrateLxcGuest{field<&RemoteMigrateLxcGuest::bwlimit>("bwlimit"),
                                               field<&RemoteMigrateLxcGuest::remove>("delete"),
                                               field<&RemoteMigrateLxcGuest::online>("online"),
                                               field<&RemoteMigrateLxcGuest::restart>("restart"),
                                               field<&RemoteMigrateLxcGuest::target_bridge>("target-bridge"),
                                               field<&RemoteMigrateLxcGuest::target_endpoint>("target-endpoint"),
                                               field<&RemoteMigrateLxcGuest::target_storage>("target-storage"),
                                               field<&RemoteMigrateLxcGuest::target_vmid>("target-vmid"),
                                               field<&RemoteMigrateLxcGuest::timeout>("timeout")};
constinit const RecordOf<RemoteMigrateLxcGuest> RemoteMigrateLxcGuest::record{"RemoteMigrateLxcGuest", "",
                                                                              kRemoteMigrateLxcGuest};

static constexpr Fields kQemuMigratePreconditionsLocalDisks{
    field<&QemuMigratePreconditionsLocalDisks::cdrom>("cdrom", "True if the disk is a cdrom."),
    field<&QemuMigratePreconditionsLocalDisks::is_unused>("is_unused", "True if the disk is unused."),
    field<&QemuMigratePreconditionsLocalDisks::size>("size", "The size of the disk in bytes."),
    field<&QemuMigratePreconditionsLocalDisks::volid>("volid", "The volid of the disk.")};
constinit const RecordOf<QemuMigratePreconditionsLocalDisks> QemuMigratePreconditionsLocalDisks::record{
    "QemuMigratePreconditionsLocalDisks", "Object.", kQemuMigratePreconditionsLocalDisks, {.lenient = true}};

static constexpr Fields kQemuMigratePreconditionsNotAllowedNodesBlockingHaResources{
    field<&QemuMigratePreconditionsNotAllowedNodesBlockingHaResources::cause>(
        "cause", "The reason why the HA resource is blocking the migration."),
    field<&QemuMigratePreconditionsNotAllowedNodesBlockingHaResources::sid>("sid", "The blocking HA resource id")};
constinit const RecordOf<QemuMigratePreconditionsNotAllowedNodesBlockingHaResources>
    QemuMigratePreconditionsNotAllowedNodesBlockingHaResources::record{
        "QemuMigratePreconditionsNotAllowedNodesBlockingHaResources",
        "A blocking HA resource",
        kQemuMigratePreconditionsNotAllowedNodesBlockingHaResources,
        {.lenient = true}};

static constexpr Fields kQemuMigratePreconditionsNotAllowedNodes{
    field<&QemuMigratePreconditionsNotAllowedNodes::blocking_ha_resources>(
        "blocking-ha-resources", "HA resources, which are blocking the VM from being migrated to the node."),
    field<&QemuMigratePreconditionsNotAllowedNodes::unavailable_storages>("unavailable_storages")};
constinit const RecordOf<QemuMigratePreconditionsNotAllowedNodes> QemuMigratePreconditionsNotAllowedNodes::record{
    "QemuMigratePreconditionsNotAllowedNodes", "Object.", kQemuMigratePreconditionsNotAllowedNodes, {.lenient = true}};

static constexpr Fields kQemuMigratePreconditions{
    field<&QemuMigratePreconditions::allowed_nodes>("allowed_nodes", "List of nodes allowed for migration."),
    field<&QemuMigratePreconditions::dependent_ha_resources>(
        "dependent-ha-resources",
        "HA resources, which will be migrated to the same target node as the VM,\nbecause these are in positive "
        "affinity with the VM."),
    field<&QemuMigratePreconditions::has_dbus_vmstate>(
        "has-dbus-vmstate", "Whether the VM host supports migrating additional VM state, such as\nconntrack entries."),
    field<&QemuMigratePreconditions::local_disks>("local_disks",
                                                  "List local disks including CD-Rom, unused and not referenced disks"),
    field<&QemuMigratePreconditions::local_resources>("local_resources",
                                                      "List local resources (e.g. pci, usb) that block migration."),
    field<&QemuMigratePreconditions::mapped_resource_info>(
        "mapped-resource-info",
        "Object of mapped resources with additional information such if they're live migratable."),
    field<&QemuMigratePreconditions::mapped_resources>(
        "mapped-resources", "List of mapped resources e.g. pci, usb. Deprecated, use\n'mapped-resource-info' instead."),
    field<&QemuMigratePreconditions::not_allowed_nodes>("not_allowed_nodes"),
    field<&QemuMigratePreconditions::running>("running", "Determines if the VM is running.")};
constinit const RecordOf<QemuMigratePreconditions> QemuMigratePreconditions::record{
    "QemuMigratePreconditions", "Object.", kQemuMigratePreconditions, {.lenient = true}};
