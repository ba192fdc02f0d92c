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

  east.set_node_name("a", "node3");  // another machine has taken the address
  EXPECT_FALSE(cache.lookup_node("east", "node1"));
  EXPECT_EQ(cache.lookup_node("east", "node3")->hostname, "a");
  east.set_node_name("b", "node3");  // and then moved
  east.set_node_name("a", "node4");
  EXPECT_EQ(cache.lookup_node("east", "node3")->hostname, "b");

  cache.follow(one_remote(zek::RemoteType::vxq, {"a"}));
  EXPECT_FALSE(cache.lookup_node("east", "node3"));
  EXPECT_EQ(cache.lookup_node("east", "node4")->hostname, "a");
  cache.follow(one_remote(zek::RemoteType::dqz, {"a"}));
  EXPECT_TRUE(cache.remotes.at("east").hosts.empty());
}

}  // namespace
}  // namespace server
