// What a freshly installed host reports about itself. It is kept as it came and never interpreted.
#pragma once
#include "installer/filesystem.hpp"
#include "installer/system_info.hpp"

namespace installer {

// A flag that is left out where it isn't set.
struct Mark {
  bool is_set = false;
  // The fields below that hold a Mark are declared with unless_empty(), and this is what they go
  // by: a flag that is false counts as empty.
  bool empty() const { return !is_set; }
};

}  // namespace installer

// A specialization has to stand in a namespace that encloses schema, which is why installer is
// closed above and opened again below. It must also come before the first record that uses a Mark,
// or the general codec would be chosen there.
template <>
struct schema::ValueCodec<installer::Mark> {
  // Borrowed from bool, so that a schema shows a plain boolean and nothing of the wrapper.
  static constexpr Schema schema(std::string_view description) { return ValueCodec<bool>::schema(description); }
  // The codec for bool alone decides what counts as a flag. A member given as false leaves is_set
  // false, which is also how a Mark starts, so the two can't be told apart later.
  static void read(json::Reader& in, const json::Token& token, installer::Mark& value) {
    ValueCodec<bool>::read(in, token, value.is_set);
  }
  // Writes true or false even for a Mark that isn't set; leaving it out is up to the field that
  // holds it.
  static void write(json::Writer& out, const installer::Mark& value) { out.value(value.is_set); }
};

namespace installer {

struct ProductInfo {
  std::string fullname;
  // It can't be called as in the document, because short is a keyword of C++; fields() gives it
  // that name. Until it is read it holds vxq, the enumerator with the value 0.
  Product short_name = {};
  std::string version;

  static constexpr schema::RecordOptions options{.description = "Information about the installed product itself.",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&ProductInfo::fullname>("Full name of the product"),
                  field<&ProductInfo::short_name>("The name of the product.").named("short"),
                  field<&ProductInfo::version>("Version of the installed product")};
  }
};

struct KernelVersionInformation {
  std::string sysname, release, version, machine;

  static constexpr schema::RecordOptions options{.description = "The current kernel version (output of `uname`)",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&KernelVersionInformation::sysname>("The systemname/nodename"),
                  field<&KernelVersionInformation::release>("The kernel release number"),
                  field<&KernelVersionInformation::version>("The kernel version"),
                  field<&KernelVersionInformation::machine>("The machine architecture")};
  }
};

enum class BootType : std::uint8_t { bios, efi };
// Only the type of the argument matters, as it picks the overload. The list names no enumerators,
// so a word is tied to its value by position: bios is 0 and efi is 1. Both lists have to change
// together.
constexpr auto words(BootType) {
  return schema::enumeration({{"bios", "System boots using legacy BIOS."}, {"efi", "System boots using (U)EFI."}});
}

struct BootInfo {
  // Starts as bios, so that value alone doesn't tell whether anything was read.
  BootType mode = {};
  Mark secureboot;

  static constexpr schema::RecordOptions options{.description = "Information about the system boot status.",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&BootInfo::mode>("Whether the system boots using legacy BIOS or (U)EFI."),
        field<&BootInfo::secureboot>("Whether SecureBoot is enabled for the installation.").defaulted().unless_empty()};
  }
};

struct CpuInfo {
  std::uint64_t cores = 0, cpus = 0;
  std::string flags;
  bool hvm = false;
  std::string model;
  std::uint64_t sockets = 0;

  static constexpr schema::RecordOptions options{.description = "Information about the CPU(s) installed in the system",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    // Shared by the three counters. The bound goes with their unsigned type, which has no room for
    // negative numbers.
    constexpr IntegerSchema count{.minimum = 0};
    return Fields{field<&CpuInfo::cores>("Number of physical CPU cores.", count),
                  field<&CpuInfo::cpus>("Number of logical CPU cores aka. threads.", count),
                  field<&CpuInfo::flags>("CPU feature flag set as a space-delimited list."),
                  field<&CpuInfo::hvm>("Whether hardware-accelerated virtualization is supported."),
                  field<&CpuInfo::model>("Reported model of the CPU(s)"),
                  field<&CpuInfo::sockets>("Number of physical CPU sockets", count)};
  }
};

// Used for disks and network interfaces alike, so that their descriptions can't drift apart.
inline constexpr std::string_view kUdevProperties = "Properties about the device as given by udev.";

