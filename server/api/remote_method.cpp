#include "server/api/remote_method.hpp"

#include "logging/log.hpp"
#include "server/remotes/resources/scope.hpp"
#include "server/remotes/tasks/follow.hpp"
#include "vxq-client/cluster.hpp"

namespace api {

// Where the cluster lists a guest twice, the first entry counts.
Async<std::string> find_guest_node(VxqClient cluster, std::uint32_t vmid) {
  const auto guests = co_await cluster(vxq::list_cluster_resources, vxq::ClusterResourceKind("vm"));
  const auto found = std::ranges::find(guests, vmid, &vxq::ClusterResource::vmid);
  if (found == guests.end() || !found->node) throw Error::http(404, "no such vmid");
  co_return *found->node;
}

Async<zek::RemoteUpid> take_task(std::string remote, std::string task, Tracking tracking) {
  auto named = zek::RemoteUpid::create(std::move(remote), std::move(task));
  if (tracking == Tracking::off) co_return named;
  try {
    co_await server::remote_tasks::track_remote_task(named);
  } catch (const std::exception& error) {
    logging::error("{} was started, but can't be followed: {}", named.to_string(), error.what());
    throw;
  }
  co_return named;
}

void check_list_access(const router::RpcEnvironment& env, std::string_view remote) {
  if (!server::Scope(env, {}).has_any_resource(remote)) throw Error::http(403, "user has no access to resource list");
}

}  // namespace api
