/*
 * Names the nodes of a remote: "localhost" for a dqz one, without asking it, else what the cluster
 * lists.
 */
#include "server/remotes/parallel_fetcher.hpp"

#include "server/remotes/connections.hpp"

namespace server {

Async<std::vector<std::string>> list_node_names(zek_config::Remote remote) {
  if (remote.type == zek_config::RemoteType::dqz) co_return std::vector<std::string>{"localhost"};
  co_return co_await list_cluster_nodes(vxq::VxqClient(connect_to_remote(remote)));
}

}  // namespace server
