#include "bench/bench.hpp"
#include "vxq-api-types/cluster.hpp"

// 50,000 guests as a cluster lists them, about 16 MB.
static std::string resource_list() {
  std::string text = "[";
  for (int i = 0; i < 50'000; ++i) {
    if (i) text += ',';
    text += fmt::format(
        R"({{"cpu":0.0{0}3,"disk":0,"diskread":{0}29384,"diskwrite":{0}1123,"id":"qemu/{0}","maxcpu":4,"maxdisk":34359738368,)"
        R"("maxmem":8589934592,"mem":{0}41024,"memhost":{0}51024,"name":"guest-{0}.example.org","netin":{0}777,"netout":{0}33,)"
        R"("node":"node-{1}","pool":"production","status":"running","tags":"web;blue","template":0,"type":"qemu",)"
        R"("uptime":{0}12,"vmid":{0}}})",
        i + 100, i % 16);
  }
  return text + "]";
}

int main() {
  std::string text = resource_list();
  using List = std::vector<vxq::ClusterResource>;
  List records = schema::read_json<List>(text);
  JsonValue tree = JsonValue::parse(text);

  bench::compare(
      "read 50,000 resources / parse them to a tree", 0.2, [&] { bench::keep(schema::read_json<List>(text).size()); },
      [&] { bench::keep(JsonValue::parse(text).size()); });
  bench::compare(
      "write 50,000 resources / dump their tree", 0.5, [&] { bench::keep(schema::write_json(records).size()); },
      [&] { bench::keep(tree.dump().size()); });
  return bench::missed;
}
