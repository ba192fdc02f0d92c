// The configuration of virtual machines and containers, as it is read and as it is changed. Numbered devices are kept
// by their number: net0 is net[0]. What is said of a device stays one text, as the cluster writes it.
#pragma once
#include "schema/record.hpp"
#include "vxq-api-types/enumerations.hpp"

namespace vxq {

// What can be read and changed alike.
struct QemuSettings {
  // Each member of this struct is either optional or a set of numbered texts, so a
  // default-constructed value has nothing set. That lets the same members serve for a
  // configuration that was read and for a change that names a few settings.
  std::optional<bool> acpi;
  std::optional<std::string> affinity, agent;
  std::optional<bool> allow_ksm;
  std::optional<std::string> amd_sev;
  std::optional<ClusterResourceHostArch> arch;
  std::optional<std::string> args, audio0;
  std::optional<bool> autostart;
  // A null in the answer counts as not set: "balloon":null is read without an error and isn't
  // written again.
  std::optional<std::uint64_t> balloon;
  std::optional<QemuConfigBios> bios;
  std::optional<std::string> boot, bootdisk, cdrom, cicustom, cipassword;
  std::optional<QemuConfigCitype> citype;
  std::optional<bool> ciupgrade;
  std::optional<std::string> ciuser;
  // Numbers may also arrive as text; "cores":"4" is read as 4 and written as a number.
  std::optional<std::uint64_t> cores;
  std::optional<std::string> cpu;
  std::optional<double> cpulimit;
  std::optional<std::uint32_t> cpuunits;
  std::optional<std::string> description, efidisk0;
  std::optional<bool> freeze;
  std::optional<std::string> hookscript;
  // Maps the device's number to its text and may have gaps. Being ordered by number, it puts 2
  // before 10, which sorting by name would not.
  schema::IndexedTexts hostpci;
  std::optional<std::string> hotplug;
  std::optional<QemuConfigHugepages> hugepages;
  schema::IndexedTexts ide;
  std::optional<std::string> intel_tdx;
  schema::IndexedTexts ipconfig;
  std::optional<std::string> ivshmem;
  std::optional<bool> keephugepages;
  std::optional<QemuConfigKeyboard> keyboard;
  std::optional<bool> kvm, localtime;
  std::optional<QemuConfigLock> lock;
  std::optional<std::string> machine, memory;
  std::optional<double> migrate_downtime;
  std::optional<std::uint64_t> migrate_speed;
  std::optional<std::string> name;
  // From net0, net2 and net10 come the keys 0, 2 and 10. Names such as net32, net05 or Net1 are
  // not taken for one of these devices and are dropped.
  schema::IndexedTexts net;
  std::optional<bool> numa;
  // Kept apart from the switch numa above. numa_array7 is read as entry 7, while numa0 belongs to
  // neither and is dropped.
  schema::IndexedTexts numa_array;
  std::optional<bool> onboot;
  // A value that the enumeration doesn't know is kept, not refused: "win99" is read and written
  // back unchanged, so code that switches over the values needs a branch for it.
  std::optional<QemuConfigOstype> ostype;
  schema::IndexedTexts parallel;
  std::optional<bool> protection, reboot;
  std::optional<std::string> rng0;
  schema::IndexedTexts sata, scsi;
  std::optional<QemuConfigScsihw> scsihw;
  std::optional<std::string> searchdomain;
  schema::IndexedTexts serial;
  std::optional<std::uint16_t> shares;
  std::optional<std::string> smbios1;
  std::optional<std::uint64_t> smp, sockets;
  std::optional<std::string> spice_enhancements, sshkeys, startdate, startup;
  std::optional<bool> tablet, tdf, is_template;
  std::optional<std::string> tpmstate0;
  // The highest number differs from family to family: unused255 is still kept, but for usb the
  // last is usb13.
  schema::IndexedTexts unused, usb;
  std::optional<std::uint64_t> vcpus;
  std::optional<std::string> vga;
  schema::IndexedTexts virtio, virtiofs;
  std::optional<std::string> vmgenid, vmstatestorage, watchdog;
  // A static member is inherited, so this also holds for the structs derived from these settings.
  static constexpr bool keeps_underscores = true;
};

// What only a configuration that was read has, such as the state of a running machine. Members
// whose type differs between reading and changing, such as nameserver and tags, are here and not
// in the shared base.
struct QemuConfig : QemuSettings {
  // Required: an answer without a digest, or with a null one, is refused as a whole.
  std::string digest;
  std::optional<std::string> meta, nameserver, parent, running_nets_host_mtu, runningcpu, runningmachine;
  std::optional<std::uint64_t> snaptime;
  std::optional<std::string> tags, vmstate;

