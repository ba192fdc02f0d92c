// The backup server itself. It is a single node, which always goes by the name of localhost.
#pragma once
#include "dqz-api-types/access.hpp"
#include "dqz-api-types/node.hpp"
#include "dqz-api-types/tasks.hpp"
#include "dqz-client/client.hpp"
#include "vxq-api-types/cluster.hpp"
#include "vxq-api-types/tasks.hpp"

namespace dqz {

inline constexpr Call<vxq::VersionResponse()> get_dqz_version{"GET version"};
inline constexpr Call<NodeStatus()> get_dqz_node_status{"GET nodes/localhost/status"};
inline constexpr Call<NodeConfig()> get_dqz_node_config{"GET nodes/localhost/config"};

// Whether with history is said as "true" or "false" here.
inline constexpr Call<vxq::ClusterMetrics(std::string, std::int64_t)> get_dqz_metrics{
    "GET status/metrics?history={history}&start-time={start-time}"};
inline constexpr Call<NodeShellTicket()> start_dqz_termproxy{"POST nodes/localhost/termproxy"};

inline constexpr Call<std::vector<TaskListItem>(std::uint64_t, std::uint64_t, std::int64_t)> list_dqz_node_tasks{
    "GET nodes/localhost/tasks?start={start}&limit={limit}&since={since}"};
inline constexpr Call<client::DecodedApiResponse<std::vector<TaskLogLine>>(std::string, vxq::LogQuery)>
    get_dqz_task_log{"GET nodes/localhost/tasks/{upid}/log"};
inline constexpr Call<TaskStatus(std::string)> get_dqz_task_status{"GET nodes/localhost/tasks/{upid}/status"};
inline constexpr Call<void(std::string)> stop_dqz_task{"DELETE nodes/localhost/tasks/{upid}"};

}  // namespace dqz
