// Which filesystem an installer makes, on which disks, and what it does in the end.
#pragma once
#include "schema/enumeration.hpp"
#include "schema/text_members.hpp"

namespace installer {

enum class FilesystemType : std::uint8_t { ext4, xfs, btrfs, zfs };
constexpr auto words(FilesystemType) {
  return schema::enumeration(
      {{"ext4", "Fourth extended filesystem"}, {"xfs", "XFS"}, {"btrfs", "Btrfs"}, {"zfs", "ZFS"}});
}

enum class ZfsRaidLevel : std::uint8_t { raid0, raid1, raid10, raidz1, raidz2, raidz3 };
constexpr auto words(ZfsRaidLevel) {
  return schema::enumeration({{"RAID0", "RAID 0, aka. single or striped."},
                              {"raid0", "", true},
                              {"RAID1", "RAID 1, aka. mirror."},
                              {"raid1", "", true},
                              {"RAID10", "RAID 10, combining stripe and mirror."},
                              {"raid10", "", true},
                              {"RAIDZ-1", "ZFS-specific RAID level, provides fault tolerance for one disk."},
                              {"raidz-1", "", true},
                              {"RAIDZ-2", "ZFS-specific RAID level, provides fault tolerance for two disks."},
                              {"raidz-2", "", true},
                              {"RAIDZ-3", "ZFS-specific RAID level, provides fault tolerance for three disks."},
                              {"raidz-3", "", true}});
}

enum class BtrfsRaidLevel : std::uint8_t { raid0, raid1, raid10 };
constexpr auto words(BtrfsRaidLevel) {
  return schema::enumeration({{"RAID0", "RAID 0, aka. single or striped."},
                              {"raid0", "", true},
                              {"RAID1", "RAID 1, aka. mirror."},
                              {"raid1", "", true},
                              {"RAID10", "RAID 10, combining stripe and mirror."},
                              {"raid10", "", true}});
}

enum class ZfsChecksum : std::uint8_t { on, fletcher4, sha256 };
constexpr auto words(ZfsChecksum) {
  return schema::enumeration({{"on", "The default algorithm of ZFS."},
                              {"fletcher4", "Use Fletcher4 for checksumming."},
                              {"sha256", "Use SHA256 for checksumming."}});
}

enum class ZfsCompression : std::uint8_t { on, off, lzjb, lz4, zle, gzip, zstd };
constexpr auto words(ZfsCompression) {
  return schema::enumeration({{"on"}, {"off"}, {"lzjb"}, {"lz4"}, {"zle"}, {"gzip"}, {"zstd"}});
}

enum class BtrfsCompression : std::uint8_t { on, off, zlib, lzo, zstd };
constexpr auto words(BtrfsCompression) {
  return schema::enumeration({{"on", "Enable compression, chooses the default algorithm set by Btrfs."},
                              {"off", "Disable compression."},
                              {"zlib", "Use zlib for compression."},
                              {"lzo", "Use LZO for compression."},
                              {"zstd", "Use Zstandard for compression."}});
}

enum class RebootMode : std::uint8_t { reboot, power_off };
constexpr auto words(RebootMode) {
  return schema::enumeration({{"reboot", "Reboot the machine."}, {"power-off", "Power off and halt the machine."}});
}

enum class DiskSelectionMode : std::uint8_t { fixed, filter };
constexpr auto words(DiskSelectionMode) {
  return schema::enumeration(
      {{"fixed", "Install on the disks of a list."}, {"filter", "Install on the disks whose udev properties match."}});
}

enum class FilterMatch : std::uint8_t { any, all };
constexpr auto words(FilterMatch) {
  return schema::enumeration(
      {{"any", "Device must match any filter."}, {"all", "Device must match all given filters."}});
}

// Sizes are in GiB. What isn't set is the installer's choice.
using Size = std::optional<double>;

struct LvmOptions {
  Size hdsize, swapsize, maxroot, maxvz, minfree;

  static constexpr schema::RecordOptions options{
      .description = "LVM-specific filesystem options, when using ext4 or xfs as filesystem.", .refuse_others = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{
        field<&LvmOptions::hdsize>("Size of the root disk to use, in GiB.", NumberSchema{.minimum = 2.0}),
        field<&LvmOptions::swapsize>("Size of the swap volume, in GiB.", NumberSchema{.minimum = 0.0}),
        field<&LvmOptions::maxroot>("Maximum size of the `root` volume, in GiB.", NumberSchema{.minimum = 2.0}),
        field<&LvmOptions::maxvz>("Maximum size of the `data` volume, in GiB.", NumberSchema{.minimum = 0.0}),
        field<&LvmOptions::minfree>("Minimum amount of free space to leave on the LVM volume group, in GiB.",
                                    NumberSchema{.minimum = 0.0})};
  }
};

struct ZfsOptions {
  std::optional<ZfsRaidLevel> raid;
  std::optional<std::uint32_t> ashift, arc_max;
  std::optional<ZfsChecksum> checksum;
  std::optional<ZfsCompression> compress;
  std::optional<std::uint32_t> copies;
  Size hdsize;

  static constexpr schema::RecordOptions options{.description = "ZFS-specific filesystem options.",
                                                 .refuse_others = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&ZfsOptions::raid>("Available ZFS RAID levels."),
                  field<&ZfsOptions::ashift>("`ashift` value to create the zpool with.",
                                             IntegerSchema{.default_value = 12, .minimum = 9, .maximum = 16}),
                  field<&ZfsOptions::arc_max>("Maximum ARC size that ZFS should use, in MiB.",
                                              IntegerSchema{.minimum = 64, .maximum = UINT32_MAX}),
                  field<&ZfsOptions::checksum>("Possible checksum algorithms usable with ZFS."),
                  field<&ZfsOptions::compress>("Possible compression algorithms usable with ZFS."),
                  field<&ZfsOptions::copies>("`copies` value to create the zpool with.",
                                             IntegerSchema{.minimum = 1, .maximum = 3}),
                  field<&ZfsOptions::hdsize>("Size of the root disk to use, in GiB.", NumberSchema{.minimum = 2.0})};
  }
};

struct BtrfsOptions {
  Size hdsize;
  std::optional<BtrfsRaidLevel> raid;
  std::optional<BtrfsCompression> compress;

  static constexpr schema::RecordOptions options{.description = "Btrfs-specific filesystem options.",
                                                 .refuse_others = true};
  static constexpr auto fields() {
    using namespace schema;
    return Fields{field<&BtrfsOptions::hdsize>("Size of the root partition, in GiB.", NumberSchema{.minimum = 2.0}),
                  field<&BtrfsOptions::raid>("Available Btrfs RAID levels."),
                  field<&BtrfsOptions::compress>("Possible compression algorithms usable with Btrfs.")};
  }
};

// One for each FilesystemType.
using FilesystemOptions = std::variant<LvmOptions, LvmOptions, BtrfsOptions, ZfsOptions>;

// What an installed host has: "ext4", "xfs", "zfs (RAIDZ-1)", "btrfs (RAID10)".
struct InstalledFilesystem {
  std::string text;

  static InstalledFilesystem parse(std::string_view text);
  const std::string& to_string() const { return text; }
  static constexpr auto text_form() { return schema::StringSchema{.description = "Filesystem used for boot disk(s)"}; }
};

}  // namespace installer

template <>
struct schema::describe<installer::FilesystemOptions> {
  static constexpr Union tagged{"FilesystemOptions", "filesystem", words_of<installer::FilesystemType>.entries,
                                "Filesystem-specific options to set on the root disk.",
                                "Available filesystem during installation."};
};