  static const schema::RecordOf<QemuConfig> record;
};

// A change names only what should differ, and settings left unset are not touched by it. To clear
// a setting, put its name into remove.
struct UpdateQemuConfig : QemuSettings {
  std::optional<std::vector<std::string>> remove;
  std::optional<std::string> digest;
  std::optional<bool> force;
  // Lists here, while QemuConfig holds nameserver as one text, so a value that was read can't
  // simply be assigned back.
  std::optional<std::vector<std::string>> nameserver, revert;
  std::optional<bool> skiplock;
  std::optional<std::vector<std::string>> tags;

  static const schema::RecordOf<UpdateQemuConfig> record;
};

// The same as a task of the cluster.
struct UpdateQemuConfigAsync : UpdateQemuConfig {
  // Eight bits wide, so a larger number than 255 doesn't fit.
  std::optional<std::uint8_t> background_delay;
  std::optional<std::string> import_working_storage;

  static const schema::RecordOf<UpdateQemuConfigAsync> record;
};

// The container's counterpart to QemuSettings, again with optional members and numbered texts
// only, and shared by reading and changing.
struct LxcSettings {
  std::optional<LxcConfigArch> arch;
  std::optional<LxcConfigCmode> cmode;
  std::optional<bool> console;
  std::optional<std::uint16_t> cores;
  std::optional<double> cpulimit;
  std::optional<std::uint32_t> cpuunits;
  std::optional<bool> debug;
  std::optional<std::string> description;
  schema::IndexedTexts dev;
  // The text of env may contain NUL characters between its entries. Handle it with its length,
  // because a C string would end after the first entry.
  std::optional<std::string> entrypoint, env, features, hookscript, hostname;
  std::optional<LxcConfigLock> lock;
  std::optional<std::uint64_t> memory;
  schema::IndexedTexts mp, net;
  std::optional<bool> onboot;
  std::optional<LxcConfigOstype> ostype;
  std::optional<bool> protection;
  std::optional<std::string> rootfs, startup;
  std::optional<std::uint64_t> swap;
  // Travels as "template", a reserved word in C++ that no member can be called.
  std::optional<bool> is_template;
  std::optional<std::string> timezone;
  std::optional<std::uint8_t> tty;
  std::optional<bool> unprivileged;
  schema::IndexedTexts unused;
};

struct LxcConfig : LxcSettings {
  std::string digest;
  // A list of lists, each inner one meant to be a key and its value. The type doesn't fix their
  // length, so check for two entries before using them.
  std::optional<std::vector<std::vector<std::string>>> lxc;
  std::optional<std::string> nameserver, searchdomain, tags;

  static const schema::RecordOf<LxcConfig> record;
};

// Everything is optional, digest included, so an object with nothing set is written as {}.
struct UpdateLxcConfig : LxcSettings {
  std::optional<std::vector<std::string>> remove;
  std::optional<std::string> digest;
  // An unset list is left out, but an empty one is sent as [], so tags.emplace() is not the same
  // as leaving tags alone.
  std::optional<std::vector<std::string>> nameserver, revert, searchdomain, tags;

  static const schema::RecordOf<UpdateLxcConfig> record;
};

// A setting of a guest, and what it will be after the guest's next start.
struct PendingConfigValue {
  std::string key;
  // A number and not a bool, so values above 1 can be kept as they came.
  std::optional<std::uint8_t> remove;  // not 0: it will be gone
  // Any JSON value, since settings may be numbers, switches or texts. The two behave differently
  // when unset: value is written as null and pending is left out.
  std::optional<JsonValue> value, pending;

  static const schema::RecordOf<PendingConfigValue> record;
};

// None of the members is optional, so "not known" has no representation here.
struct QemuCpuModel {
  bool custom;
  std::string name, vendor;

  static const schema::RecordOf<QemuCpuModel> record;
};

}  // namespace vxq
