// The nodes of a cluster, their storages and their tasks.
#pragma once
#include "vxq-api-types/cluster.hpp"
#include "vxq-api-types/network.hpp"
#include "vxq-api-types/nodes.hpp"
#include "vxq-api-types/storage.hpp"
#include "vxq-api-types/tasks.hpp"
#include "vxq-client/client.hpp"

namespace vxq {

// Given to `list_node_storages` after the node; the path there shows no query, as these members
// supply it.
struct StorageQuery {
  std::optional<std::vector<StorageContent>> content;
  std::optional<bool> enabled, format;
  std::optional<std::string> storage, target;

  static constexpr auto fields() {
    using namespace schema;
    // Written with one `field` for each member, as each gets a description of its own.
    return Fields{field<&StorageQuery::content>("A list of contenttypes to filter for"),
                  field<&StorageQuery::enabled>("Only include enabled storages."),
                  field<&StorageQuery::format>("Include format information."),
                  field<&StorageQuery::storage>("Only list status for specified storage."),
                  field<&StorageQuery::target>(
                      "If target is different to 'node', only list shared storages which are accessible by both.")};
  }
};

inline constexpr Call<std::vector<ClusterNodeIndexResponse>()> list_nodes{"GET nodes"};
inline constexpr Call<NodeStatus(std::string)> get_node_status{"GET nodes/{node}/status"};
inline constexpr Call<NodeConfig(std::string, std::optional<NodeConfigProperty>)> get_node_config{
    "GET nodes/{node}/config?property={property}"};
inline constexpr Call<void(std::string, UpdateNodeConfig)> update_node_config{"PUT nodes/{node}/config"};
// `interface-type` is just a label for the argument; the server gets the key `type`.
inline constexpr Call<std::vector<NetworkInterface>(std::string, std::optional<ListNetworksType>)>
    list_node_network_interfaces{"GET nodes/{node}/network?type={interface-type}"};
inline constexpr Call<std::vector<StorageInfo>(std::string, StorageQuery)> list_node_storages{
    "GET nodes/{node}/storage"};
// Node first, then storage, both plain strings.
inline constexpr Call<StorageStatus(std::string, std::string)> get_node_storage_status{
    "GET nodes/{node}/storage/{storage}/status"};
// Answers with a ticket rather than a task identifier.
inline constexpr Call<NodeShellTicket(std::string, OpenNodeTermproxy)> open_node_termproxy{
    "POST nodes/{node}/termproxy"};

// Tasks are asked for with the text of their identifier, as it came.
inline constexpr Call<std::vector<ListTasksResponse>(std::string, ListNodeTasks)> list_node_tasks{
    "GET nodes/{node}/tasks"};
// The lines come inside a `DecodedApiResponse`, so the caller has to take the vector out of it.
// For a parsed identifier the arguments are `(node, upid.to_string(), query)`.
inline constexpr Call<client::DecodedApiResponse<std::vector<TaskLogLine>>(std::string, std::string, LogQuery)>
    get_node_task_log{"GET nodes/{node}/tasks/{upid}/log"};
// Gives the state at the time of asking, so waiting for a task's end means calling this again.
inline constexpr Call<TaskStatus(std::string, std::string)> get_node_task_status{
    "GET nodes/{node}/tasks/{upid}/status"};
// The path is that of the task itself, without `/log` or `/status`. The result is void, so whether
// the task has ended is to be learnt from `get_node_task_status`.
inline constexpr Call<void(std::string, std::string)> stop_node_task{"DELETE nodes/{node}/tasks/{upid}"};

}  // namespace vxq
