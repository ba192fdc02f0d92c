/*
 * Compares the time to parse a section file with the time to parse the same remotes from JSON. The
 * data is built and written in both forms beforehand, so the timed parts contain parsing alone.
 */
#include "bench/bench.hpp"
#include "section-config/remote_sample.hpp"

using section_config::SectionConfigData;

static SectionConfigData<sample::Remote> make_remotes(int count) {
  SectionConfigData<sample::Remote> remotes;
  std::string fingerprint = "A1";
  // Adds 31 pairs to the first, from ":07" for i = 1 to ":D9" for i = 31 (217), which makes 32
  // bytes in hex.
  for (int i = 1; i < 32; ++i) fingerprint += fmt::format(":{:02X}", i * 7 % 256);
  for (int i = 0; i < count; ++i) {
    // Every fourth remote, starting with number 0, is a dqz: 250 of 1,000.
    sample::Remote remote{.type = i % 4 ? sample::Kind::vxq : sample::Kind::dqz,
                          .id = fmt::format("remote-{}", i),
                          .authid = "root@pam!fleet-console",
                          .token = "-"};
    for (int node = 1; node <= 3; ++node)
      remote.nodes.push_back({{fmt::format("node{}.site-{}.example.com:8006", node, i), fingerprint}});
    remotes.insert(remote.id, remote);
  }
  return remotes;
}

int main() {
  auto remotes = make_remotes(1000);
  std::string text = write_section_config(sample::kRemotes, "remotes.cfg", remotes);
  JsonValue list = JsonValue::array();
  for (const auto& [_, remote] : remotes) list.push_back(schema::to_value(remote));
  std::string json = list.dump();
  bench::compare(
      "read a file of 1,000 remotes / parse them as JSON", 1.0,
      [&] { bench::keep(parse_section_config(sample::kRemotes, "remotes.cfg", text).size()); },
      [&] { bench::keep(JsonValue::parse(json).size()); }, 50);
  return bench::missed;
}
