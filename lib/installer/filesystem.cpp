#include "installer/filesystem.hpp"

#include "text/error.hpp"

namespace installer {

InstalledFilesystem InstalledFilesystem::parse(std::string_view text) {
  constexpr std::string_view kAll[] = {"ext4",          "xfs",           "zfs (RAID0)",   "zfs (RAID1)",
                                       "zfs (RAID10)",  "zfs (RAIDZ-1)", "zfs (RAIDZ-2)", "zfs (RAIDZ-3)",
                                       "btrfs (RAID0)", "btrfs (RAID1)", "btrfs (RAID10)"};
  if (std::ranges::find(kAll, text) == std::end(kAll)) throw Error("Could not find file system: {}", text);
  return {std::string(text)};
}

}  // namespace installer
