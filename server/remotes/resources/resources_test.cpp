/*
 * Checks the conversion of cluster entries and the rules of the search with tables of cases,
 * without any server. The first test sends JSON through convert and compares the written resource
 * as text, then reads that text back. The other two parse search texts and check which resources
 * they keep, and what they say about a remote before or after it is asked.
 */
#include <gtest/gtest.h>

#include "server/remotes/resources/convert.hpp"
#include "server/remotes/resources/search.hpp"

namespace server {
namespace {

// Members are written as they are declared, so the expected texts also fix that order. "nothing"
// can't be mistaken for a resource, which is written as a JSON object.
std::string convert(std::string_view entry) {
  auto resource = convert_cluster_resource("r1", schema::read_json<vxq::ClusterResource>(entry, true));
  return resource ? schema::write_json(*resource, json::Writer::Order::declared) : "nothing";
}

TEST(Resources, ComeFromWhatClustersReport) {
  // The first case has all the members of a guest, with maxcpu as a text and template as a number.
  // The second has hardly any and some bad ones: "nan" and -1 become 0, the missing vmid gives
  // "guest/0", and a tag list without tags isn't written at all. The two zones show both ways of
  // reporting one; only the older way puts an extra "sdn" into the id. The last four cases end in
  // nothing: a network of unknown or missing type, and two types without a helper.
  struct Case {
    std::string_view entry, resource;
  } cases[] = {
      {R"({"id":"qemu/100","type":"qemu","vmid":100,"name":"web","node":"n1","pool":"p","status":"running","cpu":0.5,
           "maxcpu":"4","disk":1,"maxdisk":2,"mem":3,"maxmem":4,"uptime":5,"template":0,"tags":"a;b, c;;"})",
       R"({"type":"vxq-qemu","cpu":0.5,"maxcpu":4.0,"disk":1,"maxdisk":2,"id":"remote/r1/guest/100","maxmem":4,"mem":3,)"
       R"("name":"web","node":"n1","pool":"p","status":"running","tags":["a","b","c"],"template":false,"uptime":5,)"
       R"("vmid":100})"},
      {R"({"id":"lxc/1","type":"lxc","cpu":"nan","tags":";;","maxmem":-1})",
       R"({"type":"vxq-lxc","cpu":0.0,"maxcpu":0.0,"disk":0,"maxdisk":0,"id":"remote/r1/guest/0","maxmem":0,"mem":0,)"
       R"("name":"","node":"","pool":"","status":"","template":false,"uptime":0,"vmid":0})"},
      {R"({"id":"node/n1","type":"node","node":"n1","status":"online","level":"c"})",
       R"({"type":"vxq-node","cgroup-mode":0,"cpu":0.0,"maxcpu":0.0,"id":"remote/r1/node/n1","maxmem":0,"mem":0,)"
       R"("node":"n1","uptime":0,"status":"online","level":"c"})"},
      {R"({"id":"storage/n1/local","type":"storage","storage":"local","node":"n1","status":"available","shared":1})",
       R"({"type":"vxq-storage","disk":0,"maxdisk":0,"id":"remote/r1/storage/n1/local","storage":"local","node":"n1",)"
       R"("status":"available","shared":true})"},
      {R"({"id":"sdn/n1/zone1","type":"sdn","sdn":"zone1","node":"n1","status":"ok"})",
       R"({"type":"vxq-network","network_type":"zone","id":"remote/r1/sdn/sdn/n1/zone1","node":"n1","network":"zone1",)"
       R"("status":"available","zone-type":"","legacy":true})"},
      {R"({"id":"network/n1/zone/z","type":"network","network-type":"zone","network":"z","node":"n1","zone-type":"evpn",
           "status":"deleted"})",
       R"({"type":"vxq-network","network_type":"zone","id":"remote/r1/network/n1/zone/z","node":"n1","network":"z",)"
       R"("status":"unknown","zone-type":"evpn","legacy":false})"},
      {R"({"id":"f","type":"network","network-type":"fabric","network":"f","protocol":"ospf","status":"pending"})",
       R"({"type":"vxq-network","network_type":"fabric","id":"remote/r1/f","node":"","network":"f","status":"pending",)"
       R"("protocol":"ospf"})"},
      {R"({"id":"f","type":"network","network-type":"tunnel"})", "nothing"},
      {R"({"id":"f","type":"network"})", "nothing"},
      {R"({"id":"p","type":"pool"})", "nothing"},
      {R"({"id":"x","type":"quantum"})", "nothing"},
  };
  for (const Case& one : cases) {
    EXPECT_EQ(convert(one.entry), one.resource);
    // There is no JSON to read back for an entry that was dropped.
    if (one.resource == "nothing") continue;
    // What the caches hold reads back; answers have the same members in the order of their names.
    auto back = schema::read_json<zek::Resource>(one.resource);
    // Reading and writing again must give the same text, or resources would change on their way
    // through the cache.
    EXPECT_EQ(schema::write_json(back, json::Writer::Order::declared), one.resource);
    EXPECT_EQ(schema::write_json(back), json::parse(one.resource).dump());
  }
}

