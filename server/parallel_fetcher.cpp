/*
 * Finds the names of a remote's nodes: a dqz remote counts as the single node "localhost" without
 * being asked, while a vxq remote is asked for its list.
 */
#include "server/parallel_fetcher.hpp"

#include "server/connections.hpp"
#include "vxq-client/nodes.hpp"

namespace server {

Async<std::vector<std::string>> list_node_names(zek_config::Remote remote) {
  if (remote.type == zek_config::RemoteType::dqz) co_return std::vector<std::string>{"localhost"};
  std::vector<std::string> names;
  for (auto& node : co_await vxq::VxqClient(connect_to_remote(remote))(vxq::list_nodes))
    names.push_back(std::move(node.node));
  co_return names;
}

}  // namespace server