struct DiskInfo {
  std::uint64_t size = 0;  // in bytes
  Mark is_bootdisk;
  // Being a map, it holds a property once and sorted by name, whatever the order it was reported
  // in.
  Texts udev_properties;

  static constexpr schema::RecordOptions options{.description = "Holds information about a single disk in the system.",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&DiskInfo::size>("Size in bytes", IntegerSchema{.minimum = 0}),
        field<&DiskInfo::is_bootdisk>("Set to true if the disk is used for booting.").defaulted().unless_empty(),
        field<&DiskInfo::udev_properties>(kUdevProperties)};
  }
};

struct NetworkInterfaceInfo {
  // The MAC address is plain text here, while NetworkInterface, which an installer sends to get
  // its answer, has a MacAddress. The spelling therefore stays as it was reported.
  std::string name, mac;
  // Empty for an interface without an address.
  std::optional<Cidr> address;
  Mark is_management, is_pinned;
  Texts udev_properties;

  static constexpr schema::RecordOptions options{.description = "Holds information about a network interface.",
                                                 .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&NetworkInterfaceInfo::name>("Name of the interface"),
        field<&NetworkInterfaceInfo::mac>("MAC address of the interface"),
        field<&NetworkInterfaceInfo::address>(),
        field<&NetworkInterfaceInfo::is_management>(
            "Set to true if the interface is the chosen management interface during installation.")
            .defaulted()
            .unless_empty(),
        field<&NetworkInterfaceInfo::is_pinned>("Set to true if the network interface name was pinned based on "
                                                "the MAC address during the installation.")
            .defaulted()
            .unless_empty(),
        field<&NetworkInterfaceInfo::udev_properties>(kUdevProperties)};
  }
};

struct SshPublicHostKeys {
  std::string ecdsa, ed25519, rsa;

  static constexpr schema::RecordOptions options{
      .description = "Holds all the public keys for the different algorithms available.", .additional = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&SshPublicHostKeys::ecdsa>("ECDSA-based public host key"),
                  field<&SshPublicHostKeys::ed25519>("ED25519-based public host key"),
                  field<&SshPublicHostKeys::rsa>("RSA-based public host key")};
  }
};

// The root of the report, from which the other records in this header are reached. IsoInfo,
// SystemDMI and DocumentFormat also belong to the request for an answer, so a change to one of
// them alters both formats.
struct PostHookInfo {
  DocumentFormat format;
  std::string debian_version;
  ProductInfo product;
  IsoInfo iso;
  KernelVersionInformation kernel_version;
  BootInfo boot_info;
  CpuInfo cpu_info;
  SystemDMI dmi;
  InstalledFilesystem filesystem;
  std::string fqdn, machine_id;
  std::vector<DiskInfo> disks;
  std::vector<NetworkInterfaceInfo> network_interfaces;
  SshPublicHostKeys ssh_public_host_keys;
  RebootMode reboot_mode = {};

  // SystemInfo sets keeps_underscores and this record doesn't. The records that both formats share
  // have member names without underscores, so the difference doesn't touch them.
  static constexpr schema::RecordOptions options{
      .description = "All data sent as request payload with the post-installation-webhook POST request."};
  static constexpr auto fields() {
    using namespace schema;
    // members<> lists in one go seven records that get no description or other name at this place.
    // The name $schema has to be given as text, since $ isn't a portable character in a C++ name.
    return Fields{
        field<&PostHookInfo::format>().named("$schema"),
        field<&PostHookInfo::debian_version>(
            "major.minor version of Debian as installed, retrieved from /etc/debian_version"),
        members<&PostHookInfo::product, &PostHookInfo::iso, &PostHookInfo::kernel_version, &PostHookInfo::boot_info,
                &PostHookInfo::cpu_info, &PostHookInfo::dmi, &PostHookInfo::filesystem>,
        field<&PostHookInfo::fqdn>("Fully qualified domain name of the installed system"),
        field<&PostHookInfo::machine_id>("Unique systemd-id128 identifier of the installed system (128-bit, 16 bytes)"),
        field<&PostHookInfo::disks>("All disks detected on the system."),
        field<&PostHookInfo::network_interfaces>("All network interfaces detected on the system."),
        field<&PostHookInfo::ssh_public_host_keys>(),
        field<&PostHookInfo::reboot_mode>("Action to take after the installation completed successfully.")};
  }
};

}  // namespace installer