TEST(Search, KeepsWhatItsTermsAllow) {
  using namespace zek;
  using enum RemoteState;
  // Sets only the members that the searches below look at; the others keep their defaults.
  auto guest = [](std::uint32_t id, std::string name, std::string status, bool is_template = false) {
    return GuestResource{.name = std::move(name), .status = std::move(status), .is_template = is_template, .vmid = id};
  };
  // The keys are names for the table below and aren't searched. The map goes through them in
  // alphabetical order, so the lists of kept names must be in that order too. "full" sits exactly
  // at a usage of 0.8, just below what counts as high.
  const std::map<std::string_view, Resource> resources{
      {"qemu", VxqQemuResource{guest(100, "Web-Ä", "running")}},
      {"template", VxqQemuResource{guest(101, "base", "stopped", true)}},
      {"lxc", VxqLxcResource{guest(7, "mail", "stopped")}},
      {"node", VxqNodeResource{.node = "web1", .status = "online"}},
      {"storage", VxqStorageResource{.storage = "local", .node = "web1", .status = "available"}},
      {"zone", VxqNetworkResource(NetworkZoneResource{.node = "web1", .network = "z", .legacy = true})},
      {"fabric", VxqNetworkResource(NetworkFabricResource{.node = "web1", .network = "f"})},
      {"backup", DqzNodeResource{.name = "localhost", .uptime = 5}},
      {"store", DqzDatastoreResource{.name = "store", .usage = 0.9, .maintenance = "offline", .backend_type = "s3"}},
      {"full", DqzDatastoreResource{.name = "full", .usage = 0.8}}};

  // Has to name all keys of the map in its order, since it is compared as text.
  constexpr std::string_view kAll = "backup fabric full lxc node qemu storage store template zone";
  // Terms with "+" are alternatives, of which one must hold, while those without it must all hold:
  // "+type:node +type:lxc status:on" keeps the two nodes but not the stopped container. Values
  // ignore case, as "template:YES" shows, but the names of terms don't, so "Name:mail" finds
  // nothing. A term about templates keeps guests only. A view term holds for everything here, so
  // "+view:x +name:mail" keeps all.
  struct Case {
    std::string_view search, kept;
  } cases[] = {
      {"", kAll},
      {"web", "fabric node qemu storage zone"},
      {"web-ä", "qemu"},
      {"web type:n", "fabric node zone"},
      {"+node +storage", "backup node storage"},
      {"+type:node +type:lxc status:on", "backup node"},
      {"status:run", "qemu"},
      {"status:under", "store"},
      {"template:YES", "template"},
      {"template:no", "lxc qemu"},
      {"template:maybe", ""},
      {"property:high-usage", "store"},
      {"property:s3,high", ""},
      {"network-type:z", "zone"},
      {"id:sdn/web1", "zone"},
      {"id:network/web1/fabric/f", "fabric"},
      {"id:qemu/10", "qemu template"},
      {"a:b:c", ""},
      {"Name:mail", ""},
      {"name:", ""},
      {"remote:R1 name:mail", "lxc"},
      {"+view:x +name:mail", kAll},
      {"+", ""},
  };
  for (const Case& one : cases) {
    Search search = parse_search(one.search);
    std::string kept;
    // Joins the names of the kept resources with single spaces, to compare them with the case in
    // one go.
    for (const auto& [name, resource] : resources)
      if (resource_kept(resource, "r1", online, {}, search)) kept.append(kept.empty() ? "" : " ").append(name);
    // The search text is added to the message, since the line number is the same for all cases.
    EXPECT_EQ(kept, one.kept) << one.search;
  }
  // A type that is asked for applies even when the search is empty.
  EXPECT_FALSE(resource_kept(resources.at("lxc"), "r1", online, ResourceType::qemu, {}));
  // On an offline remote the status of a resource counts as unknown, whatever it says itself: the
  // running guest isn't found by "+status:r". As "unknown" has an "o" inside and "+status:o" still
  // fails, a status is compared from its start. Kinds without a status of their own follow the
  // same rule.
  for (const auto& [name, resource] : resources) {
    EXPECT_FALSE(resource_kept(resource, "r1", offline, {}, parse_search("+status:o +status:r +status:a"))) << name;
    EXPECT_TRUE(resource_kept(resource, "r1", offline, {}, parse_search("status:unknown"))) << name;
  }
}

