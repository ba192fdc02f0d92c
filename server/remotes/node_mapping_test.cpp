/*
 * Tests the mapping in memory, without its file. One test follows the names of nodes as they move
 * between hosts and as hosts leave the configuration. The other feeds rounds of answers to a
 * single cache and checks after each which hosts are astray.
 */
#include "server/remotes/node_mapping.hpp"

#include <gtest/gtest.h>

namespace server {
namespace {

zek_config::Remotes one_remote(zek::RemoteType type, std::initializer_list<const char*> hosts) {
  zek_config::Remote remote{.type = type, .id = "east"};
  for (const char* host : hosts) remote.nodes.push_back({{.hostname = host}});
  zek_config::Remotes remotes;
  remotes.insert("east", remote);
  return remotes;
}

TEST(RemoteMappingCache, FindsNodesByTheNamesThatTheirHostsGave) {
  RemoteMappingCache cache;
  cache.follow(one_remote(zek::RemoteType::vxq, {"a", "b"}));
  RemoteMapping& east = cache.remotes.at("east");
  east.set_node_name("a", "node1");
  east.set_node_name("b", "node2");
  EXPECT_EQ(cache.lookup_node("east", "node1")->hostname, "a");
  EXPECT_FALSE(cache.lookup_node("west", "node1"));

  // node1 has to vanish with this, as no host goes by that name any more.
  east.set_node_name("a", "node3");  // another machine has taken the address
  EXPECT_FALSE(cache.lookup_node("east", "node1"));
  EXPECT_EQ(cache.lookup_node("east", "node3")->hostname, "a");
  east.set_node_name("b", "node3");  // and then moved
  // At this point a still has node3 noted as its name, though the name leads to b. Renaming a must
  // not take it away from b.
  east.set_node_name("a", "node4");
  EXPECT_EQ(cache.lookup_node("east", "node3")->hostname, "b");

  cache.follow(one_remote(zek::RemoteType::vxq, {"a"}));
  EXPECT_FALSE(cache.lookup_node("east", "node3"));
  EXPECT_EQ(cache.lookup_node("east", "node4")->hostname, "a");
  // A remote of another type starts from nothing, even though its host is called the same.
  cache.follow(one_remote(zek::RemoteType::dqz, {"a"}));
  EXPECT_TRUE(cache.remotes.at("east").hosts.empty());
}

// Each host answers with "HOST:CLUSTER:NODES", its own node first; a node that stands alone names no cluster.
std::vector<HostAnswer> answers(std::initializer_list<std::string_view> texts) {
  std::vector<HostAnswer> all;
  for (const std::string_view text : texts) {
    // "b:x:123" becomes host b with node name 3 in cluster x of the nodes 1, 2 and 3. In "b::7"
    // the second colon follows at once, so the cluster gets no name and its only node is 7.
    HostAnswer answer{.host = std::string(text.substr(0, 1)), .node_name = std::string(1, text.back())};
    const std::string_view cluster = text.substr(2, text.find(':', 2) - 2);
    if (!cluster.empty()) answer.cluster.name = cluster;
    for (const char node : text.substr(text.find(':', 2) + 1)) answer.cluster.nodes.insert(std::string(1, node));
    all.push_back(std::move(answer));
  }
  return all;
}

TEST(RemoteMappingCache, LeavesOutHostsThatLeadToOtherClusters) {
  // Each round starts from what the ones before have left, so their order matters. In the round of
  // the split, for example, the remote is x with {3,6} and a is astray already: a has no say, b
  // brings {6,7} with 6 in common, and a with its {3} shares nothing with that.
  struct {
    std::string_view what;
    std::vector<HostAnswer> said;
    std::set<std::string> astray;
  } const rounds[] = {
      {"the first that answers tells who the remote is", answers({"b:x:123", "c:y:45"}), {"c"}},
      {"nobody takes its place while it is down", answers({"c:y:45"}), {"c"}},
      {"nodes that join and leave are no other cluster", answers({"a:x:3671"}), {"c"}},
      {"a host comes back with its cluster", answers({"a:x:3671", "c:x:3671"}), {}},
      {"equal names of nodes say nothing about other clusters", answers({"a:x:3671", "b:y:3671"}), {"b"}},
      {"an address that was given anew", answers({"a:y:45", "b:x:36", "c:x:36"}), {"a"}},
      {"the greater part of a cluster that was split", answers({"a:x:3", "b:x:67", "c:x:67"}), {"a"}},
      {"a node that was taken out of its cluster", answers({"a:x:67", "b::7", "c:x:67"}), {"b"}},
      {"and is no part of it while the others are down", answers({"b::7"}), {"b"}},
      {"a cluster that was dissolved", answers({"a::6", "b::7"}), {"b"}},
      {"a single node that makes itself a cluster", answers({"a:z:6", "b::7"}), {"b"}},
  };
  RemoteMappingCache cache;
  cache.follow(one_remote(zek::RemoteType::vxq, {"a", "b", "c"}));
  for (const auto& [what, said, astray] : rounds) {
    cache.remotes.at("east").learn(said);
    EXPECT_EQ(cache.astray("east"), astray) << what;
  }
  // a and c go, and b was astray and had no name, so no name is left and the mapping starts anew.
  // Otherwise b would stay astray, since the remote would still be cluster z.
  cache.follow(one_remote(zek::RemoteType::vxq, {"b"}));
  cache.remotes.at("east").learn(answers({"b::7"}));
  EXPECT_EQ(cache.lookup_node("east", "7")->hostname, "b") << "where no old address stays that led to it";
}

}  // namespace
}  // namespace server
