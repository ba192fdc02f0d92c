/*
 * Runs the readers of /proc and /sys against files recorded under a temporary root, and compares
 * the parsed values and the exact error texts. A test often records the same path again to go from
 * a good file to a bad one. The tests of CPU shares feed made-up readings and times instead, and
 * the one about zombies uses real processes.
 */
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "sys/host.hpp"
#include "sys/process.hpp"
#include "sys/statistics.hpp"
#include "sys/testing.hpp"
#include "sys/zfs.hpp"
#include "text/error.hpp"
#include "text/testing.hpp"

namespace sys {
namespace {

using std::chrono::seconds;
using testing::ElementsAre;
using testing::Pair;

// A root directory with recorded files.
class Proc : public testing::Test {
 protected:
  // Makes the directories on the way. The stream truncates, so a second record of a path replaces
  // the first.
  void record(const std::string& path, std::string_view content) {
    std::filesystem::create_directories(std::filesystem::path(root_ + path).parent_path());
    std::ofstream(root_ + path) << content;
  }

  // Takes a reader that needs only the root, and gives the text of its error, or "no error".
  std::string failure(auto read) {
    return outcome([&] { read(root_); });
  }

  // Must stand before root_, which is initialized from it.
  const TemporaryDirectory directory_;
  const std::string root_ = directory_;
};

TEST_F(Proc, CpuInfo) {
  std::string content;
  // Eight processors with the physical ids 0 and 1 in turn make two sockets. The clock rates run
  // from 2100.0 to 2100.7, and the last one stays. The model name holds a colon itself, since only
  // the first colon of a line divides it.
  for (int i = 0; i < 8; ++i)
    content += fmt::format(
        "processor\t: {}\nmodel name\t: Some: CPU\ncpu MHz\t\t: 2100.{}\nphysical id\t: {}\n"
        "flags\t\t: fpu vmx sse\npower management:\n\n",
        i, i, i % 2);
  record("/proc/cpuinfo", content);
  CpuInfo info = read_proc_cpuinfo(root_);
  EXPECT_EQ(info.model, "Some: CPU");
  EXPECT_EQ(info.mhz, 2100.7);
  EXPECT_EQ(info.cpus, 8u);
  EXPECT_EQ(info.sockets, 2u);
  EXPECT_TRUE(info.hvm);
  // Here vmx ends the line, and the reader looks for the word with a blank on both sides.
  record("/proc/cpuinfo", "flags: fpu vmx\n");
  EXPECT_FALSE(read_proc_cpuinfo(root_).hvm);
  record("/proc/cpuinfo", "processor\n");
  EXPECT_EQ(failure(read_proc_cpuinfo), "Error while parsing '/proc/cpuinfo'");
  // One more than the 255 that a physical id may reach.
  record("/proc/cpuinfo", "physical id: 256\n");
  EXPECT_EQ(failure(read_proc_cpuinfo), "number too large to fit in target type");
}

TEST_F(Proc, MemInfo) {
  record("/proc/meminfo",
         "MemTotal:  100 kB\nMemFree:  20 kB\nHugePages_Total: 3\nOdd:\nSwapTotal: 9 kB\nSwapFree: 4 kB\n");
  // MemAvailable is not recorded and stays 0, so all 100 kB count as used: 100 * 1024 = 102400.
  // Swap gives (9 - 4) * 1024 = 5120. The line "Odd:" has no value and is passed over.
  MemInfo info = read_proc_meminfo(root_);
  EXPECT_EQ(info.memtotal, 102400u);
  EXPECT_EQ(info.memfree, 20480u);
  EXPECT_EQ(info.memused, 102400u);
  EXPECT_EQ(info.swapused, 5120u);
  // Without the KSM file nothing counts as shared. Afterwards 12 pages of 4096 bytes make 49152.
  EXPECT_EQ(info.memshared, 0u);
  record("/sys/kernel/mm/ksm/pages_sharing", "12\n");
  EXPECT_EQ(read_proc_meminfo(root_).memshared, 49152u);
}

TEST_F(Proc, SmallFiles) {
  EXPECT_EQ(failure(read_proc_uptime),
            fmt::format("unable to read \"{}/proc/uptime\" - No such file or directory (os error 2)", root_));
  record("/proc/uptime", "350735.47 234388.90\n");
  EXPECT_EQ(read_proc_uptime(root_).uptime, 350735.47);
  EXPECT_EQ(read_proc_uptime(root_).idle, 234388.9);
  record("/proc/uptime", "350735.47\n");
  EXPECT_EQ(failure(read_proc_uptime), "Error while parsing '/proc/uptime'");

  record("/proc/loadavg", "0.5 1.25 2 1/80 99\n");
  EXPECT_THAT(read_proc_loadavg(root_), ElementsAre(0.5, 1.25, 2));
  // Two of the three averages.
  record("/proc/loadavg", "0.5 1.25");
  EXPECT_EQ(failure(read_proc_loadavg), "missing field in /proc/loadavg");

  // Two heading lines, then the devices. Received bytes are the first number and sent bytes the
  // ninth, hence 11 and 19 for eth0.
  record("/proc/net/dev", "Inter-|\n face |\n    lo: 1 2 3 4 5 6 7 8 9 10 11\n  eth0: 11 0 0 0 0 0 0 0 19 0\n");
  auto devices = read_proc_net_dev(root_);
  ASSERT_EQ(devices.size(), 2u);
  EXPECT_EQ(devices[1].device, "eth0");
  EXPECT_EQ(devices[1].receive, 11u);
  EXPECT_EQ(devices[1].transmit, 19u);
  // Eight numbers, so the ninth is missing.
  record("/proc/net/dev", "\n\neth0: 1 2 3 4 5 6 7 8\n");
  EXPECT_EQ(failure(read_proc_net_dev), "Error while parsing '/proc/net/dev'");
}

TEST_F(Proc, Stat) {
  // The total is 10 + 20 + … + 80 = 360. The last two counters, 90 and 100, are guest time, which
  // the kernel has already counted in user and nice.
  record("/proc/stat", "cpu  10 20 30 40 50 60 70 80 90 100\ncpu0 1\ncpu1 1\nintr 5\n");
  CpuStat stat = read_proc_stat(root_);
  EXPECT_EQ(stat.total, 360u);
  EXPECT_EQ(stat.guest_nice, 100u);
  EXPECT_EQ(stat.cpus, 2u);
  record("/proc/stat", "cpu  1 2 3 4 5 6 7 8 9\n");
  EXPECT_EQ(failure(read_proc_stat), "missing 'guest_nice' in /proc/stat");
  record("/proc/stat", "cpu  1 2 x\n");
  EXPECT_EQ(failure(read_proc_stat), "error parsing system: invalid digit found in string");
  // A line of a single processor doesn't stand in for the one with the sums.
  record("/proc/stat", "cpu0  1 2 3\n");
  EXPECT_EQ(failure(read_proc_stat), "failed to find 'cpu' line in /proc/stat");
}

TEST(CpuUsage, SharesOfTheTimeBetweenReadings) {
  CpuUsage usage;
  std::chrono::steady_clock::time_point start(seconds(1000));
  auto ticks = static_cast<std::uint64_t>(clock_ticks());
  // Feeds one reading, taken `after` the start, and returns the two shares that add_shares wrote
  // into it.
  auto shares = [&](std::uint64_t total, std::uint64_t idle, std::uint64_t iowait, auto after) {
    CpuStat stat{.idle = idle, .iowait = iowait, .total = total, .cpus = 2};
    usage.add_shares(stat, start + after);
    return std::pair(stat.cpu, stat.wait);
  };
  // Compared with zeros: 1 - 250 / 1000. There is no earlier time to measure the waiting against,
  // so its share is 0.
  EXPECT_THAT(shares(1000, 250, 10, seconds(0)), Pair(0.75, 0));  // since boot
  // Less than a second later the old shares come back, and this reading is not kept for the next
  // comparison.
  EXPECT_THAT(shares(1100, 350, 20, std::chrono::milliseconds(999)), Pair(0.75, 0));
  // Compared with the first reading: the total grew by 200 and idle by 50, so 1 - 50 / 200 = 0.75.
  // Two processors could wait 2 * 2 * ticks in two seconds, and waited for `ticks`: 0.25.
  EXPECT_THAT(shares(1200, 300, 10 + ticks, seconds(2)), Pair(0.75, 0.25));
  EXPECT_THAT(shares(1200, 300, 10 + ticks, seconds(4)), Pair(0.75, 0));  // no tick has passed
  // Idle fell from 300 to 290, which counts as no growth, so the whole time was busy.
  EXPECT_THAT(shares(1300, 290, 5, seconds(6)), Pair(1, 0));              // counters may fall
}

// The command is "a) b (c)", which only the first '(' and the last ')' of the line enclose
// rightly.
constexpr const char* kStatLine =
    "42 (a) b (c)) S 7 1 1 0 -1 4194560 1 2 3 4 11 12 5 6 20 0 3 0 12345 4096000 100 18446744073709551615 1\n";

TEST_F(Proc, Process) {
  record("/proc/42/stat", kStatLine);
  PidStat stat = read_proc_pid_stat(42, root_);
  EXPECT_EQ(stat.ppid, 7u);
  EXPECT_EQ(stat.status, 'S');
  EXPECT_EQ(stat.utime, 11u);
  EXPECT_EQ(stat.stime, 12u);
  EXPECT_EQ(stat.num_threads, 3u);
  EXPECT_EQ(stat.vsize, 4096000u);
  // 100 pages of 4096 bytes.
  EXPECT_EQ(stat.rss, 409600);
  EXPECT_TRUE(check_process_running(42, 12345, root_));
  // The same id with another start time is another process.
  EXPECT_FALSE(check_process_running(42, 12346, root_));
  EXPECT_FALSE(check_process_running(43, 12345, root_));
  // A line of process 42 in the directory of 43.
  record("/proc/43/stat", kStatLine);
  EXPECT_EQ(outcome([&] { read_proc_pid_stat(43, root_); }),
            "unexpected pid for process: found pid 42 in /proc/43/stat");

  struct {
    const char* line;
    const char* message;
  } wrong[] = {
      {"42 a", "missing '(' in /proc/PID/stat"},
      {"(a) S", "bad /proc/PID/stat line before the '('"},
      {"x (a) S", "bad pid in /proc/PID/stat: invalid digit found in string"},
      {"1 (a S", "missing ')' in /proc/PID/stat"},
      {"1 (a) SS 1", "invalid 'status' in /proc/PID/stat"},
      {"1 (a) S 7 1 1 0 -1 0 1 2 3 4 11 12 5 6 20 0 3 0 1 4 100", "missing 'it_real_value' in /proc/PID/stat"}};
  // Each line breaks off or goes wrong one step further on in the parser. The last one ends right
  // after rss.
  for (const auto& [line, message] : wrong) EXPECT_EQ(outcome([&] { parse_proc_pid_stat(line); }), message);
}

TEST(Process, ZombiesDontRun) {
  pid_t child = fork();
  // _exit leaves out the exit handlers and buffers that the child has copied from the test.
  if (child == 0) _exit(0);
  siginfo_t info;
  // WNOWAIT waits for the end but leaves the zombie in place, so that its /proc entry can still be
  // read. The waitpid below removes it.
  waitid(P_PID, child, &info, WEXITED | WNOWAIT);
  EXPECT_FALSE(check_process_running(child, read_proc_pid_stat(child).start_time));
  waitpid(child, nullptr, 0);
  EXPECT_TRUE(check_process_running(getpid(), read_proc_pid_stat(getpid()).start_time));
}

TEST_F(Proc, Firmware) {
  const std::string variable = "/sys/firmware/efi/efivars/SecureBoot-8be4df61-93ca-11d2-aa0d-00e098032b8c";
  EXPECT_TRUE(is_legacy_boot(root_));
  EXPECT_TRUE(is_secure_boot_off(root_));
  // Recording the variable also makes the efi directory, so the boot no longer counts as legacy.
  // With four bytes, or a fifth that is 0, secure boot is off; a fifth byte of 1 turns it on.
  record(variable, std::string("\6\0\0\0", 4));
  EXPECT_FALSE(is_legacy_boot(root_));
  EXPECT_TRUE(is_secure_boot_off(root_));
  record(variable, std::string("\6\0\0\0\0", 5));
  EXPECT_TRUE(is_secure_boot_off(root_));
  record(variable, std::string("\6\0\0\0\1", 5));
  EXPECT_FALSE(is_secure_boot_off(root_));
}

TEST_F(Proc, ZfsDatasets) {
  const std::string pool = "/proc/spl/kstat/zfs/rpool/";
  auto content = [](const char* dataset, const char* reads) {
    return fmt::format(
        "30 1 0x01\nname type data\ndataset_name 7 {}\nwrites 4 3\nnwritten 4 1000\nreads 4 {}\nnread 4 1024\n",
        dataset, reads);
  };
  auto read = [](const std::string& root) { read_zfs_dataset_io_stats("rpool/ROOT/a", root); };
  EXPECT_EQ(failure(read), "No such file or directory (os error 2)");
  record(pool + "state", "ONLINE\n");
  // Neither a name without a hexadecimal number nor the file of another dataset may spoil the
  // search.
  record(pool + "objset-0xg", "no counters");
  record(pool + "objset-0x1F", content("rpool/ROOT/b", "5"));
  EXPECT_EQ(failure(read), "could not find objset id for dataset");
  // A negative count reads as 0. Sectors have 512 bytes and are rounded down: 1024 bytes read make
  // 2, 1000 written make 1.
  record(pool + "objset-0x36", content("rpool/ROOT/a", "-5"));
  DiskIoStats stats = read_zfs_dataset_io_stats("rpool/ROOT/a", root_);
  EXPECT_EQ(stats.reads, 0u);
  EXPECT_EQ(stats.sectors_read, 2u);
  EXPECT_EQ(stats.writes, 3u);
  EXPECT_EQ(stats.sectors_written, 1u);
  EXPECT_EQ(read_zfs_dataset_io_stats("rpool/ROOT/b", root_).reads, 5u);

  // A dataset that was made anew has another file.
  std::filesystem::rename(root_ + pool + "objset-0x36", root_ + pool + "objset-0x40");
  // The first call still asks for the file found before and fails; the second finds the new one.
  EXPECT_EQ(failure(read), "could not parse 'objset-0x36' stat file");
  EXPECT_EQ(failure(read), "no error");
  record(pool + "objset-0x40", "\n\nreads 4\n");
  EXPECT_EQ(failure(read), "no value found");
}

}  // namespace
}  // namespace sys