TEST(Search, SaysWhichRemotesToAsk) {
  using enum RemoteState;
  // The remote in question is named "cluster" and has the type vxq. admits tells whether it is
  // worth asking, unknown and offline whether it matches by itself in that state. They differ for
  // "template:no": the cluster may have such guests but is none itself. "status:online" still
  // matches while the state is unknown and fails once it is offline. "CLUS" finds the name in
  // spite of its case, whereas the remote type "VXQ" isn't recognized.
  struct Case {
    std::string_view search;
    bool only_remotes, admits, unknown, offline;
  } cases[] = {
      {"type:rem", true, true, true, true},
      {"type:remote foo", false, true, false, false},
      {"+type:remote foo", true, true, false, false},
      {"remote-type:vxq", false, true, true, true},
      {"remote-type:VXQ", false, false, false, false},
      {"status:online", false, true, true, false},
      {"status:OFF", false, true, true, true},
      {"name:CLUS", false, true, true, true},
      {"remote:CLUS", false, true, true, true},
      {"remote:other", false, false, false, false},
      {"template:no", false, true, false, false},
      {"wrong:1", false, false, false, false},
      {"view:x", false, true, true, true},
  };
  for (const Case& one : cases) {
    Search search = parse_search(one.search);
    // Puts the terms together in the same way as matches_remote does for a plan.
    auto matches = [&](RemoteState state) {
      return search.matches(
          [&](const SearchTerm& term) { return remote_matches_term("cluster", zek::RemoteType::vxq, state, term); });
    };
    EXPECT_EQ(search_concerns_only_remotes(search), one.only_remotes) << one.search;
    // Looks at name and type alone, as the plan does before any remote has answered.
    EXPECT_EQ(search.matches([](auto& term) { return remote_admits_term("cluster", zek::RemoteType::vxq, term); }),
              one.admits)
        << one.search;
    EXPECT_EQ(matches(unknown), one.unknown) << one.search;
    EXPECT_EQ(matches(offline), one.offline) << one.search;
  }
  // An empty search asks for everything, so it must not count as one about remotes, for which the
  // resources would be cleared.
  EXPECT_FALSE(search_concerns_only_remotes({}));
  // Of several views the first one counts, with or without a "+", and other words are passed over.
  EXPECT_EQ(search_view_name(parse_search("+view:a view:b x")), "a");
  EXPECT_EQ(search_view_name(parse_search("x")), std::nullopt);
}

}  // namespace
}  // namespace server
