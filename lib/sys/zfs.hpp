// What the kernel counts for ZFS datasets, which have no block device of their own.
#pragma once
#include <cstdint>
#include <string>

namespace sys {

struct DiskIoStats {
  std::uint64_t reads = 0;
  std::uint64_t sectors_read = 0;  // of 512 bytes
  std::uint64_t writes = 0;
  std::uint64_t sectors_written = 0;
  std::uint64_t io_ticks = 0;  // milliseconds; not counted for datasets
};

// `root` is where /proc is.
DiskIoStats read_zfs_dataset_io_stats(const std::string& dataset, const std::string& root = "");

}  // namespace sys
