/*
 * Builds constant schemas for the settings of virtual machines and containers: which keys a
 * setting takes, and the type, range and default of their values. Small helpers turn a description
 * and limits into a Schema, rows of Key pair names with such schemas, and a Layout gathers the
 * rows. Two tables, kDisk and kVolume, serve several layouts, with a bit mask choosing the rows.
 * At the end the `schema` of the layouts is copied into the public constants of qemu_formats and
 * lxc_formats. The work is done at compile time, so a mistake in the counted rows of the drives
 * stops the build.
 */
#include "vxq-api-types/device_formats.hpp"

#include "schema/enumeration.hpp"
#include "schema/layout.hpp"
#include "vxq-api-types/formats.hpp"

using namespace schema;
using namespace vxq;

namespace {

// The default is a plain bool, so a flag has one even when the caller gives none: it is then
// false. A flag that is on unless switched off needs `true` here, as `rombar` and `freeze-fs`
// have.
constexpr Schema flag(std::string_view description, bool otherwise = false) {
  return {BooleanSchema{description, otherwise}};
}
// The default comes last, after both limits, so a row that sets it has to fill or skip the limits
// first. `number(text, 2, {}, 2)` means at least 2, no maximum and a default of 2; an empty
// optional stands for no limit or no default.
constexpr Schema number(std::string_view description, std::optional<std::int64_t> minimum = {},
                        std::optional<std::int64_t> maximum = {}, std::optional<std::int64_t> otherwise = {}) {
  // IntegerSchema takes the default before the limits, unlike the parameters above. With 0, {} and
  // 4050 passed in, the members get 4050, 0 and {}. The three parameters have the same type, so
  // the compiler would not notice a swap.
  return {IntegerSchema{description, otherwise, minimum, maximum}};
}
// For values that may have a fraction, such as rates in megabytes. It takes no default and no
// maximum; a row that needs a maximum builds its NumberSchema by hand, as `aw-bits` in kMachine
// does.
constexpr Schema rate(std::string_view description, std::optional<double> minimum = {}) {
  return {NumberSchema{description, {}, minimum, {}}};
}
// A format can be a pointer to a pattern, a function that checks the text, or a span of known
// words; without one, the schema puts no form on the text. A default without a format needs `{}`
// in the format's place, as in `cputype`.
constexpr Schema words(std::string_view description, ApiStringFormat format = {},
                       std::optional<std::string_view> otherwise = {}, std::optional<std::uint64_t> max_length = {}) {
  // Designated initialisers must follow the order in which StringSchema declares its members,
  // which is not that of the parameters: max_length comes before format.
  return {
      StringSchema{.description = description, .default_value = otherwise, .max_length = max_length, .format = format}};
}

// Makes one array with static storage for each list of words. A schema can then hold a span over
// it without owning the words, and a list used twice shares its array. The words themselves are
// template arguments of class type, which have static storage too.
template <Literal... Words>
constexpr std::array<EnumValueEntry, sizeof...(Words)> kWords{EnumValueEntry{Words.view()}...};
// The words are template arguments so that the span can point to kWords; an array built inside the
// function would be gone after the return, and no constexpr schema could refer to it. The same
// words in another order make another array. The default has to be one of the words, as "2m" is
// for `efitype`.
template <Literal... Words>
constexpr Schema one_of(std::string_view description, std::optional<std::string_view> otherwise = {}) {
  return words(description, std::span<const EnumValueEntry>(kWords<Words...>), otherwise);
}

// Shared by the four drive layouts, the EFI disk and the TPM state, so a change here reaches six
// layouts. kVolume has a `size` row of its own with the same pattern.
constexpr auto kSize = words("The size, for information only.", &disk_size_pattern);
// Used by kHostpci and kUsb. The `dirid` of kVirtiofs follows the same pattern but has its own
// text.
constexpr auto kMapping = words("The cluster-wide mapping of the device.", &config_id_pattern);
// For the drives and the EFI disk. The TPM state takes fewer formats and therefore has its own
// list.
constexpr auto kImageFormat = one_of<"raw", "qcow", "qed", "qcow2", "vmdk", "cloop">("Format of the image.");

// Disks.

enum Bus { kIde = 1, kSata = 2, kScsi = 4, kVirtio = 8 };
// One table for the four kinds of drive. The last value of a row is a mask of Bus bits that says
// which kinds have the key; a row without one belongs to all four. The bits can be joined: kScsi |
// kVirtio is 4 | 8 = 12. The mask follows the bool, so a row with a mask must write out the
// `false`. Rows stand in byte order of their names, as do the keys of the layouts below.
// Percent-encoding can take three characters for a byte, so 120 and 60 leave room for a 40-byte
// model and a 20-byte serial number.
constexpr Key kDisk[]{
    {"aio", one_of<"native", "threads", "io_uring">("How the host reads and writes.")},
    {"backup", flag("Whether backups include the disk.")},
    {"bps", number("Most bytes read and written a second.")},
    {"bps_max_length", number("Seconds that a burst may last.", 1)},
    {"bps_rd", number("Most bytes read a second.")},
    {"bps_rd_max_length", number("Seconds that a burst of reading may last.", 1)},
    {"bps_wr", number("Most bytes written a second.")},
    {"bps_wr_max_length", number("Seconds that a burst of writing may last.", 1)},
    {"cache", one_of<"none", "writethrough", "writeback", "unsafe", "directsync">("The host's cache.")},
    {"detect_zeroes", flag("Whether written zeroes are looked for.")},
    {"discard", one_of<"ignore", "on">("What becomes of the guest's discard requests.")},
    {"file", words("The volume behind the disk.", verify_drive_file), true},
    {"format", kImageFormat},
    {"iops", number("Most operations a second.")},
    {"iops_max", number("Most operations a second in a burst.")},
    {"iops_max_length", number("Seconds that a burst may last.", 1)},
    {"iops_rd", number("Most reading operations a second.")},
    {"iops_rd_max", number("Most reading operations a second in a burst.")},
    {"iops_rd_max_length", number("Seconds that a burst of reading may last.", 1)},
    {"iops_wr", number("Most writing operations a second.")},
    {"iops_wr_max", number("Most writing operations a second in a burst.")},
    {"iops_wr_max_length", number("Seconds that a burst of writing may last.", 1)},
    {"iothread", flag("Whether the disk has a thread of its own."), false, kScsi | kVirtio},
    {"mbps", rate("Most megabytes read and written a second.")},
    {"mbps_max", rate("Most megabytes read and written a second in a burst.")},
    {"mbps_rd", rate("Most megabytes read a second.")},
    {"mbps_rd_max", rate("Most megabytes read a second in a burst.")},
    {"mbps_wr", rate("Most megabytes written a second.")},
    {"mbps_wr_max", rate("Most megabytes written a second in a burst.")},
    {"media", one_of<"cdrom", "disk">("The kind of drive.", "disk")},
    {"model", words("The reported name of the model, percent-encoded.", &url_encoded_pattern, {}, 120), false, kIde},
    {"product", words("The reported name of the product."), false, kScsi},
    {"queues", number("Number of queues.", 2), false, kScsi},
    {"replicate", flag("Whether the disk is replicated.", true)},
    {"rerror", one_of<"ignore", "report", "stop">("What happens when reading fails.")},
    {"ro", flag("Whether the disk is read-only."), false, kScsi | kVirtio},
    {"scsiblock", flag("Whether the guest gets a block device of the host with all its commands."), false, kScsi},
    {"serial", words("The reported serial number, percent-encoded.", &url_encoded_pattern, {}, 60)},
    {"shared", flag("Whether all nodes have this volume, although it is a local one.")},
    {"size", kSize},
    {"snapshot", flag("Whether changes are dropped at the end.")},
    {"ssd", flag("Whether the disk calls itself a solid-state one."), false, kIde | kSata | kScsi},
    {"vendor", words("The reported name of the vendor."), false, kScsi},
    {"werror", one_of<"enospc", "ignore", "report", "stop">("What happens when writing fails.")},
    {"wwn", words("The worldwide name: 0x and hexadecimal digits."), false, kIde | kSata | kScsi}};

// Counts the rows whose mask shares a bit with Bus, which is here the int parameter and hides the
// enum of that name. Layout needs the number as a template argument. For kIde, the 36 rows without
// a mask plus `model`, `ssd` and `wwn` give 39.
template <int Bus>
constexpr std::size_t kKeysOfDisk = std::ranges::count_if(kDisk, [](const Key& key) { return key.kinds & Bus; });
// The mask passed here must be the one given to kKeysOfDisk, since that count is the size of the
// layout. The size is written out because it can't come from the table: kDisk has 45 rows, and the
// layout keeps fewer.
constexpr Layout<kKeysOfDisk<kIde>> kIdeDisk("file", kDisk, kIde);
constexpr Layout<kKeysOfDisk<kSata>> kSataDisk("file", kDisk, kSata);
// Has more keys than the other drives: to the 36 common rows come `iothread`, `product`, `queues`,
// `ro`, `scsiblock`, `ssd`, `vendor` and `wwn`, which makes 44.
constexpr Layout<kKeysOfDisk<kScsi>> kScsiDisk("file", kDisk, kScsi);
// Just `iothread` and `ro` join the 36 common rows; the masks of `ssd` and `wwn` leave this bus
// out.
constexpr Layout<kKeysOfDisk<kVirtio>> kVirtioDisk("file", kDisk, kVirtio);
// Guards the masks: a row that is added, dropped or given to another bus changes a count and stops
// the build until the numbers here are adjusted on purpose. A new row without a mask raises all
// four by one.
static_assert(kKeysOfDisk<kIde> == 39 && kKeysOfDisk<kSata> == 38 && kKeysOfDisk<kScsi> == 44 &&
              kKeysOfDisk<kVirtio> == 38);

// With the rows in braces the compiler deduces the size of the layout, so no count has to be kept.
// `file` goes through the same check as in the drives. `efitype` and `ms-cert` have defaults, "2m"
// and "2011"; `format` has none.
constexpr Layout kEfiDisk("file", {{"efitype", one_of<"2m", "4m">("Size of the store of EFI variables.", "2m")},
                                   {"file", words("The volume behind the disk.", verify_drive_file), true},
                                   {"format", kImageFormat},
                                   {"ms-cert",
                                    one_of<"2011", "2023", "2023w", "2023k">("Which certificates are known.", "2011")},
                                   {"pre-enrolled-keys", flag("Whether the disk came with keys for a secure start.")},
                                   {"size", kSize}});
// Takes fewer image formats than kImageFormat: no qcow, qed or cloop. `format` has no default,
// while `version` falls back to "v1.2".
constexpr Layout kTpmState("file", {{"file", words("The volume behind the disk.", verify_drive_file), true},
                                    {"format", one_of<"raw", "qcow2", "vmdk">("Format of the image.")},
                                    {"size", kSize},
                                    {"version", one_of<"v1.2", "v2.0">("Version of the interface.", "v1.2")}});
// An unused disk has no options, just its volume. That is checked with verify_volume_id and not
// with verify_drive_file as in the other disks, so the rows can't simply be shared.
constexpr Layout kUnusedDisk("file", {{"file", words("The volume.", verify_volume_id), true}});

// Processors and memory.

constexpr EnumValueEntry kCpuModels[]{{"486"},
                                      {"a64fx"},
                                      {"athlon"},
                                      {"Broadwell"},
                                      {"Broadwell-IBRS"},
                                      {"Broadwell-noTSX"},
                                      {"Broadwell-noTSX-IBRS"},
                                      {"Cascadelake-Server"},
                                      {"Cascadelake-Server-noTSX"},
                                      {"Cascadelake-Server-v2"},
                                      {"Cascadelake-Server-v4"},
                                      {"Cascadelake-Server-v5"},
                                      {"ClearwaterForest"},
                                      {"ClearwaterForest-v2"},
                                      {"ClearwaterForest-v3"},
                                      {"Conroe"},
                                      {"Cooperlake"},
                                      {"Cooperlake-v2"},
                                      {"core2duo"},
                                      {"coreduo"},
                                      {"cortex-a35"},
                                      {"cortex-a53"},
                                      {"cortex-a55"},
                                      {"cortex-a57"},
                                      {"cortex-a710"},
                                      {"cortex-a72"},
                                      {"cortex-a76"},
                                      {"cortex-a78ae"},
                                      {"DiamondRapids"},
                                      {"EPYC"},
                                      {"EPYC-Genoa"},
                                      {"EPYC-Genoa-v2"},
                                      {"EPYC-IBPB"},
                                      {"EPYC-Milan"},
                                      {"EPYC-Milan-v2"},
                                      {"EPYC-Milan-v3"},
                                      {"EPYC-Rome"},
                                      {"EPYC-Rome-v2"},
                                      {"EPYC-Rome-v3"},
                                      {"EPYC-Rome-v4"},
                                      {"EPYC-Rome-v5"},
                                      {"EPYC-Turin"},
                                      {"EPYC-v3"},
                                      {"EPYC-v4"},
                                      {"EPYC-v5"},
                                      {"GraniteRapids"},
                                      {"GraniteRapids-v2"},
                                      {"GraniteRapids-v3"},
                                      {"GraniteRapids-v4"},
                                      {"GraniteRapids-v5"},
                                      {"Haswell"},
                                      {"Haswell-IBRS"},
                                      {"Haswell-noTSX"},
                                      {"Haswell-noTSX-IBRS"},
                                      {"host"},
                                      {"Icelake-Client"},
                                      {"Icelake-Client-noTSX"},
                                      {"Icelake-Server"},
                                      {"Icelake-Server-noTSX"},
                                      {"Icelake-Server-v3"},
                                      {"Icelake-Server-v4"},
                                      {"Icelake-Server-v5"},
                                      {"Icelake-Server-v6"},
                                      {"Icelake-Server-v7"},
                                      {"IvyBridge"},
                                      {"IvyBridge-IBRS"},
                                      {"KnightsMill"},
                                      {"kvm32"},
                                      {"kvm64"},
                                      {"max"},
                                      {"Nehalem"},
                                      {"Nehalem-IBRS"},
                                      {"neoverse-n1"},
                                      {"neoverse-n2"},
                                      {"neoverse-v1"},
                                      {"Opteron_G1"},
                                      {"Opteron_G2"},
                                      {"Opteron_G3"},
                                      {"Opteron_G4"},
                                      {"Opteron_G5"},
                                      {"Penryn"},
                                      {"pentium"},
                                      {"pentium2"},
                                      {"pentium3"},
                                      {"phenom"},
                                      {"qemu32"},
                                      {"qemu64"},
                                      {"SandyBridge"},
                                      {"SandyBridge-IBRS"},
                                      {"SapphireRapids"},
                                      {"SapphireRapids-v2"},
                                      {"SapphireRapids-v3"},
                                      {"SapphireRapids-v4"},
                                      {"SapphireRapids-v5"},
                                      {"SapphireRapids-v6"},
                                      {"SierraForest"},
                                      {"SierraForest-v2"},
                                      {"SierraForest-v3"},
                                      {"SierraForest-v4"},
                                      {"SierraForest-v5"},
                                      {"Skylake-Client"},
                                      {"Skylake-Client-IBRS"},
                                      {"Skylake-Client-noTSX-IBRS"},
                                      {"Skylake-Client-v4"},
                                      {"Skylake-Server"},
                                      {"Skylake-Server-IBRS"},
                                      {"Skylake-Server-noTSX-IBRS"},
                                      {"Skylake-Server-v4"},
                                      {"Skylake-Server-v5"},
                                      {"Westmere"},
                                      {"Westmere-IBRS"}};

// `cputype` has no list, because own types beginning with "custom-" can't be known here;
// kCpuModels serves `reported-model` alone. Both default to "kvm64". The models are sorted without
// regard to case ("athlon" before "Broadwell"), so a search that compares bytes can't rely on
// their order. `level` goes up to 4294967295, which fits the signed 64-bit limit. `phys-bits` is
// text with a check function, while `guest-phys-bits` is a number from 32 to 64.
constexpr Layout kCpu("cputype",
                      {{"cputype", words("The emulated type; own ones begin with \"custom-\".", {}, "kvm64")},
                       {"flags", words("Further features, separated by semicolons: +FLAG or -FLAG.")},
                       {"guest-phys-bits", number("Bits of physical addresses that the guest uses.", 32, 64)},
                       {"hidden", flag("Whether the guest can't see that it is a virtual machine.")},
                       {"hv-vendor-id", words("The vendor that guests made for it are told.")},
                       {"level", number("Highest basic CPUID leaf.", 0, UINT32_MAX)},
                       {"phys-bits", words("Bits of physical addresses that the guest is told.", verify_phys_bits)},
                       {"reported-model", words("The model that the guest is told.", std::span(kCpuModels), "kvm64")}});
// `allow-smt` is the one flag here that is on by default; the other three have to be asked for.
// `type` has no default.
constexpr Layout kSev("type", {{"allow-smt", flag("Whether the host may run several threads a core.", true)},
                               {"kernel-hashes", flag("Whether the guest's kernel is measured.")},
                               {"no-debug", flag("Whether debugging is forbidden.")},
                               {"no-key-sharing", flag("Whether keys stay with this guest.")},
                               {"type", one_of<"std", "es", "snp">("Which encryption."), true}});
// `type` knows a single word, and a further kind would be added to that list. Both numbers are
// open upwards. `vsock-cid` starts at 2, which is also its default: in vsock that is the host's
// address, and the lower ones have special meanings.
constexpr Layout kTdx("type", {{"attestation", flag("Whether the guest can prove its state.", true), true},
                               {"type", one_of<"tdx">("Which protection."), true},
                               {"vsock-cid", number("Address of the service that signs.", 2, {}, 2)},
                               {"vsock-port", number("Port of the service that signs.", 0, {}, 4050)}});
// From 16 MiB up with no maximum, and 512 by default. The empty argument holds the maximum's
// place; without it, 512 would become the upper limit.
constexpr Layout kMemory("current", {{"current", number("Memory in MiB.", 16, {}, 512), true}});
// `size` is a whole number from 1, so 0 is out of range. `name` has no default in the schema,
// since the usual name depends on the guest's number.
constexpr Layout kIvshmem("", {{"name", words("Name of the file; the guest's number by default.")},
                               {"size", number("Size in MB.", 1), true}});
// `cpus` and `hostnodes` are words without a format, so their form isn't checked by this layout.
// `memory` uses rate() for its type, a number that may have a fraction, and sets no limit.
constexpr Layout kNuma("", {{"cpus", words("The node's processors."), true},
                            {"hostnodes", words("Nodes of the host to use.")},
                            {"memory", rate("Memory of the node.")},
                            {"policy", one_of<"preferred", "bind", "interleave">("How strictly they are used.")}});
// `aw-bits` is spelt out because rate() can't set a maximum: it has no default and goes from 32 to
// 64. `type` has neither list nor default but a limit of 40 characters; the two `{}` hold the
// places before it.
constexpr Layout kMachine("type", {{"aw-bits", {NumberSchema{"Address width of the virtual IOMMU.", {}, 32, 64}}},
                                   {"enable-s3", flag("Whether the guest may suspend to memory.")},
                                   {"enable-s4", flag("Whether the guest may suspend to disk.")},
                                   {"type", words("The type of machine.", {}, {}, 40)},
                                   {"viommu", one_of<"intel", "virtio">("The virtual IOMMU.")}});

// Devices.

constexpr EnumValueEntry kNetModels[]{{"e1000"},  {"e1000-82540em"}, {"e1000-82544gc"}, {"e1000-82545em"}, {"e1000e"},
                                      {"i82551"}, {"i82557b"},       {"i82559er"},      {"ne2k_isa"},      {"ne2k_pci"},
                                      {"pcnet"},  {"rtl8139"},       {"virtio"},        {"vmxnet3"}};
// Ties the words of kNetModels to the keys `model` and `macaddr`, so both names must stay equal to
// those of the rows in kNet. It is a constant with a name because kNet is given its address, and a
// constexpr object can't point to a temporary.
constexpr KeyAliasInfo kModelIsKey{"model", kNetModels, "macaddr"};
// `model` draws on the same kNetModels as kModelIsKey, so a new card is added once for both. The
// `{}` after the rows skips a parameter to reach the pointer. `tag` runs from 1 to 4094 because
// the VLAN numbers 0 and 4095 are reserved. For `mtu`, 1 is no real size but stands for that of
// the bridge, so the minimum can't be raised without losing that meaning.
constexpr Layout kNet("model",
                      {{"bridge", words("The bridge that the device is attached to.", &bridge_name_pattern)},
                       {"firewall", flag("Whether the firewall guards this device.")},
                       {"link_down", flag("Whether the cable is pulled.")},
                       {"macaddr", words("The MAC address.", &unicast_mac_pattern)},
                       {"model", words("The emulated card.", std::span(kNetModels)), true},
                       {"mtu", number("Largest packet; 1 takes that of the bridge.", 1, 65520)},
                       {"queues", number("Number of queues.", 0, 64)},
                       {"rate", rate("Most megabytes a second.", 0)},
                       {"tag", number("The VLAN.", 1, 4094)},
                       {"trunks", words("VLANs that pass through.")}},
                      {}, &kModelIsKey);

// IPv4 and IPv6 have separate check functions, so a new row must take the one of its family. An
// address that is left out defaults to "dhcp", while the gateways have no default.
constexpr Layout kIpconfig("", {{"gw", words("Gateway for IPv4.", verify_ipv4)},
                                {"gw6", words("Gateway for IPv6.", verify_ipv6)},
                                {"ip", words("IPv4 address with its prefix length.", verify_ipv4_config, "dhcp")},
                                {"ip6", words("IPv6 address with its prefix length.", verify_ipv6_config, "dhcp")}});
// The device can be named by `host` or by the cluster-wide `mapping`. A row describes its own key,
// so nothing here relates the two. `rombar` is the one flag that is on by default. The device and
// vendor numbers are words without a format, not integers.
constexpr Layout kHostpci("host", {{"device-id", words("The device number that the guest sees.")},
                                   {"driver", one_of<"vfio", "keep">("The host's driver for the device.", "vfio")},
                                   {"host", words("The device's address, or a list of its virtual functions.")},
                                   {"legacy-igd", flag("Whether it is passed as the only graphics card.")},
                                   {"mapping", kMapping},
                                   {"mdev", words("The type of mediated device.")},
                                   {"pcie", flag("Whether the guest sees a PCI Express device.")},
                                   {"rombar", flag("Whether the guest sees the device's ROM.", true)},
                                   {"romfile", words("A file to use as the device's ROM.")},
                                   {"sub-device-id", words("The subsystem's device number that the guest sees.")},
                                   {"sub-vendor-id", words("The subsystem's vendor number that the guest sees.")},
                                   {"vendor-id", words("The vendor number that the guest sees.")},
                                   {"x-vga", flag("Whether the device serves as a VGA card.")}});
// `host` takes three forms in one text, a port, a pair of vendor and product, or the word "spice",
// and sets no format for them. `mapping` is the other way to name the device and follows a
// pattern.
constexpr Layout kUsb("host", {{"host", words("BUS-PORT, VENDOR:PRODUCT or \"spice\".")},
                               {"mapping", kMapping},
                               {"usb3", flag("Whether it is a USB 3 device.")}});
// `dirid` does two jobs: it names the mapped directory and is the tag that the guest mounts, so
// another value also changes what the guest has to mount. The three flags are off by default, and
// `cache` is "auto".
constexpr Layout kVirtiofs(
    "dirid", {{"cache", one_of<"auto", "always", "metadata", "never">("What the guest may keep.", "auto")},
              {"direct-io", flag("Whether direct input and output are honoured.")},
              {"dirid", words("The mapped directory, which is also the tag to mount.", &config_id_pattern), true},
              {"expose-acl", flag("Whether access control lists are passed on.")},
              {"expose-xattr", flag("Whether extended attributes are passed on.")}});
// Numbered words such as "qxl2" or "serial0" are entries of their own, as the list can't describe
// a range: one more number needs one more word. `memory` goes from 4 to 512 MiB and has no
// default.
constexpr Layout kVga("type",
                      {{"clipboard", one_of<"vnc">("Another clipboard than that of the display.")},
                       {"memory", number("Memory in MiB.", 4, 512)},
                       {"type",
                        one_of<"cirrus", "qxl", "qxl2", "qxl3", "qxl4", "none", "serial0", "serial1", "serial2",
                               "serial3", "std", "virtio", "virtio-gl", "vmware">("The type of display.", "std")}});
// "none" is a choice of `driver` and differs from leaving the key out, which means "spice".
// `device` has no default.
constexpr Layout kAudio("", {{"device", one_of<"ich9-intel-hda", "intel-hda", "AC97">("The emulated card."), true},
                             {"driver", one_of<"spice", "none">("Where the sound goes.", "spice")}});
// The two numbers work together: 1024 bytes in 1000 milliseconds make 1 KiB a second by default,
// and halving `period` alone would double that. Since 0 means no limit for `max_bytes`, it is the
// largest setting and not the smallest. Neither number has a minimum or maximum in the schema.
constexpr Layout kRng("source",
                      {{"max_bytes", number("Most bytes a period; 0 is no limit.", {}, {}, 1024)},
                       {"period", number("Length of a period in milliseconds.", {}, {}, 1000)},
                       {"source", one_of<"/dev/urandom", "/dev/random", "/dev/hwrng">("Where the host takes them."),
                        true}});
// An absent `model` means "i6300esb", while `action` has no default. Its word "none" is a choice
// like the others and not the same as leaving the key out.
constexpr Layout kWatchdog(
    "model",
    {{"action", one_of<"reset", "shutdown", "poweroff", "pause", "debug", "none">("What happens when it barks.")},
     {"model", one_of<"i6300esb", "ib700">("The emulated card.", "i6300esb")}});

// Start, and what the guest is told.

constexpr Layout kAgent("enabled",
                        {{"enabled", flag("Whether the guest's agent is spoken to."), true},
                         {"freeze-fs", flag("Whether file systems are frozen for snapshots and backups.", true)},
                         {"fstrim_cloned_disks", flag("Whether disks are trimmed after a move or migration.")},
                         {"type", one_of<"virtio", "isa">("The way to the agent.", "virtio")}});
// Two forms stand side by side, letters in `legacy` and a list in `order`. `legacy` has a default
// although it is deprecated, and the `{}` before "cdn" holds the place of the format.
constexpr Layout kBoot("legacy", {{"legacy", words("Letters of the devices to start from. Deprecated.", {}, "cdn")},
                                  {"order", words("The devices to start from, separated by semicolons.")}});
// All four keys name a file by its volume and so share verify_volume_id. What the files contain
// plays no part here.
constexpr Layout kCicustom("", {{"meta", words("A file with the instance's data.", verify_volume_id)},
                                {"network", words("A file with the network's settings.", verify_volume_id)},
                                {"user", words("A file with the user's data.", verify_volume_id)},
                                {"vendor", words("A file with the vendor's data.", verify_volume_id)}});
// `creation-qemu` is text, because a version with several dots is no number. `ctime` starts at 0
// and has no upper limit.
constexpr Layout kMeta("", {{"creation-qemu", words("Version of the program that made the guest.")},
                            {"ctime", number("When the guest was made.", 0)}});
// `base64` tells how the other seven values are to be read. They may be plain or encoded, so none
// of them has a format, not even `uuid`.
constexpr Layout kSmbios("", {{"base64", flag("Whether the other values are in base64.")},
                              {"family", words("The family.")},
                              {"manufacturer", words("The manufacturer.")},
                              {"product", words("The product.")},
                              {"serial", words("The serial number.")},
                              {"sku", words("The stock number.")},
                              {"uuid", words("The UUID.")},
                              {"version", words("The version.")}});
// The defaults are false and "off", so leaving out both keys turns nothing on.
constexpr Layout kSpice("",
                        {{"foldersharing", flag("Whether folders can be shared.")},
                         {"videostreaming", one_of<"off", "all", "filter">("Which videos are compressed.", "off")}});

// Containers.

enum Mounted { kRootDirectory = 1, kMountPoint = 2 };
// One table for the root and the other mount points of a container, filtered by the bits of
// Mounted as kDisk is by those of Bus. Three of the 12 rows carry kMountPoint and are kept from
// the root: `backup`, `keepattrs` and `mp`. A row without a mask belongs to both kinds. `mp` and
// `volume` go through the same check function, so a change to it affects both.
constexpr Key kVolume[]{
    {"acl", flag("Explicitly enable or disable ACL support.")},
    {"backup", flag("Whether to include the mount point in backups."), false, kMountPoint},
    {"idmap", words("Which users and groups of the container are which of the disk.")},
    {"keepattrs", flag("Inherit ownership and permissions from the mount point directory."), false, kMountPoint},
    {"mountoptions", words("Extra mount options for rootfs/mps.")},
    {"mp", words("Where the container sees it. No part may be a link.", verify_mount_point_path), true, kMountPoint},
    {"quota", flag("Whether there are user quotas inside the container.")},
    {"replicate", flag("Will include this volume to a storage replica job.", true)},
    {"ro", flag("Read-only mount point")},
    {"shared", flag("Whether all nodes have what is mounted, although it is no volume.")},
    {"size", words("Volume size (read only value).", &disk_size_pattern)},
    {"volume", words("Volume, device or directory to mount into the container.", verify_mount_point_path), true}};
// The 3 stands for the rows marked kMountPoint and is counted by hand: 12 - 3 = 9. Another such
// row makes it 4; a row for both kinds needs no change, as std::size follows the table.
constexpr Layout<std::size(kVolume) - 3> kRoot("volume", kVolume, kRootDirectory);
// No row is marked for the root alone, so a mount point takes the whole table. The first such row
// would call for a subtraction here too.
constexpr Layout<std::size(kVolume)> kMount("volume", kVolume, kMountPoint);
// The check is verify_volume_id, as in kUnusedDisk. It is not the one of kVolume, where `volume`
// may also be a device or directory.
constexpr Layout kUnusedVolume("volume",
                               {{"volume", words("The volume that is not used currently.", verify_volume_id), true}});
// `mode` is text, so digits such as 0660 keep their leading zero. `uid` and `gid` start at 0 and
// have neither a maximum nor a default.
constexpr Layout kDevice("path", {{"deny-write", flag("Deny the container to write to the device")},
                                  {"gid", number("Group ID to be assigned to the device node", 0)},
                                  {"mode", words("Access mode to be set on the device node")},
                                  {"path", words("Device to pass through to the container", verify_device_string)},
                                  {"uid", number("User ID to be assigned to the device node", 0)}});
// The five flags are false by default, so a feature has to be switched on by name. `mount` takes
// several types in one text and sets no format for it.
constexpr Layout kFeatures("", {{"force_rw_sys", flag("Whether an unprivileged container may write to all of /sys.")},
                                {"fuse", flag("Whether the container may use file systems in user space.")},
                                {"keyctl", flag("Whether an unprivileged container may call keyctl().")},
                                {"mknod", flag("Whether an unprivileged container may make some device nodes.")},
                                {"mount", words("Types of file systems that may be mounted.")},
                                {"nesting", flag("Allow nesting")}});
// The container's counterpart of kNet, with limits of its own: `mtu` goes from 64 to 65535, not
// from 1 to 65520, and 1 has no special meaning. `ip` and `ip6` use the checks of kIpconfig but
// don't default to "dhcp". `hwaddr` has no default in the schema because an address is chosen when
// it is left out. `bridge` is free text here, while kNet gives it a pattern.
constexpr Layout kInterface("", {{"bridge", words("Bridge to attach the network device to.")},
                                 {"firewall", flag("Controls whether this interface's firewall rules should be used.")},
                                 {"gw", words("Default gateway for IPv4 traffic.", verify_ipv4)},
                                 {"gw6", words("Default gateway for IPv6 traffic.", verify_ipv6)},
                                 {"host-managed", flag("Whether the host sets the interface's addresses.")},
                                 {"hwaddr", words("The MAC address; one is chosen by default.", &unicast_mac_pattern)},
                                 {"ip", words("IPv4 address in CIDR format.", verify_ipv4_config)},
                                 {"ip6", words("IPv6 address in CIDR format.", verify_ipv6_config)},
                                 {"link_down", flag("Whether this interface should be disconnected (like pulling the "
                                                    "plug).")},
                                 {"mtu", number("Largest packet.", 64, 65535)},
                                 {"name", words("Name of the device as the container sees it."), true},
                                 {"rate", rate("Apply rate limiting to the interface")},
                                 {"tag", number("VLAN tag for this interface.", 1, 4094)},
                                 {"trunks", words("VLAN ids to pass through the interface")},
                                 {"type", one_of<"veth">("Network interface type.")}});

}  // namespace

