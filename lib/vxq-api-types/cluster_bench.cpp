/*
 * Measures the typed reader and writer against parsing and dumping a plain JSON tree. The two
 * builders make a long list of small records and one guest with many settings, and main runs both
 * approaches on the same text. The inputs are prepared before the timing, so that building them
 * does not count. The exit status comes from bench::missed.
 */
#include "bench/bench.hpp"
#include "vxq-api-types/cluster.hpp"
#include "vxq-api-types/guest_config.hpp"

// 50,000 guests as a cluster lists them, about 16 MB.
static std::string resource_list() {
  std::string text = "[";
  // The comma goes before each element but the first, since JSON allows none after the last.
  for (int i = 0; i < 50'000; ++i) {
    if (i) text += ',';
    // Argument 0 is i + 100 and argument 1 is i % 16, so the first guest gets vmid 100, node-0,
    // cpu 0.01003 and diskread 10029384. Starting at 100 keeps the glued numbers valid: from 0,
    // diskread would begin with a zero, which JSON forbids. The last guest's diskread is
    // 5009929384, which needs more than 32 bits. Doubled braces stand for single ones.
    text += fmt::format(
        R"({{"cpu":0.0{0}3,"disk":0,"diskread":{0}29384,"diskwrite":{0}1123,"id":"qemu/{0}","maxcpu":4,"maxdisk":34359738368,)"
        R"("maxmem":8589934592,"mem":{0}41024,"memhost":{0}51024,"name":"guest-{0}.example.org","netin":{0}777,"netout":{0}33,)"
        R"("node":"node-{1}","pool":"production","status":"running","tags":"web;blue","template":0,"type":"qemu",)"
        R"("uptime":{0}12,"vmid":{0}}})",
        i + 100, i % 16);
  }
  return text + "]";
}

// A virtual machine with 100 settings, of which half are numbered devices.
static std::string guest_config() {
  // Mixes numbers, a bool, numbers as text and a nested object, so the reader meets different
  // kinds of values. These 21 settings, the 62 from the next loop and the 17 unused disks add up
  // to 100.
  JsonValue config{{"acpi", 1},
                   {"agent", "enabled=1,fstrim_cloned_disks=1"},
                   {"balloon", "2048"},
                   {"bios", "ovmf"},
                   {"boot", "order=scsi0;net0"},
                   {"cores", 4},
                   {"cpu", "host"},
                   {"cpulimit", "3.5"},
                   {"description", "Serves the pages.\nAsk operations before it is stopped."},
                   {"digest", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
                   {"future", {{"nested", {1, 2, 3}}}},
                   {"kvm", true},
                   {"memory", "8192"},
                   {"name", "guest.example.org"},
                   {"numa", 1},
                   {"onboot", 1},
                   {"ostype", "l26"},
                   {"scsihw", "virtio-scsi-single"},
                   {"sockets", 2},
                   {"tags", "web;blue"},
                   {"vmgenid", "5a1c0d1c-0d5c-4d44-9f5c-4c1a1f2d3e4f"}};
  for (int i = 0; i < 31; ++i) {
    config[fmt::format("net{}", i)] = fmt::format("virtio=BC:24:11:00:00:{:02X},bridge=vmbr{},firewall=1", i, i % 4);
    config[fmt::format("scsi{}", i)] = fmt::format("pool:vm-100-disk-{},discard=on,iothread=1,size=32G", i);
  }
  // Counting from 40 gives disks 40 to 56, clear of the disks 0 to 30 that the scsi settings use.
  for (int i = 0; i < 17; ++i) config[fmt::format("unused{}", i)] = fmt::format("pool:vm-100-disk-{}", i + 40);
  return config.dump();
}

int main() {
  std::string text = resource_list();
  using List = std::vector<vxq::ClusterResource>;
  // Read once up front, like the tree below, so that the write comparison times only the output.
  List records = schema::read_json<List>(text, true);
  JsonValue tree = JsonValue::parse(text);

  bench::compare(
      "read 50,000 resources / parse them to a tree", 0.2,
      [&] { bench::keep(schema::read_json<List>(text, true).size()); },
      [&] { bench::keep(JsonValue::parse(text).size()); });
  bench::compare(
      "write 50,000 resources / dump their tree", 0.5, [&] { bench::keep(schema::write_json(records).size()); },
      [&] { bench::keep(tree.dump().size()); });

  const std::string config = guest_config();
  // Repeats a short read so that it takes long enough to time. The returned closure keeps its own
  // copy of read, whose parameter is gone by the time it runs; read itself refers to config, which
  // must outlive the comparison.
  auto thousand_times = [](auto read) {
    return [read] {
      for (int i = 0; i < 1000; ++i) bench::keep(read());
    };
  };
  bench::compare("read a guest's 100 settings / parse them to a tree", 0.5,
                 thousand_times([&] { return schema::read_json<vxq::QemuConfig>(config, true).net.size(); }),
                 thousand_times([&] { return JsonValue::parse(config).size(); }));
  return bench::missed;
}
