/*
 * Samples the load, memory, pressure, disk and network figures of this host and stores them as
 * series below nodes/localhost. Each source is read in an attempt of its own, which adds its
 * values only once the whole source has been read. CPU usage and the link table are kept in
 * statics between samples without a lock, so samples must not overlap.
 */
#include "server/metric_collection/host.hpp"

#include <sys/statvfs.h>

#include "logging/log.hpp"
#include "network/links.hpp"
#include "server/metric_collection/store.hpp"
#include "server/remotes/silence.hpp"
#include "sys/read.hpp"
#include "sys/statistics.hpp"
#include "sys/time.hpp"
#include "sys/zfs.hpp"
#include "text/fields.hpp"
#include "text/system_error.hpp"
#include "text/utf8.hpp"

namespace server::metric_collection {
namespace {

constexpr auto kRate = metrics::DataSourceType::derive;  // of counters that only grow

double number(std::uint64_t value) { return static_cast<double>(value); }

// "some avg10=0.12 avg60=0.10 avg300=0.08 total=123456"
double read_pressure_line(std::string_view line, std::string_view kind) {
  text::Fields fields(line);
  const auto found = fields.next();
  if (found.empty()) throw Error("unexpected pressure stall file format: missing pressure kind field");
  if (found != "some" && found != "full")
    throw Error("unexpected pressure stall file format: invalid pressure kind '{}'", found);
  // A valid kind in the wrong place, such as "full" on the first line.
  if (found != kind) throw Error("unexpected pressure record structure");
  constexpr std::string_view kPrefix = "avg10=";
  const auto average = fields.next();
  if (!average.starts_with(kPrefix))
    throw Error("unexpected pressure stall file format: expected '{}' prefix for next field", kPrefix);
  // "avg10=0.12" gives 0.12; the rest of the line is not looked at.
  return text::parse_number(average.substr(kPrefix.size()));
}

struct Pressure {
  double some, full;  // percent of the last ten seconds
};

Pressure read_pressure_file(const std::string& root, std::string_view kind) {
  const std::string path = fmt::format("{}/proc/pressure/{}", root, kind);
  const auto content = sys::read_file_if_exists(path);
  if (!content) throw Error("pressure stall info file does not exist: {}", path);
  const auto lines = text::split(*content, '\n');
  // Both lines are required, "some" before "full", even for the CPU, of which only the first is
  // used.
  if (lines.size() < 2) throw Error("unexpected pressure record structure");
  return {read_pressure_line(lines[0], "some"), read_pressure_line(lines[1], "full")};
}

struct Mount {
  std::string device, type, source;  // "8:1", "ext4", "/dev/sda1"
};

Mount find_root_mount(const std::string& root) {
  std::optional<Mount> found;  // the last one hides those before it
  const std::string mounts = sys::read_file(root + "/proc/self/mountinfo");
  for (std::string_view line : text::split_lines(mounts)) {
    // The number of optional fields before the dash varies, so the type and source can't be found
    // by counting from the start of the line.
    const std::size_t separator = line.find(" - ");
    if (separator == line.npos) continue;
    text::Fields place(line.substr(0, separator)), device(line.substr(separator + 3));
    // In "2 1 8:1 / / rw" this passes the two mount ids to reach "8:1"; the next skip passes the
    // root within the file system, which leaves the mount point.
    place.skip(2);
    const auto numbers = place.next();
    place.skip(1);
    if (place.next() != "/") continue;
    // Braces evaluate from left to right, which the two calls of take rely on: the type stands
    // before the source.
    found = {std::string(numbers), std::string(device.take("type")), std::string(device.take("source"))};
  }
  if (!found) throw Error("could not determine mounted device for path /");
  return *found;
}

// Discards count as writes.
sys::DiskIoStats read_root_device(const std::string& root) {
  const Mount mount = find_root_mount(root);
  // ZFS mounts have an anonymous device number, for which there is no entry in /sys/dev/block.
  if (mount.type == "zfs") return sys::read_zfs_dataset_io_stats(mount.source, root);
  // A file that doesn't exist reads as empty and so ends in the error about too few numbers.
  const std::string content =
      sys::read_file_if_exists(fmt::format("{}/sys/dev/block/{}/stat", root, mount.device)).value_or("");
  std::vector<std::uint64_t> numbers;
  for (const std::string_view field : text::split_words(content)) numbers.push_back(text::parse_unsigned(field));
  // With fewer than 15 numbers the discard counters, added in below, are missing.
  if (numbers.size() < 15) throw Error("could not read disk stats for /");
  // Completed reads, sectors read, writes, sectors written and the milliseconds spent on I/O. The
  // numbers passed over are merged requests, waiting times and requests in flight.
  return {numbers[0], numbers[2], numbers[4] + numbers[11], numbers[6] + numbers[13], numbers[9]};
}

// Asks for the links only every five minutes, since that starts a program. Only one sample is taken at a time.
const network::LinkTable& known_links() {
  static network::LinkTable links;
  static std::optional<std::chrono::steady_clock::time_point> updated;
  const auto now = std::chrono::steady_clock::now();
  if (!updated || now - *updated > std::chrono::minutes(5)) {
    logging::debug("updating cached network devices");
    links = network::read_link_table();
    // Set only after the table was read: if that throws, the next sample tries again at once.
    updated = now;
  }
  return links;
}

}  // namespace

std::vector<HostValue> collect_local_metrics(const std::string& root) {
  std::vector<HostValue> values;
  static Failures failures;  // some hosts never have all of them
  // The failure text is also the key by which a failure begins and ends, so each source needs a
  // text of its own. Success ends the failure; the level to log at comes from `failures`.
  // Exceptions other than Error pass through and end the whole sample.
  const auto attempt = [](const std::string& failure, auto&& read) {
    try {
      read();
      failures.end(failure);
    } catch (const Error& error) {
      logging::log(failures.begin(failure, std::current_exception()), "{}: {}", failure, chain(error));
    }
  };
  const auto add = [&](std::initializer_list<HostValue> more) { values.insert(values.end(), more); };

  attempt("failed to read '/proc/stat'", [&] {
    static sys::CpuUsage usage;  // since the last sample
    auto stat = sys::read_proc_stat(root);
    usage.add_shares(stat);
    add({{"cpu-current", stat.cpu}, {"cpu-iowait", stat.wait}});
  });
  attempt("failed to read '/proc/meminfo'", [&] {
    const auto memory = sys::read_proc_meminfo(root);
    add({{"mem-total", number(memory.memtotal)},
         {"mem-used", number(memory.memused)},
         {"swap-total", number(memory.swaptotal)},
         {"swap-used", number(memory.swapused)}});
  });
  // For the CPU, "full" has no meaning across the whole system, so only "some" is kept.
  attempt("failed to read CPU pressure stall information",
          [&] { add({{"cpu-pressure-some-avg10", read_pressure_file(root, "cpu").some}}); });
  attempt("failed to read memory pressure stall information", [&] {
    const Pressure pressure = read_pressure_file(root, "memory");
    add({{"mem-pressure-some-avg10", pressure.some}, {"mem-pressure-full-avg10", pressure.full}});
  });
  attempt("failed to read IO pressure stall information", [&] {
    const Pressure pressure = read_pressure_file(root, "io");
    add({{"io-pressure-some-avg10", pressure.some}, {"io-pressure-full-avg10", pressure.full}});
  });
  attempt("failed to read '/proc/loadavg'", [&] {
    const auto load = sys::read_proc_loadavg(root);
    add({{"cpu-avg1", load[0]}, {"cpu-avg5", load[1]}, {"cpu-avg15", load[2]}});
  });
  attempt("failed to collect blockdev statistics for '/'", [&] {
    const auto device = read_root_device(root);
    // These are running totals, stored as rates. The kernel counts sectors of 512 bytes whatever
    // the device uses. Ticks go from milliseconds to seconds, so their rate is the share of time
    // the disk was busy: 3000 ms more after 10 s gives 3 / 10 = 0.3.
    add({{"disk-read-iops", number(device.reads), kRate},
         {"disk-write-iops", number(device.writes), kRate},
         {"disk-read", 512 * number(device.sectors_read), kRate},
         {"disk-write", 512 * number(device.sectors_written), kRate},
         {"disk-io-ticks", number(device.io_ticks) / 1000, kRate}});
  });
  attempt("failed to query filesystem usage for '/'", [&] {
    struct statvfs usage{};
    // Asks about the real "/", even when `root` points elsewhere.
    if (statvfs("/", &usage) != 0) throw SystemError();
    // Block counts are in units of f_frsize; f_bsize steps in where that is zero.
    const std::uint64_t size = usage.f_frsize ? usage.f_frsize : usage.f_bsize;
    // f_bfree includes the blocks reserved for the superuser, so those count as free here.
    add({{"disk-total", number(usage.f_blocks * size)},
         {"disk-used", number((usage.f_blocks - usage.f_bfree) * size)}});
  });
  attempt("failed to collect network device statistics", [&] {
    std::uint64_t received = 0, sent = 0;
    const auto counters = sys::read_proc_net_dev(root);
    const network::LinkTable& links = known_links();
    for (const auto& device : counters) {
      const auto link = links.find(device.device);
      // Bridges, bonds and the like pass on what a physical link has already counted; adding them
      // would count the same bytes twice.
      if (link == links.end() || !link->second.physical) continue;
      received += device.receive;
      sent += device.transmit;
    }
    add({{"net-in", number(received), kRate}, {"net-out", number(sent), kRate}});
  });
  return values;
}

Async<void> collect_host_metrics() {
  // Reading files, and now and then starting a program for the links, can block, so it is kept off
  // the coroutine's own thread.
  auto values = co_await async::blocking([] { return collect_local_metrics(); });
  // One time for the whole sample, so that its values line up across the series.
  const std::int64_t now = sys::epoch_i64();
  co_await store([values = std::move(values), now](metrics::SeriesStore& series) {
    logging::Complaints failures(logging::Level::kError);  // a full disk gives cause for one with each value
    for (const HostValue& value : values)
      update_metric_value(series, fmt::format("nodes/localhost/{}", value.name), now, value.value, value.type,
                          failures);
  });
}

}  // namespace server::metric_collection
