/*
 * Lays out a small /proc and /sys in a temporary directory, takes one sample from it and compares
 * the complete set of values, so that a missing or an extra one fails as well. There is no
 * proc/stat or proc/net/dev, so those sources fail while the others must still deliver.
 */
#include "server/metric_collection/host.hpp"

#include <fstream>
#include <gmock/gmock.h>

#include "sys/testing.hpp"

namespace server::metric_collection {
namespace {

TEST(HostMetrics, AreInTheUnitsOfTheirCurves) {
  const sys::TemporaryDirectory root;
  const auto record = [&](const std::string& path, std::string_view content) {
    std::filesystem::create_directories((root / path).parent_path());
    std::ofstream(root / path) << content;
  };
  // Usage is expected from MemAvailable, not MemFree: (100 - 40) * 1024 = 61440 bytes. For swap it
  // is (8 - 5) * 1024 = 3072.
  record("proc/meminfo", "MemTotal: 100 kB\nMemFree: 10 kB\nMemAvailable: 40 kB\nSwapTotal: 8 kB\nSwapFree: 5 kB\n");
  record("proc/loadavg", "0.5 0.25 0.125 1/2 3");
  // The CPU file has a "full" line too, but its 0.5 must not turn up among the values.
  for (const char* kind : {"cpu", "memory", "io"})
    record(fmt::format("proc/pressure/{}", kind), "some avg10=1.5 avg60=0 avg300=0 total=9\nfull avg10=0.5 total=9\n");
  // Two mounts sit on "/", and the later one, 8:1, has to win over 0:1. The last line has an empty
  // source, which does no harm because its mount point is passed over first.
  record("proc/self/mountinfo",
         "1 0 0:1 / / rw - rootfs rootfs rw\n2 1 8:1 / / rw shared:1 - ext4 /dev/sda1 rw\n"
         "3 2 8:2 / /boot rw - ext4 /dev/sda2 rw\n4 2 0:5 / /run rw - tmpfs  rw\n");
  // Nearly every number equals its position, so a result shows which fields it was made from:
  // writes are 5 + 12. The tenth, 2500 ms, has to become 2.5 s.
  record("sys/dev/block/8:1/stat", "1 2 3 4 5 6 7 8 9 2500 11 12 13 14 15 16 17");

  std::map<std::string_view, double> values;
  for (const HostValue& value : collect_local_metrics(root)) values[value.name] = value.value;
  // These two come from the real file system and differ between machines. They are taken out here,
  // so the exact comparison below doesn't see them.
  for (const char* of_this_host : {"disk-total", "disk-used"}) EXPECT_GT(values.extract(of_this_host).mapped(), 0);
  EXPECT_THAT(values,
              testing::UnorderedElementsAreArray(std::map<std::string_view, double>{{"mem-total", 102400},
                                                                                    {"mem-used", 61440},
                                                                                    {"swap-total", 8192},
                                                                                    {"swap-used", 3072},
                                                                                    {"cpu-pressure-some-avg10", 1.5},
                                                                                    {"mem-pressure-some-avg10", 1.5},
                                                                                    {"mem-pressure-full-avg10", 0.5},
                                                                                    {"io-pressure-some-avg10", 1.5},
                                                                                    {"io-pressure-full-avg10", 0.5},
                                                                                    {"cpu-avg1", 0.5},
                                                                                    {"cpu-avg5", 0.25},
                                                                                    {"cpu-avg15", 0.125},
                                                                                    {"disk-read-iops", 1},
                                                                                    {"disk-write-iops", 5 + 12},
                                                                                    {"disk-read", 3 * 512},
                                                                                    {"disk-write", (7 + 14) * 512},
                                                                                    {"disk-io-ticks", 2.5}}));
}

}  // namespace
}  // namespace server::metric_collection
