/*
 * Describes the configuration of a QEMU guest for three records: the configuration as it is read,
 * a change to it, and a change with two more parameters. The settings that can be both read and
 * changed form one table, which the tables for reading and for changing each take in; the third
 * table then builds on the one for changing. An entry added to the shared settings therefore
 * reaches all three records, with its limits, default and description. The order from shared to
 * special has to stay, because each table is used in the constant initialization of the next. The
 * record for processor models stands apart from this chain.
 */
#include "vxq-api-types/device_formats.hpp"
#include "vxq-api-types/formats.hpp"
#include "vxq-api-types/guest_config.hpp"

using namespace schema;
using namespace vxq;

// Anchored at both ends, so the whole text must be a known prefix and a number: scsi0 and virtio12
// match, while scsi lacks the number and net0 has another prefix. Only the form is checked; the
// number isn't compared with how many disks of that kind kSettings provides. bootdisk's schema
// stores the address of this object, which is a constant expression because the object has static
// storage. constinit makes sure that the pattern itself is built before any dynamic initialization
// could use it.
static constinit const text::Regex boot_disk_pattern{R"(^(ide|sata|scsi|virtio|efidisk|tpmstate)\d+$)"};

// made_of() attaches a property string's format. cdrom and smbios1 write out StringSchema and
// PropertyStringFormat instead, because they also set type_text or max_length. by_default<>()
// takes an enumeration's default as text. The first argument of family<>() is the size of the
// numbered group, such as 4 for ide. The NUMA nodes are in numa_array because numa is already the
// flag, and is_template stands for template, a C++ keyword. NumberSchema allows fractions:
// cpulimit can be 1.5, and migrate_downtime's default of 0.1 is 100 ms. In sshkeys,
// percent-encoding turns the line break between two keys into %0A.
static constexpr Fields kSettings{
    field<&QemuSettings::acpi>("Whether ACPI is enabled.", BooleanSchema{.default_value = true}),
    field<&QemuSettings::affinity>("The host's cores that run the guest: 0,5,8-11."),
    field<&QemuSettings::agent>("How the guest's agent is spoken to.", made_of(qemu_formats::agent)),
    field<&QemuSettings::allow_ksm>("Whether pages of equal content may be merged.",
                                    BooleanSchema{.default_value = true})
        .named("allow-ksm"),
    field<&QemuSettings::amd_sev>("Encryption by AMD's Secure Encrypted Virtualization.",
                                  made_of(qemu_formats::amd_sev))
        .named("amd-sev"),
    field<&QemuSettings::arch>("The emulated processor's architecture.", by_default<ClusterResourceHostArch>("x86_64")),
    field<&QemuSettings::args>("Further arguments of the hypervisor's program."),
    field<&QemuSettings::audio0>("The audio device.", made_of(qemu_formats::audio)),
    field<&QemuSettings::autostart>("Whether the guest is started again after a crash.",
                                    BooleanSchema{.default_value = false}),
    field<&QemuSettings::balloon>("Memory in MiB that the balloon driver aims at; 0 disables it.",
                                  IntegerSchema{.minimum = 0}),
    field<&QemuSettings::bios>("The firmware.", by_default<QemuConfigBios>("seabios")),
    field<&QemuSettings::boot>("What the guest starts from.", made_of(qemu_formats::boot)),
    field<&QemuSettings::bootdisk>("The disk to start from. Deprecated: use boot.",
                                   StringSchema{.format = &boot_disk_pattern}),
    field<&QemuSettings::cdrom>(
        "Another name of ide2.",
        StringSchema{.format = PropertyStringFormat{&qemu_formats::ide}, .type_text = "<volume>"}),
    field<&QemuSettings::cicustom>("Files that replace what cloud-init would get.", made_of(qemu_formats::cicustom)),
    field<&QemuSettings::cipassword>("The password that cloud-init sets."),
    field<&QemuSettings::citype>("The form in which cloud-init gets its settings."),
    field<&QemuSettings::ciupgrade>("Whether cloud-init upgrades all packages at the first start.",
                                    BooleanSchema{.default_value = true}),
    field<&QemuSettings::ciuser>("The user that cloud-init sets up in place of the image's own."),
    field<&QemuSettings::cores>("Cores a socket.", IntegerSchema{.default_value = 1, .minimum = 1}),
    field<&QemuSettings::cpu>("The emulated processor.", made_of(qemu_formats::cpu)),
    field<&QemuSettings::cpulimit>("Most processor time, in processors.",
                                   NumberSchema{.default_value = 0, .minimum = 0, .maximum = 128}),
    field<&QemuSettings::cpuunits>("The guest's weight when processors are short.",
                                   IntegerSchema{.default_value = 1024, .minimum = 1, .maximum = 262144}),
    field<&QemuSettings::description>("What the guest's summary shows.", StringSchema{.max_length = 8192}),
    field<&QemuSettings::efidisk0>("The disk for EFI variables.", made_of(qemu_formats::efi_disk)),
    field<&QemuSettings::freeze>("Whether the processor waits at the start.", BooleanSchema{.default_value = false}),
    field<&QemuSettings::hookscript>("A script that is run at steps of the guest's life.",
                                     StringSchema{.format = verify_volume_id}),
    family<&QemuSettings::hostpci>(16, "A PCI device of the host.", made_of(qemu_formats::hostpci)),
    field<&QemuSettings::hotplug>("What can be changed while the guest runs.",
                                  StringSchema{.default_value = "network,disk,usb"}),
    field<&QemuSettings::hugepages>("The size of huge pages."),
    family<&QemuSettings::ide>(4, "An IDE disk or CD-ROM drive.", made_of(qemu_formats::ide)),
    field<&QemuSettings::intel_tdx>("Protection by Intel's Trusted Domain Extensions.",
                                    made_of(qemu_formats::intel_tdx))
        .named("intel-tdx"),
    family<&QemuSettings::ipconfig>(32, "Addresses that cloud-init gives a network device.",
                                    made_of(qemu_formats::ipconfig)),
    field<&QemuSettings::ivshmem>("Memory shared between guests.", made_of(qemu_formats::ivshmem)),
    field<&QemuSettings::keephugepages>("Whether huge pages are kept when the guest stops.",
                                        BooleanSchema{.default_value = false}),
    field<&QemuSettings::keyboard>("The keyboard layout of the VNC server."),
    field<&QemuSettings::kvm>("Whether the hardware's virtualization is used.", BooleanSchema{.default_value = true}),
    field<&QemuSettings::localtime>("Whether the guest's clock has the local time.",
                                    BooleanSchema{.default_value = false}),
    field<&QemuSettings::lock>("What holds the guest at the moment."),
    field<&QemuSettings::machine>("The type of machine.", made_of(qemu_formats::machine)),
    field<&QemuSettings::memory>("The guest's memory.", made_of(qemu_formats::memory)),
    field<&QemuSettings::migrate_downtime>("Longest standstill in a migration, in seconds.",
                                           NumberSchema{.default_value = 0.1, .minimum = 0}),
    field<&QemuSettings::migrate_speed>("Most MB/s in a migration; 0 is no limit.",
                                        IntegerSchema{.default_value = 0, .minimum = 0}),
    field<&QemuSettings::name>("The guest's name.", StringSchema{.format = verify_dns_name}),
    family<&QemuSettings::net>(32, "A network device.", made_of(qemu_formats::net)),
    field<&QemuSettings::numa>("Whether the guest has NUMA nodes.", BooleanSchema{.default_value = false}),
    family<&QemuSettings::numa_array>(8, "A NUMA node.", made_of(qemu_formats::numa)),
    field<&QemuSettings::onboot>("Whether the guest is started with its node.", BooleanSchema{.default_value = false}),
    field<&QemuSettings::ostype>("The guest's operating system.", by_default<QemuConfigOstype>("other")),
    family<&QemuSettings::parallel>(3, "A parallel device of the host."),
    field<&QemuSettings::protection>("Whether the guest and its disks can't be removed.",
                                     BooleanSchema{.default_value = false}),
    field<&QemuSettings::reboot>("Whether the guest may restart; otherwise it then ends.",
                                 BooleanSchema{.default_value = true}),
    field<&QemuSettings::rng0>("A source of random numbers.", made_of(qemu_formats::rng)),
    family<&QemuSettings::sata>(6, "A SATA disk or CD-ROM drive.", made_of(qemu_formats::sata)),
    family<&QemuSettings::scsi>(31, "A SCSI disk or CD-ROM drive.", made_of(qemu_formats::scsi)),
    field<&QemuSettings::scsihw>("The SCSI controller.", by_default<QemuConfigScsihw>("lsi")),
    field<&QemuSettings::searchdomain>("Search domains that cloud-init sets."),
    family<&QemuSettings::serial>(4, "A serial device."),
    field<&QemuSettings::shares>("Weight when memory is distributed; 0 leaves the guest out.",
                                 IntegerSchema{.default_value = 1000, .minimum = 0, .maximum = 50000}),
    field<&QemuSettings::smbios1>(
        "What the guest's firmware tells of the machine.",
        StringSchema{.max_length = 512, .format = PropertyStringFormat{&qemu_formats::smbios}}),
    field<&QemuSettings::smp>("Number of processors. Deprecated: use sockets.",
                              IntegerSchema{.default_value = 1, .minimum = 1}),
    field<&QemuSettings::sockets>("Number of processor sockets.", IntegerSchema{.default_value = 1, .minimum = 1}),
    field<&QemuSettings::spice_enhancements>("Further features of SPICE.", made_of(qemu_formats::spice_enhancements)),
    field<&QemuSettings::sshkeys>("Public SSH keys that cloud-init installs, one a line, percent-encoded.",
                                  StringSchema{.format = &url_encoded_pattern}),
    field<&QemuSettings::startdate>(
        "Where the guest's clock starts.",
        StringSchema{.default_value = "now", .type_text = "(now | YYYY-MM-DD | YYYY-MM-DDTHH:MM:SS)"}),
    field<&QemuSettings::startup>("When the guest is started and stopped among others.", kStartOrder),
    field<&QemuSettings::tablet>("Whether there is a USB tablet.", BooleanSchema{.default_value = true}),
    field<&QemuSettings::tdf>("Whether lost timer ticks are made up for.", BooleanSchema{.default_value = false}),
    field<&QemuSettings::is_template>("Whether the guest is a template.", BooleanSchema{.default_value = false})
        .named("template"),
    field<&QemuSettings::tpmstate0>("The disk for the state of the TPM.", made_of(qemu_formats::tpm_state)),
    family<&QemuSettings::unused>(256, "A volume that isn't attached any more.", made_of(qemu_formats::unused)),
    family<&QemuSettings::usb>(14, "A USB device.", made_of(qemu_formats::usb)),
    field<&QemuSettings::vcpus>("Processors that are plugged in at the start.",
                                IntegerSchema{.default_value = 0, .minimum = 1}),
    field<&QemuSettings::vga>("The display.", made_of(qemu_formats::vga)),
    family<&QemuSettings::virtio>(16, "A VirtIO disk.", made_of(qemu_formats::virtio)),
    family<&QemuSettings::virtiofs>(10, "A directory shared with the host.", made_of(qemu_formats::virtiofs)),
    field<&QemuSettings::vmgenid>("An identifier that changes when the guest is copied or rolled back.",
                                  StringSchema{.default_value = "1 (autogenerated)"}),
    field<&QemuSettings::vmstatestorage>("Where states of the guest are stored.",
                                         StringSchema{.format = &storage_id_pattern}),
    field<&QemuSettings::watchdog>("The virtual watchdog.", made_of(qemu_formats::watchdog))};