namespace vxq {

// Defines constants that must be declared beforehand, since a qualified name can't introduce a new
// one. constinit demands values known at compile time, so start-up code elsewhere can read them
// whatever the order of initialisation. The Schema objects are copies, but the layouts, word lists
// and rows behind them have static storage and last as long as the program. A new layout needs a
// definition here to be seen outside the unnamed namespace.
constinit const Schema qemu_formats::agent = kAgent.schema, qemu_formats::amd_sev = kSev.schema,
                       qemu_formats::audio = kAudio.schema, qemu_formats::boot = kBoot.schema,
                       qemu_formats::cicustom = kCicustom.schema, qemu_formats::cpu = kCpu.schema,
                       qemu_formats::efi_disk = kEfiDisk.schema, qemu_formats::hostpci = kHostpci.schema,
                       qemu_formats::ide = kIdeDisk.schema, qemu_formats::intel_tdx = kTdx.schema,
                       qemu_formats::ipconfig = kIpconfig.schema, qemu_formats::ivshmem = kIvshmem.schema,
                       qemu_formats::machine = kMachine.schema, qemu_formats::memory = kMemory.schema,
                       qemu_formats::meta = kMeta.schema, qemu_formats::net = kNet.schema,
                       qemu_formats::numa = kNuma.schema, qemu_formats::rng = kRng.schema,
                       qemu_formats::sata = kSataDisk.schema, qemu_formats::scsi = kScsiDisk.schema,
                       qemu_formats::smbios = kSmbios.schema, qemu_formats::spice_enhancements = kSpice.schema,
                       qemu_formats::tpm_state = kTpmState.schema, qemu_formats::unused = kUnusedDisk.schema,
                       qemu_formats::usb = kUsb.schema, qemu_formats::vga = kVga.schema,
                       qemu_formats::virtio = kVirtioDisk.schema, qemu_formats::virtiofs = kVirtiofs.schema,
                       qemu_formats::watchdog = kWatchdog.schema;
// `net` and `unused` exist in both groups with different layouts: here kInterface and
// kUnusedVolume, above kNet and kUnusedDisk. A mix-up would still compile, as each of them is a
// plain Schema.
constinit const Schema lxc_formats::device = kDevice.schema, lxc_formats::features = kFeatures.schema,
                       lxc_formats::mount_point = kMount.schema, lxc_formats::net = kInterface.schema,
                       lxc_formats::root = kRoot.schema, lxc_formats::unused = kUnusedVolume.schema;

}  // namespace vxq