// Adds what belongs to reading only: how the guest was made and, for snapshots, the parent, the
// time and the machine and processor of that moment. digest, nameserver and tags are also listed
// in kUpdateQemuConfig rather than in kSettings, so a change to one of them has to be made in both
// tables. runningmachine shares the format of the machine setting, and a change to that format
// affects both. parent has to satisfy two rules, the pattern and the limit of 40 characters.
static constexpr Fields kQemuConfig{
    kSettings,
    field<&QemuConfig::digest>("SHA-1 digest of the configuration file, to prevent concurrent modifications."),
    field<&QemuConfig::meta>("What is known of the guest's making.", made_of(qemu_formats::meta)),
    field<&QemuConfig::nameserver>("The DNS servers that cloud-init sets."),
    field<&QemuConfig::parent>("The snapshot that the guest goes back to.",
                               StringSchema{.max_length = 40, .format = &config_id_pattern}),
    field<&QemuConfig::running_nets_host_mtu>("Largest packets of the network devices when the snapshot was made.")
        .named("running-nets-host-mtu"),
    field<&QemuConfig::runningcpu>("The processor when the snapshot was made."),
    field<&QemuConfig::runningmachine>("The type of machine when the snapshot was made.",
                                       made_of(qemu_formats::machine)),
    field<&QemuConfig::snaptime>("When the snapshot was made.", IntegerSchema{.minimum = 0}),
    field<&QemuConfig::tags>("Tags of the guest, which only inform."),
    field<&QemuConfig::vmstate>("The volume with the guest's state.", StringSchema{.format = verify_volume_id})};
// Takes the description as a second argument, since the texts in the table only describe single
// members.
constinit const RecordOf<QemuConfig> QemuConfig::record{kQemuConfig, {.description = "The VM configuration."}};

// The shared entries bring their limits along, so a cpuunits of 0 violates the same minimum of 1
// in a change as in a configuration that is read. force, revert and skiplock steer the request and
// are no settings of the guest; in kSettings they would also become part of QemuConfig. remove is
// the API's delete, which C++ reserves as a keyword. The members<> group gives names without
// descriptions, even for digest, nameserver and tags, which have texts in kQemuConfig.
static constexpr Fields kUpdateQemuConfig{
    kSettings, field<&UpdateQemuConfig::remove>().named("delete"),
    members<&UpdateQemuConfig::digest, &UpdateQemuConfig::force, &UpdateQemuConfig::nameserver,
            &UpdateQemuConfig::revert, &UpdateQemuConfig::skiplock, &UpdateQemuConfig::tags>};
constinit const RecordOf<UpdateQemuConfig> UpdateQemuConfig::record{kUpdateQemuConfig};

// Takes in kUpdateQemuConfig and not just kSettings, so delete, digest, revert and the rest of a
// plain change are covered as well. Taking in kSettings beside it would list the shared settings
// twice. The API writes background_delay with an underscore but import-working-storage with
// hyphens, hence named() on the second one alone.
static constexpr Fields kUpdateQemuConfigAsync{
    kUpdateQemuConfig, field<&UpdateQemuConfigAsync::background_delay>(),
    field<&UpdateQemuConfigAsync::import_working_storage>().named("import-working-storage")};
// Differs from UpdateQemuConfig::record by the two entries added above. Code that uses the plain
// record for such a change would know nothing of those two parameters.
constinit const RecordOf<UpdateQemuConfigAsync> UpdateQemuConfigAsync::record{kUpdateQemuConfigAsync};

// No other table builds on these entries, so they go straight into the record. The names come from
// the identifiers, and renaming a member would therefore rename it in the API.
constinit const RecordOf<QemuCpuModel> QemuCpuModel::record{
    members<&QemuCpuModel::custom, &QemuCpuModel::name, &QemuCpuModel::vendor>};
